/*
 * Checks how profiles are listed, selected, created and deleted, on temporary homes with real
 * directories and links. A profile is a folder under profiles/ whose package.json lists its
 * bundles, and the tests compare what the functions report with what the folder then holds.
 * Deletion gets the most care: the profile first moves to a hidden staging name, then the clean-up
 * callbacks run, and a failure moves it back as long as its manifest is still there. Leftovers of
 * a process that died half-way are the business of removeAbandonedProfiles.
 */
import { readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { removeAbandonedProfiles } from './new-profile.ts'
import {
  canDeleteDesktopProfile,
  createDesktopWebProfile,
  deleteDesktopProfile,
  isSelectable,
  listDesktopProfiles,
  selectableProfile,
} from './profile-manager.ts'

/**
 * The order counts: the same two names reversed make a profile that can't be selected.
 */
const WEB = ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app']
/**
 * Name of a profile on its way out: a dot, the profile's name, the word deleting, a process id and
 * a UUID.
 */
const STAGED = '.work.deleting-4711-0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b'

/**
 * Makes a temporary home with one manifest for each entry, holding nothing but the list of
 * bundles.
 */
function homeWith(profiles: Record<string, readonly string[]>): string {
  const manifests = Object.entries(profiles).map(([name, bundles]) => [
    `profiles/${name}/package.json`,
    { kvr: { profile: { bundles } } },
  ])
  return testFolder(Object.fromEntries(manifests))
}

test('a home without profiles offers the two that always exist, and stays as it was', () => {
  const home = testFolder()
  expect(listDesktopProfiles(home)).toEqual(
    ['desktop', 'web'].map((name) => ({
      name,
      dir: path.join(home, 'profiles', name),
      exists: false,
      bundles: WEB,
      webCapable: true,
    })),
  )
  // Listing must not create the two profiles that it offers, nor even the profiles folder.
  expect(readdirSync(home)).toEqual([])
})

test('the list tells which profiles can start, and why the others cannot', () => {
  // Bundles of one's own may stand around the two web ones, as in Zeta. "desktop" stays selectable
  // with the launcher's package in its list, which is just what rules out "owned".
  const home = homeWith({
    alpha: WEB,
    Zeta: ['x', ...WEB],
    desktop: ['kvr-plugin-desktop'],
    swapped: [...WEB].reverse(),
    owned: [...WEB, 'kvr-plugin-desktop'],
    'ends ': WEB,
    '.hidden': WEB,
    [STAGED]: WEB,
  })
  // The first two have a manifest that can't be used, so they are listed but not selectable. The
  // last three aren't listed at all.
  writeFiles(home, {
    'profiles/broken/package.json': '{',
    'profiles/odd/package.json': { kvr: { profile: { bundles: 'x' } } },
    'profiles/empty/readme': '',
    'profiles/node_modules/package.json': {},
    'profiles/file': '',
  })
  symlinkSync(path.join(home, 'profiles/alpha'), path.join(home, 'profiles/linked'))

  const listed = listDesktopProfiles(home)
  // The two fixed names lead, and the others follow by character code: the dot before capitals,
  // capitals before small letters. The name that ends in a blank and the staged one are left out.
  const names = ['desktop', 'web', '.hidden', 'Zeta', 'alpha', 'broken', 'linked', 'odd', 'owned', 'swapped']
  expect(listed.map(({ name }) => name)).toEqual(names)
  const selectable = ['desktop', 'web', '.hidden', 'Zeta', 'alpha', 'linked']
  expect(names.filter((name) => isSelectable(home, name))).toEqual(selectable)
  // The flag in the list and the check before a selection have to agree, or a profile would be
  // offered and then refused.
  expect(listed.filter(({ webCapable }) => webCapable).map(({ name }) => name)).toEqual(selectable)

  const refusals = ['swapped', 'owned', 'odd', 'missing'].map((name) => {
    try {
      // A profile that is accepted by mistake puts its bare name among the messages, so the
      // comparison below fails on it.
      return selectableProfile(home, name).name
    } catch (error) {
      return (error as Error).message
    }
  })
  expect(refusals).toEqual([
    'kvr-plugin-desktop: profile "swapped" must directly include @kestrove-ai/kvr-base before @kestrove-ai/kvr-web-app',
    'kvr-plugin-desktop: profile "owned" cannot be selected: kvr-plugin-desktop is launcher-owned and must not appear in kvr.profile.bundles',
    'kvr-plugin-desktop: profile "odd" cannot be selected: kvr.profile.bundles must be an array of package names',
    'kvr-plugin-desktop: profile "missing" does not exist',
  ])
})

posixTest('a new profile starts from the web template and never replaces anything', () => {
  const home = testFolder()
  const profiles = path.join(home, 'profiles')
  expect(createDesktopWebProfile(home, 'work')).toEqual({
    name: 'work',
    dir: path.join(profiles, 'work'),
    exists: true,
    bundles: WEB,
    webCapable: true,
  })
  // "desktop" goes through the same function but is the one that gets a defaults version in its
  // manifest.
  createDesktopWebProfile(home, 'desktop')
  const manifest = (name: string) => JSON.parse(readFileSync(path.join(profiles, name, 'package.json'), 'utf8'))
  expect(manifest('work')).toMatchObject({ name: 'kvr-profile-work', kvr: { profile: { bundles: WEB } } })
  expect(manifest('work').kvr.profile).not.toHaveProperty('desktopDefaultsVersion')
  expect(manifest('desktop')).toMatchObject({
    name: 'kvr-profile-desktop',
    kvr: { profile: { desktopDefaultsVersion: 1 } },
  })

  // A link to nowhere looks absent to a check that follows links, yet its name is taken and must
  // not be replaced.
  symlinkSync('nowhere', path.join(profiles, 'dangling'))
  for (const name of ['work', 'dangling']) {
    expect(() => createDesktopWebProfile(home, name)).toThrow(`profile "${name}" already exists`)
  }
  // The staging directory's name is longer than this one by a process id and a UUID.
  expect(() => createDesktopWebProfile(home, 'x'.repeat(255))).toThrow('ENAMETOOLONG')
  // The three refused attempts leave no staging directory behind.
  expect(readdirSync(profiles).sort()).toEqual(['dangling', 'desktop', 'work'])
})

test('what died on its way is removed, what is on its way is not', async () => {
  const home = homeWith({ [STAGED]: WEB, work: WEB, '.work.creating-1-x': WEB })
  // Same name but for the process id, which is now that of the running test: this deletion still
  // counts as under way.
  const mine = STAGED.replace('4711', `${process.pid}`)
  writeFiles(home, { [`profiles/${mine}/package.json`]: {} })
  await removeAbandonedProfiles(home)
  expect(readdirSync(path.join(home, 'profiles')).sort()).toEqual(['.work.creating-1-x', mine, 'work'])
  // A home without a profiles folder is no error.
  await removeAbandonedProfiles(testFolder())
})

posixTest('only a real profile that does not run can be deleted', async () => {
  const home = homeWith({ work: WEB, desktop: WEB, running: WEB })
  const profiles = path.join(home, 'profiles')
  symlinkSync(path.join(profiles, 'work'), path.join(profiles, 'linked'))
  writeFiles(home, { 'profiles/unsafe/readme': '', 'profiles/bare/readme': '' })
  // The link leads to a readable manifest, that of "work", so the refusal is due to the link
  // itself and not to a missing file.
  symlinkSync('../work/package.json', path.join(profiles, 'unsafe/package.json'))
  const options = {
    home,
    currentProfileName: 'running',
    installRecovery: { read: async () => ({ profileName: 'desktop' }) },
  }
  // "web" is in every list but has no directory here, so there is nothing to delete. "../x" would
  // lead out of the profiles folder and fails as a name.
  const cases: [string, string][] = [
    ['running', 'current profile "running" cannot be deleted'],
    ['linked', 'profile "linked" is not a real directory'],
    ['unsafe', 'profile "unsafe" has an unsafe manifest'],
    ['bare', 'profile "bare" does not exist'],
    ['web', 'profile "web" does not exist'],
    ['../x', 'invalid desktop profile name'],
  ]
  for (const [name, message] of cases) {
    expect(canDeleteDesktopProfile(options, name)).toBe(false)
    await expect(deleteDesktopProfile(options, name)).rejects.toThrow(message)
  }

  // The quick check answers at once and so can't wait for the install log, which is read
  // asynchronously. Only the deletion itself finds the pending transaction, so a true here is no
  // promise.
  expect(canDeleteDesktopProfile(options, 'desktop')).toBe(true)
  await expect(deleteDesktopProfile(options, 'desktop')).rejects.toThrow(
    'profile "desktop" has a pending install recovery transaction',
  )

  const seen: string[][] = []
  const look = () => void seen.push(listDesktopProfiles(home).map(({ name }) => name))
  // The same callback stands in both places, which gives two looks at the list while the deletion
  // runs.
  await deleteDesktopProfile({ ...options, clearDisabledState: look, clearCheckpoint: look }, 'work')
  // While it goes, the profile is neither there under its own name nor under a passing one.
  expect(seen).toEqual([
    ['desktop', 'web', 'running'],
    ['desktop', 'web', 'running'],
  ])
  // The links that pointed into "work" stay behind as they are: only the profile's own directory
  // is removed.
  expect(readdirSync(profiles).sort()).toEqual(['bare', 'desktop', 'linked', 'running', 'unsafe'])
})

test('a deletion that fails brings the profile back, unless its manifest is gone', async () => {
  const home = homeWith({ work: WEB })
  const profiles = path.join(home, 'profiles')
  const options = { home, currentProfileName: 'desktop' }
  // Fails before anything in the staged directory is touched, so the profile can return whole
  // under its own name.
  const clearCheckpoint = () => Promise.reject(new Error('no checkpoint today'))
  await expect(deleteDesktopProfile({ ...options, clearCheckpoint }, 'work')).rejects.toThrow('no checkpoint today')
  expect(readdirSync(profiles)).toEqual(['work'])

  // The removal stops half-way, as it does at a file that another program holds.
  const removeManifest = () => {
    // "work" is the only profile in this home, so the single entry found here is its staging
    // directory.
    const [staged] = readdirSync(profiles)
    rmSync(path.join(profiles, staged!, 'package.json'))
    throw new Error('a file is locked')
  }
  await expect(deleteDesktopProfile({ ...options, clearCheckpoint: removeManifest }, 'work')).rejects.toThrow('locked')
  // Without a manifest the remains are no profile any more. They don't come back under the old
  // name, so the creation below finds it free.
  expect(listDesktopProfiles(home).map(({ name }) => name)).toEqual(['desktop', 'web'])
  expect(createDesktopWebProfile(home, 'work').exists).toBe(true)
})
