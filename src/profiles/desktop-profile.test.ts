/*
 * Checks how the desktop profile's manifest is created and updated, how its bundle list is
 * ordered, and how the package directory shared by profiles is tidied. The cases run on real
 * temporary folders, as links and the exact text written are part of what is checked.
 */
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { cleanDesktopProfilesFallback, desktopBundleList, ensureDesktopProfile } from './desktop-profile.ts'
import { DESKTOP_BASE_BUNDLES } from './product-bundles.ts'

const TEAM = '@kestrove-ai/kvr-experimental-agent-team-profile'
const SCHEDULE = '@kestrove-ai/kvr-experimental-schedule-bundle'

// Without a manifest the profile gets the defaults version; an existing one does not. For an
// existing profile the team flag follows whether `TEAM` was listed, and a flag already there is
// kept. Unknown keys such as `more` stay.
test.each([
  [undefined, { desktopAgentTeamEnabled: true, desktopDefaultsVersion: 1 }],
  [
    { bundles: ['x'], more: 1 },
    { desktopAgentTeamEnabled: false, more: 1 },
  ],
  [{ bundles: [TEAM, SCHEDULE] }, { desktopAgentTeamEnabled: true, desktopScheduleEnabled: true }],
  [{ bundles: [], desktopAgentTeamEnabled: false }, { desktopAgentTeamEnabled: false }],
])('the profile %j is created or brought up to date', async (profile, flags) => {
  // An undefined profile leaves the folder empty, which is the case of a first start.
  const home = testFolder(profile && { 'profiles/desktop/package.json': { kept: 1, kvr: { profile } } })
  const directory = await ensureDesktopProfile(home)
  expect(directory).toBe(path.join(home, 'profiles', 'desktop'))
  const text = readFileSync(path.join(directory, 'package.json'), 'utf8')
  const own = profile?.bundles[0] === 'x' ? ['x'] : []
  expect(JSON.parse(text).kvr.profile).toEqual({ bundles: [...DESKTOP_BASE_BUNDLES, ...own], ...flags })
  // A second run must leave the text identical, so an up-to-date profile does not change with each
  // start.
  await ensureDesktopProfile(home)
  expect(readFileSync(path.join(directory, 'package.json'), 'utf8')).toBe(text)
})

test('the product comes first, and what it replaced is dropped', () => {
  const current = ['b', 'kvr-plugin-browser', 'kvr-plugin-desktop', 'a', 'qz-bot', 'kvr-imagegen', TEAM, 'b']
  // Duplicates of the user's own bundles stay: `b` appears twice. `kvr-imagegen` moves ahead of
  // them, directly after the base bundles.
  expect(desktopBundleList(current)).toEqual([...DESKTOP_BASE_BUNDLES, 'kvr-imagegen', 'b', 'a', 'b'])
})

test('a bundle list of another shape is an error', async () => {
  const home = testFolder({ 'profiles/desktop/package.json': { kvr: { profile: { bundles: [1] } } } })
  await expect(ensureDesktopProfile(home)).rejects.toThrow(
    'kvr-plugin-desktop: kvr.profile.bundles must be an array of package names',
  )
})

posixTest('copied packages leave the shared directory, links stay', () => {
  // Covers plain and scoped packages, a scope-like name inside a scope, and a loose file; all of
  // these are copies and must go.
  const home = testFolder({
    'profiles/node_modules/foo/index.js': '',
    'profiles/node_modules/@s/a/index.js': '',
    'profiles/node_modules/@s/@odd/index.js': '',
    'profiles/node_modules/file': '',
    'real/index.js': '',
  })
  const shared = path.join(home, 'profiles', 'node_modules')
  symlinkSync(path.join(home, 'real'), path.join(shared, 'bar'))
  symlinkSync(path.join(home, 'real'), path.join(shared, '@s', 'b'))
  cleanDesktopProfilesFallback(home)
  expect(readdirSync(shared, { recursive: true }).sort()).toEqual([
    '@s',
    '@s/b',
    '@s/b/index.js',
    'bar',
    'bar/index.js',
  ])
})

// Here the directory itself is the link, so removing its entries would delete files in `mine`.
test("a shared directory that is a link leads to someone's own packages", () => {
  const home = testFolder({ 'mine/foo/index.js': '', 'profiles/desktop/package.json': {} })
  symlinkSync(path.join(home, 'mine'), path.join(home, 'profiles', 'node_modules'))
  cleanDesktopProfilesFallback(home)
  expect(readdirSync(path.join(home, 'mine'))).toEqual(['foo'])
})
