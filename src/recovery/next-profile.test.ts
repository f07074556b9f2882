/*
 * Runs `NextProfile` on real folders and stores, with a small script in place of pnpm and a
 * callback that answers for the host. `failedStart` lays out the profiles, captures a healthy
 * checkpoint, and hands back the object with helpers that work below the same folder. A test then
 * changes files, asks for a restore, a switch or a new profile, and looks at the disk, the
 * selection and the log lines.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { profileCheckpoint } from '../profiles/backups/profile-checkpoint.ts'
import { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { readDesktopProfileState } from '../profiles/profile-selection-state.ts'
import type { NextProfileOptions } from './next-profile.ts'
import { NextProfile } from './next-profile.ts'

const manifest = (...more: string[]) => ({
  kvr: { profile: { bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app', ...more] } },
})

/** A start of "work" that fails, after `lastKnownGood` has once started well. */
function failedStart(lastKnownGood: string, more: Partial<NextProfileOptions> = {}) {
  // "work" has a lockfile and "good" has none; the tests expect packages to be installed after a
  // restore of the first and not of the second. The pnpm.mjs here fetches nothing: it writes its
  // arguments to `installed` in the folder it runs in, so that file proves the call.
  const home = testFolder({
    'profiles/work/package.json': manifest(),
    'profiles/work/pnpm-lock.yaml': '',
    'profiles/good/package.json': manifest(),
    'profiles/broken/package.json': '{',
    'user/profile-selection/state.json': { version: 1, active: 'work', lastKnownGood },
    'preload.mjs': '',
    'pnpm.mjs': `import { writeFileSync } from 'node:fs'; writeFileSync('installed', process.argv.slice(2).join(' '))`,
  })
  const userData = path.join(home, 'user')
  // One store speaks for one start. Passing the id lets a test be the start that installs, the
  // failed one, or the one after it, all on the same user data.
  const log = (generationId: string) =>
    new DesktopInstallRecoveryStore({
      userData,
      profileName: 'work',
      profileDir: path.join(home, 'profiles/work'),
      generationId,
    })
  const lines: string[] = []
  const logger = { error: (text: string) => lines.push(text) }
  // Must run before a test changes anything: what lies on disk now is what a restore brings back.
  // Profiles other than `lastKnownGood` get no checkpoint.
  profileCheckpoint({ userData, home, profileName: lastKnownGood, logger }).captureHealthy()
  const recovery = new NextProfile({
    userData,
    home,
    profileName: 'work',
    generationId: 'generation-2',
    installRecovery: log('generation-2'),
    installation: {
      appExecutable: process.execPath,
      pnpmBinPath: path.join(home, 'pnpm.mjs'),
      clearEnvironmentPath: path.join(home, 'preload.mjs'),
      nodeBinDir: home,
      nodeShimPath: process.execPath,
      homeDir: home,
      runtimeVersion: '1',
    },
    stopHost: async () => true,
    logger,
    ...more,
  })
  return {
    recovery,
    lines,
    log,
    write: (files: Record<string, unknown>) => writeFiles(home, files),
    read: (name: string) => readFileSync(path.join(home, name), 'utf8'),
    isThere: (name: string) => existsSync(path.join(home, name)),
    selection: () => readDesktopProfileState(userData),
  }
}

test('the profile itself comes back as it last started well, without the install that was pending', async () => {
  const { recovery, log, write, read, isThere, selection } = failedStart('work')
  const before = read('profiles/work/package.json')
  // Comes after the checkpoint and before the install, so undoing the install alone would leave
  // 'later' in the manifest. It takes the checkpoint to get back to `before`.
  write({ 'profiles/work/package.json': manifest('later') })
  const { transactionId } = await log('generation-1').begin({
    packageName: 'x',
    packageVersion: '1.0.0',
    receiptId: 'manual:1',
  })
  write({ 'profiles/work/package.json': manifest('later', 'x'), 'profiles/work/ravlin.patch.yml': '- id: planned' })
  await log('generation-1').seal(transactionId)
  await log('generation-2').claim()
  // Not valid JSON, so the restore has to move it out of the way; further down it is gone.
  write({ 'user/startup-recovery/state.json': '{' })

  const aside = await recovery.restoreLastKnownGoodProfile(recovery.token)
  expect(aside.map((file) => path.basename(file))).toEqual(['package.json', 'ravlin.patch.yml'])
  expect(readFileSync(aside[1]!, 'utf8')).toBe('- id: planned')
  expect(read('profiles/work/package.json')).toBe(before)
  expect(read('profiles/work/installed')).toBe('install --frozen-lockfile')
  // A third start is told that the install is over, so the restore has settled it along with the
  // files.
  expect((await log('generation-3').claim()).action).toBe('terminal')
  expect(isThere('user/startup-recovery/state.json')).toBe(false)
  expect(selection()).toEqual({ version: 1, active: 'work', lastKnownGood: 'work' })
  expect(() => recovery.switchProfile('good', recovery.token)).toThrow('is no longer valid')
})

