/*
 * Composes a shared base with further patches and compares the resulting rows, first for the
 * single row `a`, then for order and groups.
 */
import type { LoaderPatch } from '@kestrove-ai/kvr-app-boot'
import { composeEntries } from '@kestrove-ai/kvr-app-boot'
import { expect, test } from 'vitest'

const base: LoaderPatch[] = [
  {
    insert: [
      { id: 'a', name: 'one', config: { x: 1, list: [1, 2] } },
      { id: 'g', group: true, config: [{ id: 'b', name: 'two' }] },
    ],
  },
  { insert: [{ name: 'no-id' }] },
]

// In the first case `x` stays from the base, `list` is replaced as a whole rather than joined, and
// `y` goes from 1 to 2. In the second, the override for `other` is passed over, since `a` loads
// `one`.
test.each<[string, LoaderPatch[], unknown]>([
  [
    'a later override wins and merges field by field',
    [
      { id: 'a', config: { list: [3], y: 1 } },
      { id: 'a', disabled: true, config: { y: 2 } },
    ],
    { id: 'a', name: 'one', disabled: true, config: { x: 1, list: [3], y: 2 } },
  ],
  [
    'a name keeps an override to that module',
    [
      { id: 'a', name: 'other', disabled: true },
      { id: 'a', name: 'one', disabled: { __jsExpr: 'x' } },
    ],
    { id: 'a', name: 'one', disabled: { __jsExpr: 'x' }, config: { x: 1, list: [1, 2] } },
  ],
  [
    'what a patch leaves empty stays',
    [{ id: 'a', config: null, disabled: null } as never, { id: 'nobody', disabled: true }],
    { id: 'a', name: 'one', config: { x: 1, list: [1, 2] } },
  ],
])('%s', (_name, overrides, expected) => {
  // The cases share `base`, so composing must not write into its input; a changed row would leak
  // into the next case.
  const before = structuredClone([base, overrides])
  expect(composeEntries([base, overrides])[0]).toEqual(expected)
  expect([base, overrides]).toEqual(before)
})

test('rows keep the order of insertion, and overrides reach the rows of a group', () => {
  const rows = composeEntries([
    base,
    [
      { id: 'b', config: { deep: true } },
      { id: 'g', disabled: true },
      { id: 'no-id', config: { named: true } },
      { insert: [{ id: 'last' }] },
    ],
  ])
  expect(rows.map((row) => row.id ?? row.name)).toEqual(['a', 'g', 'no-id', 'last'])
  // A row without an id is reached by its module name.
  expect(rows[2]).toEqual({ name: 'no-id', config: { named: true } })
  // Disabling the group leaves its inner rows as they are.
  expect(rows[1]).toEqual({
    id: 'g',
    group: true,
    disabled: true,
    config: [{ id: 'b', name: 'two', config: { deep: true } }],
  })
})
