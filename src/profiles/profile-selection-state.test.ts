import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import {
  beginDesktopProfileStartup,
  markDesktopProfileFailed,
  markDesktopProfileHealthy,
  readDesktopProfileState,
  selectDesktopProfile,
} from './profile-selection-state.ts'

const WEB = { kvr: { profile: { bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app'] } } }
const NOT_WEB = { kvr: { profile: { bundles: [] } } }
const DEFAULT = { version: 1, active: 'desktop', lastKnownGood: 'desktop' }

/** A home with the selectable profiles "a" and "b", the unselectable "x", and a state. */
function setUp(state?: { active: string; pending?: string; lastKnownGood: string }) {
  const home = testFolder({
    'profiles/a/package.json': WEB,
    'profiles/b/package.json': WEB,
    'profiles/x/package.json': NOT_WEB,
    ...(state && { 'user/profile-selection/state.json': { version: 1, ...state } }),
  })
  return { home, statePath: path.join(home, 'user/profile-selection/state.json') }
}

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
  const { home, statePath } = setUp(before)
  const state = { version: 1, active, lastKnownGood }
  const decision = beginDesktopProfileStartup(statePath, home)
  expect(decision).toEqual({ profileName: active, state, ...(rolledBackFrom && { rolledBackFrom }) })
  expect(readDesktopProfileState(statePath)).toEqual(state)
})

test('a choice becomes the good profile only after a healthy start', () => {
  const { home, statePath } = setUp({ active: 'a', lastKnownGood: 'a' })
  selectDesktopProfile(statePath, home, 'b')
  expect(beginDesktopProfileStartup(statePath, home).profileName).toBe('b')
  expect(selectDesktopProfile(statePath, home, 'b')).toEqual({
    version: 1,
    active: 'b',
    pending: 'b',
    lastKnownGood: 'a',
  })

  // Choosing during the start keeps the choice and leaves the start unconfirmed.
  expect(() => markDesktopProfileHealthy(statePath, 'b')).toThrow('cannot confirm inactive profile "b"')
  beginDesktopProfileStartup(statePath, home)
  expect(() => markDesktopProfileHealthy(statePath, 'a')).toThrow('cannot confirm inactive profile "a"')
  expect(markDesktopProfileHealthy(statePath, 'b')).toEqual({ version: 1, active: 'b', lastKnownGood: 'b' })

  selectDesktopProfile(statePath, home, 'a')
  expect(selectDesktopProfile(statePath, home, 'b')).toEqual({ version: 1, active: 'b', lastKnownGood: 'b' })
  const text = readFileSync(statePath, 'utf8')
  expect(() => selectDesktopProfile(statePath, home, 'x')).toThrow('must directly include')
  expect(readFileSync(statePath, 'utf8')).toBe(text)
})

test('a failed start returns to the good profile', () => {
  const { statePath } = setUp({ active: 'b', pending: 'x', lastKnownGood: 'a' })
  expect(() => markDesktopProfileFailed(statePath, 'a')).toThrow('cannot fail inactive profile "a"')
  expect(markDesktopProfileFailed(statePath, 'b')).toEqual({ version: 1, active: 'a', lastKnownGood: 'a' })
})

test('a file that cannot be used reads as the default, and the next write replaces it', () => {
  const { home, statePath } = setUp()
  expect(readDesktopProfileState(statePath)).toEqual(DEFAULT)
  expect(existsSync(path.dirname(statePath))).toBe(false)

  const good = { version: 1, active: 'a', lastKnownGood: 'b', extra: true }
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
    writeFiles(path.dirname(statePath), { 'state.json': content })
    expect(readDesktopProfileState(statePath)).toEqual(DEFAULT)
  }
  writeFiles(path.dirname(statePath), { 'state.json': JSON.stringify(good).padEnd(4096) })
  expect(readDesktopProfileState(statePath)).toEqual({ version: 1, active: 'a', lastKnownGood: 'b' })

  const other = path.join(home, 'elsewhere.json')
  writeFileSync(other, JSON.stringify(good))
  const linked = path.join(home, 'user/linked/state.json')
  mkdirSync(path.dirname(linked), { mode: 0o755 })
  symlinkSync(other, linked)
  expect(readDesktopProfileState(linked)).toEqual(DEFAULT)
  selectDesktopProfile(linked, home, 'a')
  expect(readFileSync(other, 'utf8')).toBe(JSON.stringify(good))
  expect(readFileSync(linked, 'utf8')).toBe(
    '{\n  "version": 1,\n  "active": "desktop",\n  "pending": "a",\n  "lastKnownGood": "desktop"\n}\n',
  )
  expect([linked, path.dirname(linked)].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o700])
})

test('the state is never written through a linked directory', () => {
  const { home } = setUp()
  mkdirSync(path.join(home, 'real'))
  symlinkSync(path.join(home, 'real'), path.join(home, 'link'))
  expect(() => selectDesktopProfile(path.join(home, 'link/state.json'), home, 'a')).toThrow('is not private')
})
