/*
 * Runs the recovery of a failing profile against real files in a test folder and checks what is
 * left on disk. Each test builds the same broken profile, passes its own `authorize` callback and
 * then reads the manifest, the patch, the state file and the backup folder. The callback is the
 * lever: counting its calls, writing a file in it or rejecting from it reaches different points of
 * the recovery.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { DESKTOP_BASE_BUNDLES } from '../product-bundles.ts'
import { recoverDesktopProfileBundles } from './disabled-bundles.ts'

function brokenProfile() {
  const manifest = { name: 'mine', kvr: { profile: { bundles: ['y', 'kvr-imagegen', 'x'], more: true } } }
  const state = {
    version: 1,
    note: 'kept',
    profiles: [
      { profileName: 'work', disabledBundles: ['old', 'kvr-plugin-browser'], since: 1 },
      { profileName: 'home', disabledBundles: ['z'] },
    ],
  }
  const folder = testFolder({
    'home/profiles/work/package.json': manifest,
    'home/profiles/work/ravlin.patch.yml': '- id: x',
    'data/startup-recovery/state.json': state,
  })
  const profileDir = path.join(folder, 'home', 'profiles', 'work')
  return {
    bootstrap: {
      profileName: 'work',
      homeDir: path.join(folder, 'home'),
      userData: path.join(folder, 'data'),
    },
    statePath: path.join(folder, 'data/startup-recovery/state.json'),
    manifest,
    manifestPath: path.join(profileDir, 'package.json'),
    patchPath: path.join(profileDir, 'ravlin.patch.yml'),
    state,
    json: (file: string) => JSON.parse(readFileSync(file, 'utf8')),
  }
}

test('a recovery leaves the product and keeps copies of the rest', async () => {
  const { bootstrap, manifest, manifestPath, patchPath, state, statePath, json } = brokenProfile()
  let asked = 0
  const backup = await recoverDesktopProfileBundles(bootstrap, () => void asked++)
  // Permission is asked before the first read and again right before the first write to the
  // profile.
  expect(asked).toBe(2)
  // Of `y`, `kvr-imagegen` and `x`, only `kvr-imagegen` cannot be switched off, so it alone
  // survives behind the base bundles. The unrelated `more` must stay.
  expect(json(manifestPath)).toEqual({
    name: 'mine',
    kvr: { profile: { bundles: [...DESKTOP_BASE_BUNDLES, 'kvr-imagegen'], more: true } },
  })
  // The entry for `work` is rebuilt at the end of the list, so `home` now comes first. The earlier
  // mark `old` is joined by `x` and `y`, sorted, and `since` is carried over.
  expect(json(statePath)).toEqual({
    version: 1,
    note: 'kept',
    profiles: [state.profiles[1], { profileName: 'work', disabledBundles: ['old', 'x', 'y'], since: 1 }],
  })
  expect(existsSync(patchPath)).toBe(false)
  expect(readdirSync(backup).sort()).toEqual(['package.json', 'plugin-state.json', 'ravlin.patch.yml', 'recovery.json'])
  expect([json(path.join(backup, 'package.json')), json(path.join(backup, 'plugin-state.json'))]).toEqual([
    manifest,
    state,
  ])
  expect(readFileSync(path.join(backup, 'recovery.json'), 'utf8')).toBe(
    '{"version":1,"profileName":"work","absent":[],"completed":["plugin-state","manifest","patch-removed","complete"]}',
  )
})

test('a profile that changes meanwhile is left alone', async () => {
  const { bootstrap, manifest, manifestPath, patchPath, json } = brokenProfile()
  let asked = 0
  const recovery = recoverDesktopProfileBundles(bootstrap, () => {
    asked += 1
    // The second call comes after the snapshot and the backup but before the comparison, so this
    // write must be noticed.
    if (asked === 2) writeFileSync(patchPath, '- id: changed')
  })
  await expect(recovery).rejects.toThrow(/^Profile changed during recovery; backup retained at .*plugin-recovery-/)
  expect(json(manifestPath)).toEqual(manifest)
  expect(readFileSync(patchPath, 'utf8')).toBe('- id: changed')
})

test('a refusal before anything was read leaves no trace', async () => {
  const { bootstrap, statePath } = brokenProfile()
  await expect(recoverDesktopProfileBundles(bootstrap, () => Promise.reject(new Error('no')))).rejects.toThrow('no')
  // The backup folder is made only after the first permission, so a rejection there leaves the
  // state file alone in its folder.
  expect(readdirSync(path.dirname(statePath))).toEqual(['state.json'])
})
