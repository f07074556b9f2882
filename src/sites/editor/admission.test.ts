/*
 * Tests the admission of an editor update, and the check of the lock file planned for it, on real
 * temporary folders. The tables start from a site or plan that is acceptable, change one thing,
 * and expect the message for just that. Plans are built by `check`, which first has the unchanged
 * site admitted and then derives the new lock from the old one.
 */
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { messageOf } from '../../common/message-of.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { EditorUpdateError } from '../errors.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import { inspectEditorUpdate } from './admission.ts'
import { checkedEditorLock } from './lock-plan.ts'
import { EDITOR_MANIFEST, EDITOR_UPDATE, editorSite } from './test-editor.ts'
import { EDITOR_PACKAGE } from './version.ts'

const EDITOR = `node_modules/${EDITOR_PACKAGE}`
/**
 * Serialises the content anew and so loses its formatting; the tests that compare the manifest's
 * characters do not use it.
 */
const changed = (text: string, change: (content: any) => void) => {
  const content = JSON.parse(text)
  change(content)
  return JSON.stringify(content)
}

test('an admitted site keeps what it asks for, or only that one text changes', async () => {
  for (const manager of ['npm', 'pnpm'] as const) {
    const kept = await inspectEditorUpdate(testFolder(editorSite(manager)), EDITOR_UPDATE)
    // `^1.0.0` covers the new 1.1.0, so the declaration and the whole manifest stay as they are.
    expect(kept).toMatchObject({ manager, group: 'devDependencies', nextDeclaredSpec: '^1.0.0' })
    expect(kept.nextManifest).toBe(kept.manifest)
  }
  const files = editorSite('npm', '~1.0.0')
  // Tabs and CRLF would be lost if the manifest were parsed and written again, so the comparison
  // below shows that one text alone was replaced.
  files['package.json'] = files['package.json'].replaceAll('  ', '\t').replaceAll('\n', '\r\n')
  const root = testFolder({
    ...files,
    '.npmrc': '; ours\n@velquarin:registry=https://a.test\n//a.test/:_authToken = x',
  })
  // `~1.0.0` ends before 1.1.0, so here the exact new version has to be written.
  const exact = await inspectEditorUpdate(root, { ...EDITOR_UPDATE, declaredSpec: '~1.0.0' })
  expect(exact.nextManifest).toBe(files['package.json'].replace('~1.0.0', '1.1.0'))
  // Emptying the `.npmrc` leaves the manifest alone but has to change the fingerprint.
  writeFiles(root, { '.npmrc': '' })
  const later = await inspectEditorUpdate(root, { ...EDITOR_UPDATE, declaredSpec: '~1.0.0' })
  expect(later.fingerprint).not.toBe(exact.fingerprint)
})

/**
 * Either files to add to the site or put in place of its own, by path, or a function that edits
 * its `package.json`.
 */
type Change = Record<string, unknown> | ((manifest: any) => void)

