/*
 * Tries the switching of bundles on real files in a test folder, from the first mark to a deleted
 * profile. Most tests build a home with one profile named work, run a change or a read, and then
 * compare the files themselves. The starting state is expected back as compact JSON while
 * writeState indents, so an unchanged text also proves that the file was not rewritten. The later
 * tests cover damaged states, links and manifests of the wrong shape.
 */
import { existsSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import {
  clearDesktopProfilePluginState,
  type DesktopPluginStateBootstrap,
  disableDesktopProfileBundle,
  enableDesktopProfileBundle,
  readDesktopDisabledBundles,
  readDesktopProfileBundleInventory,
} from './disabled-bundles.ts'

/**
 * This one is switched in the profile's manifest, and a mark in the state file counts for nothing.
 */
const REMOTE = 'kvr-plugin-velquarin-remote'

/**
 * Without a state the spread adds nothing, so not even the plugin-management folder exists. The
 * fields kept and more are there to show that a change of the manifest leaves its neighbours
 * alone.
 */
function profileWith(bundles: unknown, state?: unknown): DesktopPluginStateBootstrap & { statePath: string } {
  const folder = testFolder({
    'home/profiles/work/package.json': { kept: 1, kvr: { profile: { bundles, more: true } } },
    ...(state !== undefined && { 'data/plugin-management/state.json': state }),
  })
  return {
    profileName: 'work',
    homeDir: path.join(folder, 'home'),
    userData: path.join(folder, 'data'),
    statePath: path.join(folder, 'data/plugin-management/state.json'),
  }
}

const marked = (...disabledBundles: string[]) => ({ version: 1, profiles: [{ profileName: 'work', disabledBundles }] })
const textOf = (file: string) => readFileSync(file, 'utf8')

posixTest('a bundle is switched off and on again', async () => {
  // The second y must not make a second row; the inventory below lists it once, at its first
  // place.
  const profile = profileWith(['y', 'kvr-plugin-browser', 'x', 'y'])
  const { statePath } = profile
  expect(readDesktopDisabledBundles(statePath, 'work')).toEqual(new Set())

  expect(await disableDesktopProfileBundle(profile, 'y')).toEqual({ packageName: 'y' })
  await disableDesktopProfileBundle(profile, 'x')
  // y was switched off first, yet x comes first in the file, because the markers are sorted on
  // every write.
  expect(textOf(statePath)).toBe(`${JSON.stringify(marked('x', 'y'), null, 2)}\n`)
  // The mask drops the bits for the file type. What is left gives the owner alone access to the
  // file and its folder.
  expect([statePath, path.dirname(statePath)].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o700])
  expect(readDesktopProfileBundleInventory(profile)).toEqual([
    { packageName: 'y', status: 'disabled', mutable: true },
    { packageName: 'kvr-plugin-browser', status: 'active', mutable: false },
    { packageName: 'x', status: 'disabled', mutable: true },
  ])

  await enableDesktopProfileBundle(profile, 'x')
  await enableDesktopProfileBundle(profile, 'y')
  // With its last marker gone the profile leaves the file, and an empty list of profiles remains.
  expect(JSON.parse(textOf(statePath))).toEqual({ version: 1, profiles: [] })
})

test('two changes at once both count', async () => {
  const profile = profileWith(['a', 'b', 'c'])
  // Each change reads the state only once it holds the lock. If it read earlier, the last writer
  // would drop the marks of the others.
  await Promise.all(['a', 'b', 'c'].map((name) => disableDesktopProfileBundle(profile, name)))
  expect(readDesktopDisabledBundles(profile.statePath, 'work')).toEqual(new Set(['a', 'b', 'c']))
})

test('remote control is switched off in the manifest', async () => {
  const profile = profileWith([REMOTE, 'x', REMOTE], marked(REMOTE))
  // The mark from the starting state is ignored: a listed remote control is active.
  expect(readDesktopProfileBundleInventory(profile)[0]).toMatchObject({ packageName: REMOTE, status: 'active' })
  await disableDesktopProfileBundle(profile, REMOTE)
  const manifest = path.join(profile.homeDir, 'profiles', 'work', 'package.json')
  // Both entries of the bundle are gone, not just the first, and the other fields are still there.
  expect(JSON.parse(textOf(manifest))).toEqual({ kept: 1, kvr: { profile: { bundles: ['x'], more: true } } })
  expect(textOf(profile.statePath)).toBe(JSON.stringify(marked(REMOTE)))
  // Enabling only takes marks back and never adds to the manifest, so a bundle that is no longer
  // listed is refused.
  await expect(enableDesktopProfileBundle(profile, REMOTE)).rejects.toMatchObject({ code: 'invalid-target' })
})

/**
 * Fills a profile to its limit: p0 to p511 are 512 bundles, and x would be number 513.
 */
const full = Array.from({ length: 512 }, (_, index) => `p${index}`)
/**
 * Fills the file to its limit: o0 to o63 are 64 profiles, and work would be number 65.
 */
const others = Array.from({ length: 64 }, (_, index) => ({ profileName: `o${index}`, disabledBundles: ['x'] }))

