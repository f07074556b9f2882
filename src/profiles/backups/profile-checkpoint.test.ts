/*
 * Exercises profile checkpoints on real files in test folders. Most tests capture a healthy
 * profile, then change the profile or tamper with the snapshot's folder, and look at what a
 * restore, an inspection or the next capture does. Restores carry a failure id, as the checkpoint
 * remembers for which failure it was already used.
 */
import {
  chmodSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import type { DesktopProfileCheckpointOptions } from './profile-checkpoint.ts'
import { clearDesktopProfileCheckpoint, DesktopProfileCheckpoint } from './profile-checkpoint.ts'

const GOOD = { 'package.json': 'good ü', 'ravlin.patch.yml': '- id: a' }
/**
 * Two files differ from GOOD and the third is new and in a subfolder, so going back means both
 * replacing and removing.
 */
const BAD = { 'package.json': 'bad', 'ravlin.patch.yml': '- id: planned', '.kvr-market/state.json': '{}' }

function setUp(files: Record<string, unknown> = GOOD) {
  const folder = testFolder()
  const userDataDir = path.join(folder, 'user')
  const profileDir = path.join(folder, 'profile')
  for (const directory of [userDataDir, profileDir]) mkdirSync(directory)
  writeFiles(profileDir, files)
  const lines: string[] = []
  // Makes further checkpoints over the same two folders. The options given here are spread last
  // and so win over the defaults.
  const checkpointWith = (more: Partial<DesktopProfileCheckpointOptions> = {}) =>
    new DesktopProfileCheckpoint({ userDataDir, profileDir, logger: { error: (text) => lines.push(text) }, ...more })
  const checkpoint = checkpointWith()
  const latest = checkpoint.snapshotDirectory
  return {
    checkpoint,
    checkpointWith,
    userDataDir,
    profileDir,
    latest,
    lines,
    write: (changed: Record<string, unknown>) => writeFiles(profileDir, changed),
    profile: () => filesIn(profileDir),
    // Lists the folder that holds the snapshot, where interrupted exchanges and files set aside
    // leave their traces, too.
    beside: () => readdirSync(path.dirname(latest)),
  }
}

/**
 * Maps relative paths to texts. Only regular files count, so an empty folder that stays behind
 * makes no difference to a comparison.
 */
function filesIn(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { withFileTypes: true, recursive: true }).filter((entry) => entry.isFile())
  const files = entries.map((entry) => path.join(entry.parentPath, entry.name)).sort()
  return Object.fromEntries(files.map((file) => [path.relative(folder, file), readFileSync(file, 'utf8')]))
}

posixTest('the profile comes back as it last started well, and what that replaces is kept', () => {
  const { checkpoint, write, profile, profileDir, lines } = setUp()
  chmodSync(path.join(profileDir, 'package.json'), 0o640)
  expect(checkpoint.inspectRestore().snapshotExists).toBe(false)
  expect(() => checkpoint.restoreLatest('failure-1')).toThrow('no healthy profile checkpoint exists')
  expect(checkpoint.captureHealthy().deduplicated).toBe(false)

  write(BAD)
  // The order of an array counts in these comparisons, so the keys of BAD must stand in the order
  // in which the checkpoint lists its files. The same holds for the contents set aside below.
  const changedFiles = Object.keys(BAD)
  expect(checkpoint.inspectRestore('failure-1')).toMatchObject({ changedFiles, restoreAttempted: false })
  const { filesSetAside } = checkpoint.restoreLatest('failure-1')
  expect(profile()).toEqual(GOOD)
  expect(statSync(path.join(profileDir, 'package.json')).mode & 0o777).toBe(0o640)
  expect(filesSetAside.map((file) => readFileSync(file, 'utf8'))).toEqual(Object.values(BAD))
  // The path from the log line serves as a glob pattern after masking, so asterisks in it act as
  // wildcards. It must still lead to the folder with the files set aside.
  const [told] = globSync(maskSecrets(lines[0]!).split(' copied to ')[1]!)
  expect(told).toBe(path.dirname(filesSetAside[0]!))

  write(BAD)
  expect(checkpoint.inspectRestore('failure-1').restoreAttempted).toBe(true)
  expect(checkpoint.inspectRestore('failure-2').restoreAttempted).toBe(false)
  // A second restore for the same failure changes nothing and says so; the bad files stay until a
  // failure with another id comes.
  expect(checkpoint.restoreLatest('failure-1')).toMatchObject({ status: 'already-attempted', changedFiles })
  expect(profile()).toEqual(BAD)
  checkpoint.restoreLatest('failure-2')
  expect(profile()).toEqual(GOOD)
})

