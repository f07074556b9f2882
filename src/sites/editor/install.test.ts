/*
 * Plays whole editor updates in temporary folders, with a played package manager in place of npm
 * and pnpm, and checks what is left on disk. The helper `update` inspects a project, installs
 * `1.1.0` over `1.0.0` and returns the outcome along with the files, stages, backup and marker.
 * The tests cover three endings: success, a failure that is taken back whole, and a failure after
 * which the marker stays and the site is kept closed. The last tests look at links out of the
 * project and at damaged markers.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { EditorUpdateProcessAliveError } from '../errors.ts'
import { EDITOR_UPDATE_MARKER } from '../package-markers.ts'
import { dependencyFingerprint } from '../runtime/package-inputs.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import { inspectEditorUpdate } from './admission.ts'
import { type EditorUpdateOperation, installEditorUpdate, readEditorUpdateRecovery } from './install.ts'
import { EDITOR_MANIFEST, EDITOR_UPDATE, editorSite, playPackageManager } from './test-editor.ts'
import { EDITOR_PACKAGE } from './version.ts'

interface Attempt {
  manager?: SitePackageManagerKind
  declaredSpec?: string
  /** Runs before the packages are installed, and may stand in for that. */
  atInstall?: (root: string, stop: AbortController) => void
  files?: Record<string, unknown>
}

async function update({ manager = 'npm', declaredSpec = '^1.0.0', atInstall, files }: Attempt = {}) {
  const root = testFolder({ ...editorSite(manager, declaredSpec), ...files })
  // A missing file reads as empty text, so projects of both managers can be compared with one list
  // of names.
  const read = (name: string) => (existsSync(path.join(root, name)) ? readFileSync(path.join(root, name), 'utf8') : '')
  const site = () => ['package.json', 'package-lock.json', 'pnpm-lock.yaml', EDITOR_MANIFEST].map(read)
  // Read before anything runs; `site()` called again later shows whether every one of these files
  // came back.
  const before = site()
  const stop = new AbortController()
  const stages: string[] = []
  const run: EditorUpdateOperation['run'] = async (manager, folder, args) => {
    // Whoever finds the project now must know that it is not whole.
    expect(read(EDITOR_UPDATE_MARKER)).toContain('"from":"1.0.0","to":"1.1.0"')
    // Nothing of a new package runs before somebody has looked at it.
    expect(args).toContain('--ignore-scripts')
    // The planning run works in another folder, so `atInstall` strikes only at the install in the
    // project itself. If it throws, the played manager doesn't run at all. If it only aborts, the
    // packages are still written, because the signal isn't passed on, and they have to be taken
    // back.
    if (folder === root) atInstall?.(root, stop)
    await playPackageManager(manager, folder, args)
  }
  // Taken while the project is still untouched; edits made by `atInstall` come after it and count
  // as changes by somebody else.
  const snapshot = await inspectEditorUpdate(root, { ...EDITOR_UPDATE, declaredSpec })
  const progress = (stage: string) => void stages.push(stage)
  // Confirms the very declaration that the snapshot proposes, as a user who agrees would.
  const operation = { signal: stop.signal, run, progress, confirmedDeclaration: snapshot.nextDeclaredSpec }
  const outcome = await installEditorUpdate(snapshot, '1.1.0', operation)
  const backup = readdirSync(outcome.backupDirectory)
  return {
    root,
    read,
    site,
    before,
    outcome,
    stages,
    backup,
    isBlocked: existsSync(path.join(root, EDITOR_UPDATE_MARKER)),
  }
}

test.each(['npm', 'pnpm'] as const)('%s brings the new editor, and the former packages are kept', async (manager) => {
  // `~1.0.0` ends below `1.1.0`, so the target lies outside the declared range and the manifest
  // has to change with the packages.
  const { root, read, outcome, stages, backup, isBlocked } = await update({ manager, declaredSpec: '~1.0.0' })
  expect(outcome).toMatchObject({ ok: true, message: '已更新到 1.1.0。', recoveryRequired: false })
  expect(outcome.dependencyFingerprint).toBe(await dependencyFingerprint(root))
  expect(stages).toEqual(['planning', 'installing', 'verifying'])
  expect([isBlocked, JSON.parse(read(EDITOR_MANIFEST)).version]).toEqual([false, '1.1.0'])
  // The quotes matter: the version must stand there exact, without a range sign.
  expect(read('package.json')).toContain('"1.1.0"')
  expect(backup).toEqual(expect.arrayContaining(['.gitignore', 'RECOVERY.txt', 'original-node_modules']))
  expect(await readEditorUpdateRecovery(root)).toBeUndefined()
})