// Each row gives the change, the package name, the state before it and the expected code. The rows
// with persistence-failed start as plain errors from the state file's checks, which the change
// wraps.
test.each([
  ['an unlisted bundle', disableDesktopProfileBundle, 'gone', undefined, 'invalid-target'],
  ['no package name', disableDesktopProfileBundle, 'X y', undefined, 'invalid-target'],
  ['a part of the product', disableDesktopProfileBundle, 'kvr-plugin-desktop', undefined, 'immutable-target'],
  ['a bundle that is off', disableDesktopProfileBundle, 'x', marked('x'), 'already-disabled'],
  ['a bundle that is on', enableDesktopProfileBundle, 'x', marked('y'), 'already-active'],
  ['one bundle too many', disableDesktopProfileBundle, 'x', marked(...full), 'persistence-failed'],
  ['one profile too many', disableDesktopProfileBundle, 'x', { version: 1, profiles: others }, 'persistence-failed'],
  ['a damaged state', disableDesktopProfileBundle, 'x', { version: 2, profiles: [] }, 'persistence-failed'],
])('%s is refused and nothing changes', async (_name, change, packageName, state, code) => {
  const profile = profileWith(['x'], state)
  await expect(change(profile, packageName)).rejects.toMatchObject({ name: 'DesktopPluginsError', code })
  // A refused change may neither rewrite an existing file nor create a missing one.
  if (state) expect(textOf(profile.statePath)).toBe(JSON.stringify(state))
  else expect(existsSync(profile.statePath)).toBe(false)
})

test('the caller has the last word and hears its own refusal', async () => {
  const profile = profileWith(['x'])
  const refusal = new Error('disposed')
  const refuse = () => Promise.reject(refusal)
  // toBe asks for the very same object, so the caller's own error must come through without being
  // wrapped as persistence-failed.
  await expect(disableDesktopProfileBundle(profile, 'x', refuse)).rejects.toBe(refusal)
  // The callback runs before the state is read and written, so its refusal leaves no file behind.
  expect(existsSync(profile.statePath)).toBe(false)
})

test('a deleted profile is forgotten, the others are kept', async () => {
  const state = { version: 1, profiles: [{ profileName: 'home', disabledBundles: ['x'] }, ...marked('x').profiles] }
  const { userData, statePath } = profileWith(['x'], state)
  // A profile without an entry causes no write, which the unchanged compact text shows.
  await clearDesktopProfilePluginState(userData, 'unknown')
  expect(textOf(statePath)).toBe(JSON.stringify(state))
  await clearDesktopProfilePluginState(userData, 'work')
  expect(JSON.parse(textOf(statePath)).profiles).toEqual([state.profiles[0]])
})

// The third row holds 128 profiles, each twice, and is refused for their number because that check
// comes before the one for duplicates. In the fourth the missing list counts as invalid, not as
// empty.
test.each([
  [[], 'state root must be an object'],
  [{ version: 2, profiles: [] }, 'state version or profiles list is invalid'],
  [{ version: 1, profiles: [...others, ...others] }, 'state contains too many profiles'],
  [{ version: 1, profiles: [{ profileName: 'a' }] }, 'disabledBundles for profile "a" is invalid'],
  [{ version: 1, profiles: [others[0], others[0]] }, 'duplicate profile state "o0"'],
  [{ version: 1, profiles: [{ profileName: '..', disabledBundles: [] }] }, 'invalid desktop profile name'],
])('a damaged state file is an error: %j', (state, reason) => {
  const { statePath } = profileWith([], state)
  expect(() => readDesktopDisabledBundles(statePath, 'work')).toThrow(
    new RegExp(`^kvr-plugin-desktop: invalid plugin-management state at .*state.json: .*${reason}`),
  )
})

posixTest('links and manifests that make no sense are refused', () => {
  const profile = profileWith(['x'])
  const folder = path.dirname(profile.homeDir)
  writeFiles(folder, { 'real/state.json': marked('x') })
  // A relative target is resolved from the folder that holds the link, so this one leads to the
  // real folder beside it.
  symlinkSync('real', path.join(folder, 'linked'))
  symlinkSync('state.json', path.join(folder, 'real', 'link.json'))
  // The link to a folder is caught by the check of the parent folder, the link to a file only when
  // the file itself is read.
  expect(() => readDesktopDisabledBundles(path.join(folder, 'linked/state.json'), 'work')).toThrow('is not private')
  expect(() => readDesktopDisabledBundles(path.join(folder, 'real/link.json'), 'work')).toThrow(
    'must be a regular file',
  )
  // The path runs through a regular file, so the system answers ENOTDIR. That doesn't count as a
  // missing state, and the error is wrapped to say which file it concerns.
  expect(() => readDesktopDisabledBundles(path.join(folder, 'real/state.json/no/state.json'), 'work')).toThrow(
    /^kvr-plugin-desktop: invalid plugin-management state at .*: ENOTDIR/,
  )

  const inventoryOf = (manifest: unknown) => {
    writeFiles(folder, { 'home/profiles/work/package.json': manifest })
    return readDesktopProfileBundleInventory(profile)
  }
  // A level that is absent means no bundles, whereas a level that is present with the wrong type,
  // like the null below, is an error.
  expect([{}, { kvr: {} }, { kvr: { profile: {} } }].map(inventoryOf)).toEqual([[], [], []])
  expect(() => inventoryOf({ kvr: null })).toThrow('manifest kvr field must be an object')
  expect(() => inventoryOf({ kvr: { profile: { bundles: ['A'] } } })).toThrow('kvr.profile.bundles is invalid')
  expect(() => readDesktopProfileBundleInventory({ ...profile, homeDir: 'home' })).toThrow(
    'kvr-plugin-desktop: desktop plugins Vantrel home must be an absolute path without NUL',
  )
})