test('a healthy start of an unchanged profile only forgets that it was restored', () => {
  const { checkpoint, latest, write } = setUp()
  const { manifest } = checkpoint.captureHealthy()
  checkpoint.restoreLatest('failure-1')
  expect(checkpoint.wasRestored).toBe(true)
  expect(checkpoint.captureHealthy()).toMatchObject({ deduplicated: true, manifest })
  expect(checkpoint.wasRestored).toBe(false)
  // The marker of the restore lay in this folder as well. The exact list of names shows that the
  // healthy start removed it and left the copies alone.
  expect(readdirSync(latest).sort()).toEqual(['manifest.json', 'package.json', 'ravlin.patch.yml'])

  write({ 'pnpm-lock.yaml': 'new' })
  expect(checkpoint.captureHealthy().manifest.snapshotId).not.toBe(manifest.snapshotId)
})

test('the next start finishes a restore that was interrupted', () => {
  const { checkpoint, latest, write, profile } = setUp()
  checkpoint.captureHealthy()
  checkpoint.restoreLatest('failure-1')
  const marker = path.join(latest, 'restore-marker.json')
  const finished = JSON.parse(readFileSync(marker, 'utf8'))
  // What earlier versions wrote, finished or not.
  expect(Object.keys(finished)).toEqual(['version', 'failureGeneration', 'attemptedAt'])
  // Turns the marker of a finished restore into that of an interrupted one. The first
  // finishRestore has to act on it and the second must not, or it would undo a change made since.
  writeFiles(latest, { 'restore-marker.json': { ...finished, unfinished: true } })
  write({ 'ravlin.patch.yml': 'not yet restored' })
  checkpoint.finishRestore()
  expect(profile()).toEqual(GOOD)

  write({ 'ravlin.patch.yml': 'changed later' })
  checkpoint.finishRestore()
  expect(profile()['ravlin.patch.yml']).toBe('changed later')
})

// Each row names the damage, the error it must lead to, and a function that does it to the
// snapshot's folder. The altered text has 6 characters and 7 bytes, just like the good one, so
// comparing sizes would not find it.
posixTest.each<[string, string, (latest: string) => void]>([
  [
    'an altered copy',
    'checkpoint backup is incomplete: package.json',
    (l) => writeFiles(l, { 'package.json': 'evil ü' }),
  ],
  ['a copy too many', 'unexpected backup: pnpm-lock.yaml', (l) => writeFiles(l, { 'pnpm-lock.yaml': '' })],
  ['a missing copy', 'ENOENT', (l) => rmSync(path.join(l, 'ravlin.patch.yml'))],
  ['an open copy', 'backup is unsafe: package.json', (l) => chmodSync(path.join(l, 'package.json'), 0o644)],
  ['an open folder', 'unsafe type or mode', (l) => chmodSync(l, 0o755)],
  ['half a manifest', 'checkpoint manifest is invalid', (l) => writeFiles(l, { 'manifest.json': '{"version":1' })],
])('a snapshot with %s is never restored, and gives way to the next good one', (_what, message, damage) => {
  const { checkpoint, latest, write, profile, beside } = setUp()
  checkpoint.captureHealthy()
  write(BAD)
  damage(latest)
  expect(() => checkpoint.inspectRestore()).toThrow(message)
  expect(() => checkpoint.restoreLatest('failure-1')).toThrow(message)
  expect(profile()).toEqual(BAD)
  // The profile still holds BAD, which is now taken as healthy. The damaged snapshot must be
  // replaced, not compared with and kept, and nothing of it may remain beside the new one.
  checkpoint.captureHealthy()
  expect(checkpoint.inspectRestore().currentDiffers).toBe(false)
  expect(beside()).toEqual(['latest'])
})

