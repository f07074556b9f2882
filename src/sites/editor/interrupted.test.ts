/*
 * Leaves a site as a killed editor update or package sync would, and checks what recovery makes of
 * it. The helper lets a played package manager work up to a chosen command and throws there the
 * error for a process that is still alive, so the marker and the backup stay behind. The tests
 * then ask for the kind of recovery, run it, and compare the site's files with those read before
 * anything started.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { EditorUpdateProcessAliveError } from '../errors.ts'
import { DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER } from '../package-markers.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import { syncSiteDependencies } from '../runtime/package-sync.ts'
import { inspectDependencySync } from '../runtime/sync-admission.ts'
import { inspectEditorUpdate } from './admission.ts'
import { installEditorUpdate } from './install.ts'
import { recoverInterrupted, recoveryFor } from './interrupted.ts'
import { EDITOR_MANIFEST, EDITOR_UPDATE, editorSite, playPackageManager } from './test-editor.ts'

/**
 * Holds the lock files of both managers, so one list serves each case. A file that the site lacks
 * reads the same before and after, as long as it stays absent.
 */
const MODULES = ['package.json', 'package-lock.json', 'pnpm-lock.yaml', EDITOR_MANIFEST]

/** A site as it is found after the application died while the package manager worked there, for the n-th time. */
async function interrupted(work: 'update' | 'sync', manager: SitePackageManagerKind, atCommand: number) {
  const root = testFolder(editorSite(manager, '~1.0.0'))
  const read = (name: string) => (existsSync(path.join(root, name)) ? readFileSync(path.join(root, name), 'utf8') : '')
  const site = () => MODULES.map(read)
  // Has to be read before the work starts, as this is what a recovery is measured against.
  const before = site()
  let command = 0
  const run = async (...[kind, folder, args]: [SitePackageManagerKind, string, readonly string[]]) => {
    command += 1
    // Earlier commands are played to their end, so a kill at command 2 finds a finished plan.
    if (command !== atCommand) return await playPackageManager(kind, folder, args)
    // An update plans in a folder of its backup and installs in the root. Only a kill in the root
    // leaves a half-written editor, which a recovery then has to replace.
    if (folder === root) writeFiles(root, { [EDITOR_MANIFEST]: '{ "version": "half" }' })
    // What a process is still at work on is left as it is, as after a kill.
    throw new EditorUpdateProcessAliveError('killed')
  }
  const { signal } = new AbortController()
  if (work === 'sync') {
    const operation = { signal, run, assertCurrent: () => undefined, validate: async () => undefined }
    // A sync may reject here. What it leaves on the disk is all that counts.
    await syncSiteDependencies(root, await inspectDependencySync(root), operation).catch(() => undefined)
  } else {
    const snapshot = await inspectEditorUpdate(root, { ...EDITOR_UPDATE, declaredSpec: '~1.0.0' })
    const operation = { signal, run, progress: () => undefined, confirmedDeclaration: '1.1.0' }
    // Needs no catch: a failing command comes back as an outcome that isn't ok. With this error
    // nothing is taken back, so the marker stays.
    await installEditorUpdate(snapshot, '1.1.0', operation)
  }
  return { root, read, site, before }
}

// For an update, command 1 is the plan, with nothing moved yet, so only the marker has to go.
// Command 2 is the install, after the packages were set aside and the lock file written, so these
// have to come back.
test.each([
  ['update', 'npm', 1, 'clear'],
  ['update', 'npm', 2, 'restore'],
  ['update', 'pnpm', 2, 'restore'],
  ['sync', 'npm', 1, 'restore'],
] as const)('an interrupted %s of %s is taken back at command %i: %s', async (work, manager, command, way) => {
  const { root, site, before } = await interrupted(work, manager, command)
  expect(await recoveryFor(root)).toBe(way)
  await recoverInterrupted(root)
  expect(site()).toEqual(before)
  const markers = [EDITOR_UPDATE_MARKER, DEPENDENCY_SYNC_MARKER].map((name) => existsSync(path.join(root, name)))
  expect([markers, await recoveryFor(root)]).toEqual([[false, false], undefined])
})

test('what the user has changed since stays, and what was there is kept', async () => {
  const { root, read, before } = await interrupted('update', 'npm', 2)
  // Differs from the original by more than the editor's version, so it isn't taken for the
  // update's own writing. The lock file still matches the plan and is put back.
  writeFiles(root, { 'package.json': '{ "name": "mine" }' })
  await recoverInterrupted(root)
  expect([read('package.json'), read('package-lock.json')]).toEqual(['{ "name": "mine" }', before[1]])
  const [backup] = readdirSync(root).filter((name) => name.startsWith('.vlq-editor-update-'))
  const kept = readdirSync(path.join(root, backup!))
  expect(kept).toEqual(expect.arrayContaining(['incomplete-node_modules', 'replaced-package-lock.json']))
})

test('a marker whose backup is not to be found stays for the user', async () => {
  // Seen from the root, this path doesn't have the form of a backup's name, so it is refused
  // before anything is moved or the marker removed.
  const root = testFolder({ [EDITOR_UPDATE_MARKER]: { backupDirectory: '/elsewhere' } })
  expect(await recoveryFor(root)).toBeUndefined()
  await expect(recoverInterrupted(root)).rejects.toThrow('找不到上次操作的备份')
  expect(existsSync(path.join(root, EDITOR_UPDATE_MARKER))).toBe(true)
})