test('the settings page goes back to another profile, once', async () => {
  const { recovery, write, read, isThere, selection } = failedStart('good')
  // The manifest no longer parses, yet preparing works: it asks for a snapshot, not whether the
  // profile could be selected.
  write({ 'profiles/good/package.json': 'broken' })
  const { targetProfile, run } = recovery.prepareRollback()
  expect(targetProfile).toBe('good')
  expect(selection().active).toBe('work')
  expect(() => recovery.prepareRollback()).toThrow('a last-known-good Profile restore is already pending')
  await run()
  expect(JSON.parse(read('profiles/good/package.json'))).toEqual(manifest())
  // It never had packages of its own.
  expect(isThere('profiles/good/installed')).toBe(false)
})

test('what can not be done safely, or whole, is refused', async () => {
  const hanging = failedStart('work', { stopHost: async () => false })
  hanging.write({ 'profiles/work/package.json': manifest('later') })
  await expect(hanging.recovery.restoreLastKnownGoodProfile(hanging.recovery.token)).rejects.toThrow(
    'Host could not be stopped safely for Profile recovery',
  )
  // The host is asked first, so the refusal comes before any file is touched.
  expect(hanging.read('profiles/work/package.json')).toContain('later')

  const offline = failedStart('work')
  // With exit code 1 the files are back but the packages aren't, and half a restore counts as
  // none: the error comes before the profile is selected.
  offline.write({ 'pnpm.mjs': 'console.log("no network"); process.exit(1)' })
  await expect(offline.recovery.restoreLastKnownGoodProfile(offline.recovery.token)).rejects.toThrow(
    'healthy Profile snapshot was not restored',
  )
  expect(offline.lines.join()).toContain('no network')
  expect(offline.selection().pending).toBeUndefined()

  const changed = failedStart('good')
  const { run } = changed.recovery.prepareRollback()
  changed.write({ 'user/profile-selection/state.json': { version: 1, active: 'good', lastKnownGood: 'good' } })
  await expect(run()).rejects.toThrow('Profile selection changed before recovery')
  expect(() => changed.recovery.createProfile('new')).toThrow('active Profile changed before recovery')
  expect(changed.isThere('profiles/new')).toBe(false)
})

test.each([
  ['broken', 'no healthy configuration snapshot is available'],
  ['gone', 'last-known-good Profile is unavailable'],
  ['desktop', 'no healthy configuration snapshot is available'],
])('there is no way back to the profile "%s"', (lastKnownGood, message) => {
  // Each case begins with a profile that can be restored. The rewritten selection takes effect at
  // once because it is read on each question. "broken" has a folder but no checkpoint, "gone"
  // isn't listed, and "desktop" is listed without being in the fixture.
  const { recovery, write } = failedStart('good')
  expect(recovery.canRestore).toBe(true)
  write({ 'user/profile-selection/state.json': { version: 1, active: 'work', lastKnownGood } })
  expect(recovery.canRestore).toBe(false)
  expect(() => recovery.prepareRollback()).toThrow(message)
})

test('another profile is chosen for the next start, or made for it', () => {
  const one = failedStart('work')
  expect(one.recovery.list().filter(({ name }) => name !== 'desktop' && name !== 'web')).toEqual([
    { name: 'broken', current: false, selectable: false },
    { name: 'good', current: false, selectable: true },
    { name: 'work', current: true, selectable: true },
  ])
  // A wrong token is refused without spending the right one, which still works further down.
  expect(() => one.recovery.switchProfile('good', 'another token')).toThrow('is no longer valid')
  one.write({ 'user/plugin-management/state.json': '{' })
  one.recovery.switchProfile('good', one.recovery.token)
  expect(one.isThere('user/plugin-management/state.json')).toBe(false)
  expect(one.selection()).toMatchObject({ active: 'work', pending: 'good' })
  // Needs no token, so it works after the switch has spent it, and replaces the pending choice.
  one.recovery.createProfile('new')
  expect(one.selection().pending).toBe('new')

  const other = failedStart('work')
  // The token is spent before the name is looked at, so even a refused switch uses it up.
  expect(() => other.recovery.switchProfile('broken', other.recovery.token)).toThrow('Profile "broken" is unavailable')
  expect(() => other.recovery.switchProfile('good', other.recovery.token)).toThrow('is no longer valid')
})