test('a snapshot belongs to its keeper; Windows knows no modes', () => {
  const { checkpoint, checkpointWith, latest } = setUp()
  checkpoint.captureHealthy()
  expect(() => checkpointWith({ provider: 'another' }).inspectRestore()).toThrow('checkpoint manifest is invalid')
  // On POSIX this very mode makes the snapshot unsafe, as the table above has it; with the
  // platform set to win32 it is not held against it.
  chmodSync(latest, 0o755)
  expect(checkpointWith({ platform: 'win32' }).inspectRestore().snapshotExists).toBe(true)
})

test('a snapshot whose exchange was interrupted comes back', () => {
  const { checkpoint, latest, beside, write } = setUp()
  checkpoint.captureHealthy()
  // This is the state between two renames: the old snapshot has moved away and no new one has
  // taken its place. The inspection already brings it back, and the next capture clears the
  // staging folder.
  renameSync(latest, `${latest}.old-1`)
  mkdirSync(path.join(path.dirname(latest), '.staging-1-x'))
  expect(checkpoint.inspectRestore().snapshotExists).toBe(true)
  write(BAD)
  checkpoint.captureHealthy()
  expect(beside()).toEqual(['latest'])
})

posixTest('only plain files are kept or replaced', () => {
  const { checkpoint, profileDir, write } = setUp()
  checkpoint.captureHealthy()
  const patch = path.join(profileDir, 'ravlin.patch.yml')
  rmSync(patch)
  // The link leads nowhere, so a check that follows links would take the file for absent. Both
  // capture and restore have to look at the entry itself.
  symlinkSync('elsewhere', patch)
  for (const work of [() => checkpoint.captureHealthy(), () => checkpoint.restoreLatest('failure-1')]) {
    expect(work).toThrow('profile checkpoint entry must be a regular file: ravlin.patch.yml')
  }
  rmSync(patch)
  // That is 1,048,577 bytes, one more than 1 MiB.
  write({ 'package.json': 'x'.repeat(2 ** 20 + 1) })
  expect(() => checkpoint.captureHealthy()).toThrow('profile checkpoint file is too large: package.json')
  rmSync(path.join(profileDir, 'package.json'))
  expect(() => checkpoint.captureHealthy()).toThrow('healthy profile package.json is unavailable')
  // The link points back at the profile itself, so following it would put state.json into the
  // profile's top folder. The parent is refused although the file's own name is harmless.
  symlinkSync('.', path.join(profileDir, '.kvr-market'))
  expect(() => checkpoint.restoreLatest('failure-1')).toThrow('parent must be a real directory: .kvr-market/state.json')
})

test('the snapshot of a deleted profile goes, but not what a restore has set aside', () => {
  const { checkpoint, userDataDir, profileDir, latest, write, beside } = setUp()
  // Clearing before there is any snapshot must not throw.
  clearDesktopProfileCheckpoint(userDataDir, profileDir)
  checkpoint.captureHealthy()
  write(BAD)
  const { filesSetAside } = checkpoint.restoreLatest('failure-1')
  // A leftover of an interrupted exchange has to go with the snapshot, or a later look could bring
  // it back.
  mkdirSync(`${latest}.old-1`)
  rmSync(profileDir, { recursive: true })
  clearDesktopProfileCheckpoint(userDataDir, profileDir)
  expect(beside()).toEqual([path.basename(path.dirname(filesSetAside[0]!))])
  expect(existsSync(filesSetAside[0]!)).toBe(true)
})
