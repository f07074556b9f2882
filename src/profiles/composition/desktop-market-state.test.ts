/*
 * Exercises the stored market choice against real files in a test folder: selecting writes it, and
 * reading gives it back or falls back to the state of someone who never chose. Unusable content
 * and a linked file lead to that fallback, while wrong arguments and a linked folder are errors.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import {
  desktopMarketSnapshotWithEffective,
  readDesktopMarketState,
  readDesktopMarketStateForUserData,
  selectDesktopMarketProvider,
} from './desktop-market-state.ts'

const nobodyChose = { requested: 'disabled', effective: 'disabled', legacyDefaulted: true }

posixTest('a choice is kept privately until the next one', async () => {
  const userData = testFolder()
  expect(readDesktopMarketStateForUserData(userData)).toEqual(nobodyChose)
  // Reading must not create the folder or the file.
  expect(readdirSync(userData)).toEqual([])

  await selectDesktopMarketProvider(userData, 'kvr-market')
  const stored = readDesktopMarketStateForUserData(userData)
  expect(stored).toEqual({ requested: 'kvr-market', effective: 'kvr-market', legacyDefaulted: false })
  // Only the effective provider is replaced; the requested one stays 'kvr-market'.
  expect(desktopMarketSnapshotWithEffective(stored, 'disabled')).toEqual({ ...stored, effective: 'disabled' })
  const file = path.join(userData, 'desktop-market', 'state.json')
  expect(readFileSync(file, 'utf8')).toBe('{"version":1,"requested":"kvr-market","legacyDefaulted":false}\n')
  // The mask drops the file type bits, leaving the permissions: the owner alone may read and write
  // the file or enter the folder.
  expect([file, path.dirname(file)].map((each) => statSync(each).mode & 0o777)).toEqual([0o600, 0o700])

  await selectDesktopMarketProvider(userData, 'disabled')
  // Choosing 'disabled' differs from never having chosen only in legacyDefaulted.
  expect(readDesktopMarketStateForUserData(userData)).toEqual({ ...nobodyChose, legacyDefaulted: false })
})

const choice = { version: 1, requested: 'kvr-market', legacyDefaulted: false }

// Each case spoils one thing. The padded one is still valid JSON, since only spaces follow it, so
// its length alone must rule it out.
test.each([
  ['another key', { ...choice, more: 1 }],
  ['another version', { ...choice, version: 2 }],
  ['an unknown provider', { ...choice, requested: 'other' }],
  ['a default', { ...choice, legacyDefaulted: true }],
  ['too many bytes', JSON.stringify(choice).padEnd(4097)],
  ['no JSON', '{'],
])('a stored choice with %s is none', (_name, content) => {
  const userData = testFolder({ 'desktop-market/state.json': content })
  expect(readDesktopMarketStateForUserData(userData)).toEqual(nobodyChose)
})

test('links and other paths are refused', async () => {
  const userData = testFolder({ 'desktop-market/state.json': choice, 'elsewhere/kept': '' })
  const file = path.join(userData, 'desktop-market', 'state.json')
  expect(readDesktopMarketState(file).requested).toBe('kvr-market')
  renameSync(file, `${file}.real`)
  // The link leads to the very content that was accepted just before, so only its being a link can
  // cause the fallback.
  symlinkSync(`${file}.real`, file)
  expect(readDesktopMarketState(file)).toEqual(nobodyChose)

  expect(() => readDesktopMarketState(path.join(userData, 'state.json'))).toThrow(TypeError)
  expect(() => readDesktopMarketStateForUserData('relative')).toThrow(TypeError)
  // The cast gets past the compiler, so that the check at run time is reached.
  await expect(selectDesktopMarketProvider(userData, 'other' as never)).rejects.toThrow(TypeError)

  const linked = path.join(userData, 'linked')
  mkdirSync(linked)
  symlinkSync(path.join(userData, 'elsewhere'), path.join(linked, 'desktop-market'))
  await expect(selectDesktopMarketProvider(linked, 'disabled')).rejects.toThrow('must be a real directory')
  // The listing shows that nothing was written through the linked folder before the refusal.
  expect(readdirSync(path.join(userData, 'elsewhere'))).toEqual(['kept'])
})
