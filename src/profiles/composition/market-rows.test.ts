/*
 * Checks that Market entries are cut from nested groups as well, while other rows and overrides
 * stay equal.
 */
import { expect, test } from 'vitest'
import { filterMarketProviderPatches } from './market-rows.ts'

test('a Market is cut out of groups too, and nothing else is', () => {
  const group = (...config: object[]) => ({ insert: [{ id: 'g', group: true, config }, { id: 'x' }] })
  const others = [{ id: 'g', disabled: true }]
  expect(filterMarketProviderPatches([group({ id: 'a', name: 'kvrmarket' }, { id: 'b' }), ...others])).toEqual({
    patches: [group({ id: 'b' }), ...others],
    removedProviderReference: true,
  })
  // With no Market entry in them, the patches come back equal and the flag stays false.
  const patches = [group({ id: 'b' }), ...others]
  expect(filterMarketProviderPatches(patches)).toEqual({ patches, removedProviderReference: false })
})