test.each<[message: string, change: Change, manager?: SitePackageManagerKind]>([
  ['此站点有未完成的编辑器更新', { '.vlq-editor-update.json': '' }],
  ['暂不支持 workspace 项目', (manifest) => (manifest.workspaces = [])],
  ['无法唯一确认包管理器', { 'yarn.lock': '' }],
  ['自定义 pnpm 策略', { 'pnpm-workspace.yaml': 'packages: []' }],
  ['自定义 pnpm 策略', { 'pnpm-workspace.yaml': 'packages: [a]' }, 'pnpm'],
  ['自定义 pnpm 策略', { 'pnpm-workspace.yaml': 'packages: []\nallowBuilds: { other: true }' }, 'pnpm'],
  ['packageManager 声明与锁文件不一致', (manifest) => (manifest.packageManager = 'pnpm@11.0.0')],
  ['项目包含安装生命周期脚本', (manifest) => (manifest.scripts = { prepare: 'x' })],
  ['项目包含自定义 pnpm 安装钩子', { '.pnpmfile.mjs': '' }],
  ['编辑器依赖声明缺失或重复', (manifest) => (manifest.dependencies[EDITOR_PACKAGE] = '^1.0.0')],
  ['目标版本可能包含不兼容变更', (manifest) => (manifest.devDependencies[EDITOR_PACKAGE] = '1.0.0')],
  ['项目包含本地、链接或 Git 依赖', (manifest) => (manifest.dependencies.other = 'github:a/b')],
  ['pnpm 使用非标准依赖布局', { 'node_modules/.modules.yaml': { virtualStoreDir: '/store' } }, 'pnpm'],
  ['上次依赖安装未完成', { '.vlq-install/.gitignore': '*' }],
  ['编辑器安装版本已变化', { [EDITOR_MANIFEST]: { name: EDITOR_PACKAGE, version: '1.0.1' } }],
  ['覆盖规则涉及编辑器', (manifest) => (manifest.overrides = { 'a>@velquarin/*': '1' })],
  ['package-lock 与实际安装不一致', { 'package-lock.json': { lockfileVersion: 3, packages: {} } }],
  ['项目清单或锁文件格式无效', { 'package-lock.json': [] }],
  ['锁文件包含不支持的链接', { 'package-lock.json': { packages: { a: { link: true } } } }],
  ['仅支持 pnpm lockfile v9', { 'pnpm-lock.yaml': { lockfileVersion: '6.0', packages: {} } }, 'pnpm'],
  ['项目 .npmrc 含自定义安装', { '.npmrc': 'registry=https://a.test\nignore-scripts' }],
  ['补丁路径必须位于项目内', (manifest) => (manifest.pnpm = { patchedDependencies: { other: '../a.patch' } }), 'pnpm'],
])('a site that an update could break is refused: %s', async (message, change, manager = 'npm') => {
  const files = editorSite(manager)
  if (typeof change === 'function') files['package.json'] = changed(files['package.json'], change)
  // Spreading `false` adds nothing, so a function leaves the files as they are apart from the
  // manifest.
  const root = testFolder({ ...files, ...(typeof change === 'object' && change) })
  // One admission, awaited twice: for its message and for its class.
  const admission = inspectEditorUpdate(root, EDITOR_UPDATE)
  await expect(admission).rejects.toThrow(message)
  await expect(admission).rejects.toBeInstanceOf(EditorUpdateError)
})

test('only a step that stays compatible is taken, and nothing behind a link', async () => {
  const root = testFolder(editorSite('npm', 'latest'))
  // Writes the installed version into the lock file, the package and the update alike; if one
  // lagged behind, the refusal would be about that mismatch.
  const admits = async (installedVersion: string, latestVersion: string) => {
    const files = editorSite('npm', 'latest')
    files['package-lock.json'].packages[EDITOR].version = installedVersion
    writeFiles(root, { ...files, [EDITOR_MANIFEST]: { name: EDITOR_PACKAGE, version: installedVersion } })
    // `latest` accepts any installed release, which leaves the decision to the compatibility of
    // the step.
    const update = { ...EDITOR_UPDATE, declaredSpec: 'latest', installedVersion, latestVersion }
    return await inspectEditorUpdate(root, update).then(() => 'taken', messageOf)
  }
  // Below 1.0.0 a change of the patch number is still compatible.
  for (const [installed, latest] of [
    ['1.2.0', '1.9.0'],
    ['0.3.1', '0.3.4'],
  ] as const) {
    expect(await admits(installed, latest)).toBe('taken')
  }
  // A new major version, a new minor version below 1.0.0 and a prerelease; the last is refused
  // although it is newer.
  for (const [installed, latest] of [
    ['1.9.0', '2.0.0'],
    ['0.3.1', '0.4.0'],
    ['1.2.0', '1.3.0-beta'],
  ] as const) {
    expect(await admits(installed, latest)).toContain('不兼容变更')
  }

  const link = path.join(testFolder(), 'link')
  // The real path of the link is `root`, so the path that is passed in no longer matches it.
  symlinkSync(root, link)
  await expect(inspectEditorUpdate(link, EDITOR_UPDATE)).rejects.toThrow('站点路径已变化')
  // This would be a second lock file as well, but reading it already fails, before the lock files
  // are counted.
  symlinkSync(path.join(root, 'package.json'), path.join(root, 'yarn.lock'))
  await expect(inspectEditorUpdate(root, EDITOR_UPDATE)).rejects.toThrow('不是可安全更新的普通文件')
})

