/*
 * Runs the selection state against real files, from the choice of a profile through the start to
 * its confirmation or rollback. What one call writes is what the next one reads, so the order of
 * calls matters: a choice stays pending until a start takes it up, and becomes the good profile
 * only once that start is marked healthy. The later tests turn to the file itself: which contents
 * and links are refused, and what a write leaves on disk.
 */
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import {
  beginDesktopProfileStartup,
  markDesktopProfileFailed,
  markDesktopProfileHealthy,
  readDesktopProfileState,
  selectDesktopProfile,
} from './profile-selection-state.ts'

const WEB = { kvr: { profile: { bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app'] } } }
/**
 * An empty list is valid, so "x" has no problem to report; it is refused because the base and web
 * bundles are absent.
 */
const NOT_WEB = { kvr: { profile: { bundles: [] } } }
const DEFAULT = { version: 1, active: 'desktop', lastKnownGood: 'desktop' }

/** A home with the selectable profiles "a" and "b", the unselectable "x", and a state. */
function setUp(state?: { active: string; pending?: string; lastKnownGood: string }) {
  // "desktop" has no directory here and can be selected all the same, which lets it serve as the
  // last fallback.
  const home = testFolder({
    'profiles/a/package.json': WEB,
    'profiles/b/package.json': WEB,
    'profiles/x/package.json': NOT_WEB,
    ...(state && { 'user/profile-selection/state.json': { version: 1, ...state } }),
  })
  return { home, userData: path.join(home, 'user') }
}

// After the state before come the expected active profile, good profile and rolledBackFrom. A
// pending choice that fails gives way to the good profile: "gone" leads to "a". An active profile
// that fails without a pending choice leads to "desktop" instead, even though "a" is still good.
test.each([
  ['nothing recorded', undefined, 'desktop', 'desktop', undefined],
  ['a choice', { active: 'a', pending: 'b', lastKnownGood: 'a' }, 'b', 'a', undefined],
  ['a choice that went away', { active: 'b', pending: 'gone', lastKnownGood: 'a' }, 'a', 'a', 'gone'],
  ['nothing left to fall back to', { active: 'b', pending: 'x', lastKnownGood: 'gone' }, 'desktop', 'desktop', 'x'],
  [
    'a choice while the good one went away',
    { active: 'b', pending: 'a', lastKnownGood: 'x' },
    'a',
    'desktop',
    undefined,
  ],
  ['no choice', { active: 'b', lastKnownGood: 'a' }, 'b', 'a', undefined],
  ['an active profile that went away', { active: 'x', lastKnownGood: 'a' }, 'desktop', 'a', 'x'],
])('a start with %s', (_name, before, active, lastKnownGood, rolledBackFrom) => {
  const { home, userData } = setUp(before)
  const state = { version: 1, active, lastKnownGood }
  const decision = beginDesktopProfileStartup(userData, home)
  expect(decision).toEqual({ profileName: active, state, ...(rolledBackFrom && { rolledBackFrom }) })
  // The decision is on disk, without the pending choice, before the profile has proved healthy.
  expect(readDesktopProfileState(userData)).toEqual(state)
})

test('a choice becomes the good profile only after a healthy start', () => {
  const { home, userData } = setUp({ active: 'a', lastKnownGood: 'a' })
  selectDesktopProfile(userData, home, 'b')
  expect(beginDesktopProfileStartup(userData, home).profileName).toBe('b')
  // "b" is active by now but "a" is still the good one, so "b" is not confirmed and becomes
  // pending again.
  expect(selectDesktopProfile(userData, home, 'b')).toEqual({
    version: 1,
    active: 'b',
    pending: 'b',
    lastKnownGood: 'a',
  })

  // Choosing during the start keeps the choice and leaves the start unconfirmed.
  expect(() => markDesktopProfileHealthy(userData, 'b')).toThrow('cannot confirm inactive profile "b"')
  beginDesktopProfileStartup(userData, home)
  expect(() => markDesktopProfileHealthy(userData, 'a')).toThrow('cannot confirm inactive profile "a"')
  expect(markDesktopProfileHealthy(userData, 'b')).toEqual({ version: 1, active: 'b', lastKnownGood: 'b' })

  selectDesktopProfile(userData, home, 'a')
  // "b" is both active and good, so choosing it records nothing as pending and thereby withdraws
  // the choice of "a".
  expect(selectDesktopProfile(userData, home, 'b')).toEqual({ version: 1, active: 'b', lastKnownGood: 'b' })
  const text = readFileSync(path.join(userData, 'profile-selection/state.json'), 'utf8')
  expect(() => selectDesktopProfile(userData, home, 'x')).toThrow('must directly include')
  expect(readFileSync(path.join(userData, 'profile-selection/state.json'), 'utf8')).toBe(text)
})

test('a failed start returns to the good profile', () => {
  const { userData } = setUp({ active: 'b', pending: 'x', lastKnownGood: 'a' })
  expect(() => markDesktopProfileFailed(userData, 'a')).toThrow('cannot fail inactive profile "a"')
  // The good profile takes both places, and the pending "x" is dropped along with the failed "b".
  expect(markDesktopProfileFailed(userData, 'b')).toEqual({ version: 1, active: 'a', lastKnownGood: 'a' })
})

posixTest('a file that cannot be used reads as the default, and the next write replaces it', () => {
  const { home, userData } = setUp()
  expect(readDesktopProfileState(userData)).toEqual(DEFAULT)
  // Reading creates nothing; the folder appears with the first write.
  expect(existsSync(path.join(userData, 'profile-selection'))).toBe(false)

  const good = { version: 1, active: 'a', lastKnownGood: 'b', extra: true }
  // One refusal each: no JSON, no record, another version, a name with a slash, a null where only
  // an absent choice is allowed, a missing good profile, and one byte over the limit.
  const contents = [
    '',
    [],
    { ...good, version: 2 },
    { ...good, active: 'a/b' },
    { ...good, pending: null },
    { version: 1, active: 'a' },
    JSON.stringify(good).padEnd(4097),
  ]
  for (const content of contents) {
    writeFiles(userData, { 'profile-selection/state.json': content })
    expect(readDesktopProfileState(userData)).toEqual(DEFAULT)
  }
  // The padding is still valid JSON and reaches the limit of 4096 bytes exactly; the extra field
  // is dropped.
  writeFiles(userData, { 'profile-selection/state.json': JSON.stringify(good).padEnd(4096) })
  expect(readDesktopProfileState(userData)).toEqual({ version: 1, active: 'a', lastKnownGood: 'b' })

  const other = path.join(home, 'elsewhere.json')
  writeFileSync(other, JSON.stringify(good))
  const linked = path.join(home, 'linked/profile-selection/state.json')
  // Wider than private on purpose: the last check expects the write to narrow the folder to 0700.
  mkdirSync(path.dirname(linked), { recursive: true, mode: 0o755 })
  symlinkSync(other, linked)
  expect(readDesktopProfileState(path.join(home, 'linked'))).toEqual(DEFAULT)
  selectDesktopProfile(path.join(home, 'linked'), home, 'a')
  // The write replaces the link itself, so the file behind it keeps its text.
  expect(readFileSync(other, 'utf8')).toBe(JSON.stringify(good))
  expect(readFileSync(linked, 'utf8')).toBe(
    '{\n  "version": 1,\n  "active": "desktop",\n  "pending": "a",\n  "lastKnownGood": "desktop"\n}\n',
  )
  expect([linked, path.dirname(linked)].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o700])
})

test('the state is never written through a linked directory', () => {
  const { home } = setUp()
  mkdirSync(path.join(home, 'real'))
  // The home doubles as the user data here, which makes the state's own directory the link.
  symlinkSync(path.join(home, 'real'), path.join(home, 'profile-selection'))
  expect(() => selectDesktopProfile(home, home, 'a')).toThrow('is not private')
})