// An error of no known kind, here from parsing, gets the general message; cancelling and build
// scripts have their own.
test.each<[message: string, attempt: Attempt]>([
  ['更新失败，请检查网络、兼容性、磁盘空间和文件占用后重试。', { atInstall: () => void JSON.parse('') }],
  ['更新已取消。', { atInstall: (_root, stop) => stop.abort() }],
  ['更新已取消。', { atInstall: (_root, stop) => stop.abort(), declaredSpec: '~1.0.0', manager: 'pnpm' }],
  [
    '新版依赖需要运行安装构建脚本，请手动更新；原依赖将恢复。',
    { atInstall: (root) => writeFiles(root, { [path.join(path.dirname(EDITOR_MANIFEST), 'binding.gyp')]: '' }) },
  ],
  [
    '新版依赖需要运行安装构建脚本，请手动更新；原依赖将恢复。',
    {
      manager: 'pnpm',
      // Puts a package with a `postinstall` script into pnpm's store below `node_modules/.pnpm`,
      // so the search for scripts must reach further than the top level. The npm row above has no
      // script but a `binding.gyp`, for which npm would start a build by itself.
      atInstall: (root) => {
        const manifest = { name: EDITOR_PACKAGE, version: '1.1.0', scripts: { postinstall: 'build' } }
        writeFiles(root, { [`node_modules/.pnpm/editor/${EDITOR_MANIFEST}`]: manifest })
      },
    },
  ],
])('a failed install is taken back whole: %s', async (message, attempt) => {
  const { site, before, outcome, stages, backup, isBlocked } = await update(attempt)
  expect(outcome).toMatchObject({ ok: false, recoveryRequired: false, message: `${message} 原依赖和项目文件已保留。` })
  // Compares text, not parsed values, so even a change of spacing in the manifest would fail.
  expect(site()).toEqual(before)
  expect([isBlocked, stages.at(-1)]).toEqual([false, 'restoring'])
  // The half-made packages are moved to the backup rather than lost, next to a note on the
  // failure.
  expect(backup).toEqual(expect.arrayContaining(['failure.txt', 'incomplete-node_modules']))
})

test('what somebody else has changed, or may still change, is left for the user to look at', async () => {
  // As long as the package manager may still be writing, putting files back could collide with it,
  // so nothing may be reported as restored.
  const alive = () => {
    throw new EditorUpdateProcessAliveError('包管理器进程未完全退出，请停止相关进程并按备份说明恢复。')
  }
  // An edit by the user during the install. Restoring the old manifest would overwrite it, which
  // is why `"mine"` is expected to survive.
  const edit = (root: string) => writeFiles(root, { 'package.json': '{ "name": "mine" }' })
  for (const [atInstall, reason, manifest] of [
    [alive, '包管理器进程未完全退出', '"site"'],
    [edit, '安装期间项目清单、锁文件或配置发生变化', '"mine"'],
  ] as const) {
    const { root, read, outcome, isBlocked } = await update({ atInstall })
    expect(outcome).toMatchObject({ ok: false, recoveryRequired: true, message: expect.stringContaining(reason) })
    expect(outcome.message).toContain('无法确认恢复完成，站点保持停止')
    // The marker has to stay in both cases, since it is what tells the next entry that the project
    // may not be whole.
    expect([isBlocked, read('package.json')]).toEqual([true, expect.stringContaining(manifest)])
    expect(await readEditorUpdateRecovery(root)).toMatchObject({
      installedVersion: '1.0.0',
      latestVersion: '1.1.0',
      backupDirectory: outcome.backupDirectory,
    })
  }
})

posixTest('packages that lead out of the project are refused before anything of it has changed', async () => {
  const snapshotOf = async (target: string) => {
    const root = testFolder(editorSite('npm'))
    // A relative link counts from `node_modules`: `other` stays inside it, while `../..` passes
    // the project folder and ends in its parent.
    symlinkSync(target, path.join(root, 'node_modules/link'))
    const operation = { signal: new AbortController().signal, run: playPackageManager, progress: () => undefined }
    const outcome = await installEditorUpdate(await inspectEditorUpdate(root, EDITOR_UPDATE), '1.1.0', operation)
    return [outcome.ok, outcome.message]
  }
  expect(await snapshotOf('other')).toEqual([true, '已更新到 1.1.0。'])
  // The message says that nothing was touched, so the refusal has to come before the packages are
  // moved.
  expect(await snapshotOf('../..')).toEqual([false, '依赖目录包含项目外链接，请手动更新。 原依赖和项目文件已保留。'])
})

test('whatever stands at the place of the marker keeps a site closed, and only a backup of the site is named', async () => {
  const root = testFolder()
  const recovery = async (marker: unknown) => {
    writeFiles(root, { [EDITOR_UPDATE_MARKER]: marker })
    return await readEditorUpdateRecovery(root)
  }
  // With nothing readable in the marker the versions can't be told, yet recovery is still
  // required.
  const unknown = { installedVersion: '待核对', latestVersion: '待核对', recoveryRequired: true }
  expect(await recovery('{')).toMatchObject(unknown)
  // One path outside the project, one a level too deep, and one inside it whose name is not that
  // of a backup.
  for (const name of ['../.vlq-editor-update-a', '.vlq-editor-update-a/b', 'src']) {
    expect(await recovery({ backupDirectory: path.join(root, name), from: 1 })).not.toHaveProperty('backupDirectory')
  }
  // Here the marker is a folder, so reading it as a file fails; that must not pass for a marker
  // that is absent.
  const folder = testFolder({ [`${EDITOR_UPDATE_MARKER}/file`]: '' })
  expect(await readEditorUpdateRecovery(folder)).toMatchObject(unknown)
})