/** Locks the new editor with what it needs by way of another package, whatever else `change` does. */
async function check(manager: SitePackageManagerKind, change: (plan: any) => void = () => undefined, manifest = {}) {
  const files = editorSite(manager)
  const lock = files[manager === 'npm' ? 'package-lock.json' : 'pnpm-lock.yaml']
  if (manager === 'pnpm') {
    // Another package under a name of its own, as many packages ask for.
    const alias = { dependencies: { 'alias-cjs': 'alias@4.2.3' } }
    // Changes the object that `files` holds, so the alias is in the site's lock file before the
    // update too and is not part of what the plan adds.
    lock.snapshots = { ...lock.snapshots, 'other@1.0.0': alias, 'alias@4.2.3': {} }
  }
  files['package.json'] = changed(files['package.json'], (content) => Object.assign(content, manifest))
  // Has to come before the plan, since the check compares the plan with the lock file admitted
  // here.
  const snapshot = await inspectEditorUpdate(testFolder(files), EDITOR_UPDATE)
  const plan = structuredClone(lock)
  if (manager === 'npm') {
    // The plan names the exact version, as a package manager told to install 1.1.0 would; the
    // check is expected to put the site's own range back.
    plan.packages[''].devDependencies[EDITOR_PACKAGE] = '1.1.0'
    // The editor reaches `needed` by way of `way`, so rules about `needed` concern the editor
    // although it does not name it.
    plan.packages[EDITOR] = { version: '1.1.0', dependencies: { way: '1' } }
    plan.packages['node_modules/way'] = { version: '1.0.0', dependencies: { needed: '1' } }
    plan.packages['node_modules/needed'] = { version: '1.0.0' }
  } else {
    // The brackets hold the peer that this installation was resolved with; the editor's version is
    // the part before them.
    plan.importers['.'].devDependencies[EDITOR_PACKAGE] = { specifier: '1.1.0', version: '1.1.0(other@1.0.0)' }
    plan.snapshots[`${EDITOR_PACKAGE}@1.1.0(other@1.0.0)`] = { dependencies: { way: '1.0.0' } }
    plan.snapshots['way@1.0.0'] = { dependencies: { needed: '1.0.0' } }
  }
  change(plan)
  // Where the project names its pnpm, that has a document of its own before the lock file's.
  const text = `${manager === 'pnpm' ? "---\nlockfileVersion: '9.0'\n---\n" : ''}${JSON.stringify(plan)}`
  // A function, so that the refusal is thrown inside `expect` and not while the plan is being
  // built.
  return { text, checked: () => checkedEditorLock(snapshot, text, '1.1.0') }
}

test('a planned lock file is taken with what the site goes on to ask for', async () => {
  // Forty wildcards and then a `#` in which no package here ends. The rule must be found not to
  // match, which could take a backtracking matcher extremely long.
  const npm = await check('npm', undefined, { overrides: { [`${'*a*'.repeat(20)}#`]: '2' } })
  const lock = JSON.parse(npm.checked())
  // The declaration returns to the site's range while the locked version stays at the new one.
  expect(lock.packages[''].devDependencies[EDITOR_PACKAGE]).toBe('^1.0.0')
  expect(lock.packages[EDITOR].version).toBe('1.1.0')
  const pnpm = await check('pnpm')
  // Compared as text: apart from the specifier nothing may change, the leading document included.
  expect(pnpm.checked()).toBe(pnpm.text.replace('"specifier":"1.1.0"', '"specifier":^1.0.0'))
})

// The two rows with overrides get through admission, because `needed` first appears in the plan.
// `*e*d??` matches it as `n`, `e`, `e`, `d` and the two characters `ed`.
test.each<[message: string, manager: SitePackageManagerKind, change: (plan: any) => void, manifest?: object]>([
  ['包管理器未锁定确认的编辑器版本', 'npm', (plan) => (plan.packages[EDITOR].version = '1.2.0')],
  ['意外修改了其他项目依赖声明', 'npm', (plan) => (plan.packages[''].dependencies.other = '1.0.0')],
  ['（node_modules/other）', 'npm', (plan) => (plan.packages['node_modules/other'].version = '1.0.1')],
  ['覆盖规则涉及编辑器', 'npm', () => undefined, { overrides: { '*e*d??': '2' } }],
  ['改变了 workspace 范围', 'pnpm', (plan) => (plan.importers.more = {})],
  ['意外修改了其他项目依赖声明', 'pnpm', (plan) => (plan.importers['.'].dependencies.more = {})],
  ['（alias@4.2.3）', 'pnpm', (plan) => delete plan.snapshots['alias@4.2.3']],
  ['改变了 pnpm 项目设置', 'pnpm', (plan) => (plan.lockfileVersion = '9.1')],
  ['覆盖规则涉及编辑器', 'pnpm', () => undefined, { pnpm: { overrides: { 'needed@1': '2' } } }],
])('a plan that reaches beyond the editor is refused: %s, %s', async (message, manager, change, manifest) => {
  // Awaited outside the assertion, so a site that is already refused at admission fails the test
  // and does not pass for a refused plan.
  const { checked } = await check(manager, change, manifest)
  expect(checked).toThrow(message)
})
