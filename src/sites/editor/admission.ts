/*
 * Decides whether the editor of a site can be updated on its own, and returns the files that
 * decision rests on. It reads the project step by step, from its path, workspaces and lock file
 * through hooks and declaration to the installed package and its lock entries, and throws an
 * `EditorUpdateError` with a message for the user at the first obstacle. Results of early steps
 * feed later ones: the lock file found names the package manager, and that decides which rules
 * apply. The snapshot holds the texts as read plus a fingerprint, and nothing is written here.
 */
import { hash } from 'node:crypto'
import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { parse, satisfies } from 'semver'
import { isRecord } from '../../common/records.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { EditorUpdateError } from '../errors.ts'
import { EDITOR_UPDATE_MARKER } from '../package-markers.ts'
import { isHalfInstalled } from '../runtime/half-install.ts'
import { DependencyLock } from '../runtime/lock-file.ts'
import { DEPENDENCY_GROUPS, INSTALL_HOOKS, LOCK_FILES, PNPM_HOOK_FILES, recordOf } from '../runtime/package-inputs.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import { isLocalOrGit, NOT_REGISTRY } from '../runtime/sync-admission.ts'
import { parseJsonRecord, readUpdateFile, withTextAt } from './files.ts'
import type { SiteEditorUpdateInfo } from './newer-version.ts'
import { checkEditorDependencyRules, checkNpmrc } from './rules.ts'
import { EDITOR_PACKAGE } from './version.ts'

/** Every file of a project that an update of its editor relies on, as it was when the update was admitted. */
export interface EditorUpdateSnapshot {
  /**
   * The real path, as a root reached through a link is refused.
   */
  root: string
  manager: SitePackageManagerKind
  /**
   * The text as read, like the lock below, and not the parsed content.
   */
  manifest: string
  lock: string
  lockName: string
  /** The `.npmrc`. */
  config: string | undefined
  /**
   * The `pnpm-workspace.yaml`; undefined when there is none, which is not the same as an empty
   * file.
   */
  workspaceConfig: string | undefined
  /** The `.yarnrc.yml`, which no update uses. */
  yarnConfig: string | undefined
  installedVersion: string
  /** The group of the manifest that declares the editor. */
  group: string
  declaredSpec: string
  /**
   * The same as `declaredSpec` if that range covers the new version, otherwise the exact new
   * version.
   */
  nextDeclaredSpec: string
  nextManifest: string
  /** By their paths in the project, with slashes. */
  patches: Record<string, string>
  /** Changes with the project. */
  fingerprint: string
}

/**
 * Admits an update only to a project that stands alone and whose manifest, lock file and packages agree, so that nothing
 * but the editor has to change. Nothing of the project runs.
 */
export async function inspectEditorUpdate(root: string, update: SiteEditorUpdateInfo): Promise<EditorUpdateSnapshot> {
  // Compared as text, so a link anywhere along the path is enough to refuse.
  if ((await realpath(root)) !== root) throw new EditorUpdateError('站点路径已变化，请重新添加站点后再更新。')
  const read = (name: string) => readUpdateFile(root, name)
  // The marker's presence counts, even when it is empty. It is looked for before the other files,
  // because an unfinished update may have left those half changed.
  if ((await read(EDITOR_UPDATE_MARKER)) !== undefined) {
    throw new EditorUpdateError('此站点有未完成的编辑器更新。请先按备份目录中的恢复说明处理，再重试。')
  }
  const manifestText = (await read('package.json')) ?? ''
  const manifest = parseJsonRecord(manifestText)
  const workspaceConfig = await read('pnpm-workspace.yaml')
  await refuseWorkspaces(root)
  const { lockName, manager } = await onlyLock(root)
  // Without the file the policy is empty, and the checks further down find nothing in it.
  const policy = workspaceConfig === undefined ? {} : pnpmPolicy(workspaceConfig, manager)
  await refuseHooks(root, manifest, manager)

  const declaration = nextDeclaration(manifest, update)
  const nextManifest = manifestWith(manifestText, manifest, declaration)
  // Looks at all groups and not just the editor's, since one linked or Git dependency is enough to
  // make the extent of an install uncertain.
  const specifications = DEPENDENCY_GROUPS.flatMap((group) => Object.values(recordOf(manifest[group])))
  if (specifications.some((specification) => typeof specification !== 'string' || NOT_REGISTRY.test(specification))) {
    throw new EditorUpdateError('项目包含本地、链接或 Git 依赖，无法保证独立更新范围，请手动更新。')
  }
  await checkInstalled(root, manager, update.installedVersion)

  const lockText = (await read(lockName)) ?? ''
  const lock = new DependencyLock(manager, lockText, parseJsonRecord)
  checkEditorDependencyRules(manifest, lock)
  // Overrides may stand in the workspace file as well. Wrapping the policy as `pnpm` gives it the
  // shape of a manifest, so the same rules apply to both.
  checkEditorDependencyRules({ pnpm: policy }, lock)
  checkLock(lock, declaration, update.installedVersion)
  const config = await read('.npmrc')
  checkNpmrc(config)
  const patches = await readPatches(root, [recordOf(manifest.pnpm), policy])

  const { installedVersion } = update
  // Serialised as an array, so text cannot move from one file to the next without changing the
  // hash. A missing file becomes `null` and an empty one `""`, so these differ too. The
  // `.yarnrc.yml` is left out: a change to it keeps the fingerprint.
  const inputs = [root, manager, manifestText, lockText, config, workspaceConfig, installedVersion, patches]
  return {
    root,
    manager,
    manifest: manifestText,
    lock: lockText,
    lockName,
    config,
    workspaceConfig,
    yarnConfig: await read('.yarnrc.yml'),
    installedVersion,
    ...declaration,
    nextManifest,
    patches,
    fingerprint: hash('sha256', JSON.stringify(inputs)),
  }
}

/**
 * Climbs from the site to the root of the file system: for `/home/a/site` it looks there, then in
 * `/home/a`, `/home` and `/`. A workspace further up could draw the site into its own install.
 */
async function refuseWorkspaces(root: string): Promise<void> {
  for (let folder = root; ; folder = path.dirname(folder)) {
    const manifest = await readUpdateFile(folder, 'package.json')
    // The site's own workspace file is no reason to refuse here, because `pnpmPolicy` judges it;
    // one in a folder above is.
    const isWorkspace = folder !== root && (await readUpdateFile(folder, 'pnpm-workspace.yaml')) !== undefined
    // The key alone counts, so an empty `workspaces` list is refused too.
    if (isWorkspace || (manifest !== undefined && 'workspaces' in parseJsonRecord(manifest))) {
      throw new EditorUpdateError('暂不支持 workspace 项目的一键更新，请在所属 workspace 中更新编辑器。')
    }
    // The root of the file system is its own parent, which ends the climb.
    if (folder === path.dirname(folder)) return
  }
}

async function onlyLock(root: string): Promise<{ lockName: string; manager: SitePackageManagerKind }> {
  const texts = await Promise.all(LOCK_FILES.map((name) => readUpdateFile(root, name)))
  // Takes the first two lock files found: a `second` means the package manager is ambiguous.
  // Presence is tested against undefined, so an empty lock file counts.
  const [lockName, second] = LOCK_FILES.filter((_name, index) => texts[index] !== undefined)
  if (!lockName || second) {
    throw new EditorUpdateError('无法唯一确认包管理器：需要且只能保留一个项目锁文件，请先核对项目配置。')
  }
  if (lockName === 'package-lock.json') return { lockName, manager: 'npm' }
  if (lockName === 'pnpm-lock.yaml') return { lockName, manager: 'pnpm' }
  // Reached by a lock file that is known but belongs to neither of the two supported managers.
  throw new EditorUpdateError('当前仅支持独立 npm/package-lock 和 pnpm 项目；此包管理器请按原项目方式手动更新。')
}

/**
 * Any other key makes the policy a custom one. Being listed is not enough for most: `pnpmPolicy`
 * checks the values of the first four, while overrides and patches are checked by the caller.
 */
const POLICY_KEYS = [
  'packages',
  'engineStrict',
  'strictPeerDependencies',
  'allowBuilds',
  'overrides',
  'patchedDependencies',
]

/** What a `pnpm-workspace.yaml` sets, when that is nothing that would spread or loosen an install. */
function pnpmPolicy(text: string, manager: SitePackageManagerKind): Record<string, unknown> {
  const policy = recordOf(parseYaml(text))
  // Keys left out take their acceptable value, except `packages`, which has no default: the file
  // has to state an empty list. A site that uses npm is refused for having this file at all.
  const { packages, engineStrict = true, strictPeerDependencies = true, allowBuilds = {} } = policy
  const isPlain =
    manager === 'pnpm' &&
    Array.isArray(packages) &&
    !packages.length &&
    Object.keys(policy).every((key) => POLICY_KEYS.includes(key)) &&
    engineStrict === true &&
    strictPeerDependencies === true &&
    isRecord(allowBuilds) &&
    Object.entries(allowBuilds).every(([name, isAllowed]) => ['esbuild', 'sharp'].includes(name) && isAllowed === true)
  if (!isPlain) throw new EditorUpdateError('暂不支持多包 workspace 或自定义 pnpm 策略，请手动更新。')
  return policy
}

async function refuseHooks(
  root: string,
  { packageManager, scripts }: Record<string, unknown>,
  manager: SitePackageManagerKind,
): Promise<void> {
  const isSame = typeof packageManager === 'string' && new RegExp(`^${manager}(?:@\\S+)?$`).test(packageManager)
  if (packageManager !== undefined && !isSame) {
    throw new EditorUpdateError('packageManager 声明与锁文件不一致，请先核对项目配置。')
  }
  // An empty script is falsy and does not count as a hook.
  if (INSTALL_HOOKS.some((name) => recordOf(scripts)[name])) {
    throw new EditorUpdateError('项目包含安装生命周期脚本，请手动更新以便检查脚本对项目文件的修改。')
  }
  // Looked for under npm as well, not just where pnpm would run them.
  const hooks = await Promise.all(PNPM_HOOK_FILES.map((name) => readUpdateFile(root, name)))
  if (hooks.some((text) => text !== undefined)) {
    throw new EditorUpdateError('项目包含自定义 pnpm 安装钩子，请手动更新。')
  }
}

type Declaration = Pick<EditorUpdateSnapshot, 'group' | 'declaredSpec' | 'nextDeclaredSpec'>

/** Keeps what the project asks for when the new version is that, too. */
function nextDeclaration(manifest: Record<string, unknown>, update: SiteEditorUpdateInfo): Declaration {
  // Own keys of each group are looked at, and a second group that names the editor is refused,
  // because it would be unclear which declaration to change.
  const [group, second] = DEPENDENCY_GROUPS.filter((name) => Object.hasOwn(recordOf(manifest[name]), EDITOR_PACKAGE))
  if (!group || second) throw new EditorUpdateError('编辑器依赖声明缺失或重复，请先修正 package.json。')
  const declaredSpec = recordOf(manifest[group])[EDITOR_PACKAGE]
  const { installedVersion, latestVersion } = update
  // The manifest may have changed since the update was offered, so its declaration must still be
  // the one the offer was based on. This also rules out a declaration that is not text.
  if (declaredSpec !== update.declaredSpec || !isCompatibleStep(installedVersion, latestVersion)) {
    throw new EditorUpdateError('目标版本可能包含不兼容变更，请查看版本说明并手动确认升级范围。')
  }
  // `latest` is a tag and not a range, so `satisfies` would reject every version; `*` takes its
  // place for the comparison.
  const range = declaredSpec.trim() === 'latest' ? '*' : declaredSpec
  if (!satisfies(installedVersion, range)) {
    throw new EditorUpdateError('安装版本不在当前声明范围内，请先核对兼容性及依赖声明。')
  }
  // `^1.0.0` covers 1.1.0 and is kept; `~1.0.0` does not and becomes `1.1.0`.
  return { group, declaredSpec, nextDeclaredSpec: satisfies(latestVersion, range) ? declaredSpec : latestVersion }
}

function isCompatibleStep(installedVersion: string, latestVersion: string): boolean {
  const installed = parse(installedVersion)
  const latest = parse(latestVersion)
  // An unreadable version, a prerelease target, and an equal or older target all end here.
  if (!installed || !latest || latest.prerelease.length || latest.compare(installed) <= 0) return false
  // From 1.2.0 to 1.9.0 passes, and so does 0.3.1 to 0.3.4. From 0.3.1 to 0.4.0 does not, because
  // below 1.0.0 a new minor version may break things.
  return latest.major === installed.major && (latest.major > 0 || latest.minor === installed.minor)
}

/** The text of the manifest with the next declaration, and with every other character as it is. */
function manifestWith(text: string, manifest: Record<string, unknown>, declaration: Declaration): string {
  const { group, declaredSpec, nextDeclaredSpec } = declaration
  if (nextDeclaredSpec === declaredSpec) return text
  const next = withTextAt(text, [group, EDITOR_PACKAGE], {
    former: declaredSpec,
    written: JSON.stringify(nextDeclaredSpec),
  })
  if (next === undefined) {
    throw new EditorUpdateError('无法准确定位编辑器依赖声明，请手动核对 package.json。')
  }
  const wanted = { ...manifest, [group]: { ...recordOf(manifest[group]), [EDITOR_PACKAGE]: nextDeclaredSpec } }
  // Reads the edited text back and compares all of it with the intended content. With a duplicate
  // key, for instance, the parser takes the last one, and an edit of the first would change
  // nothing.
  if (!isDeepStrictEqual(JSON.parse(next), wanted)) {
    throw new EditorUpdateError('无法单独修改编辑器依赖声明，请手动核对 package.json。')
  }
  return next
}

async function checkInstalled(root: string, manager: SitePackageManagerKind, installedVersion: string): Promise<void> {
  const modules = path.join(root, 'node_modules')
  // `lstat` does not follow links, so a `node_modules` that is a link is refused and packages
  // shared with another project stay untouched.
  if (!(await lstat(modules)).isDirectory()) {
    throw new EditorUpdateError('node_modules 不是项目自身的依赖目录，请手动更新。')
  }
  if (manager === 'pnpm') {
    const record = recordOf(parseYaml((await readUpdateFile(modules, '.modules.yaml')) ?? ''))
    const { nodeLinker = 'isolated', virtualStoreDir } = record
    // The recorded path may be relative or absolute, hence the resolving: `.pnpm` leads to the
    // project's own store, `/store` to one outside it.
    const isOwn =
      typeof virtualStoreDir === 'string' && path.resolve(modules, virtualStoreDir) === `${modules}${path.sep}.pnpm`
    if (nodeLinker !== 'isolated' || !isOwn) {
      throw new EditorUpdateError('pnpm 使用非标准依赖布局，请按原项目配置手动更新。')
    }
  }
  if (await isHalfInstalled(root)) {
    throw new EditorUpdateError('上次依赖安装未完成，请先重新安装依赖，再更新编辑器。')
  }
  const { name, version } = await readInstalledEditor(root)
  // What the installed package says of itself must match the offer, or the step judged compatible
  // would start from another version.
  if (name !== EDITOR_PACKAGE || version !== installedVersion) {
    throw new EditorUpdateError('编辑器安装版本已变化，请重新检查更新。')
  }
}

/**
 * Returns the manifest in the package's folder unchecked; comparing its name and version is left
 * to the caller.
 */
export async function readInstalledEditor(root: string): Promise<Record<string, unknown>> {
  return parseJsonRecord(await readUpdateFile(path.join(root, 'node_modules', EDITOR_PACKAGE), 'package.json'))
}

function checkLock(lock: DependencyLock, { group, declaredSpec }: Declaration, installedVersion: string): void {
  const { lockfileVersion, packages, importers, snapshots } = lock.content
  const entries = lock.packages
  if (!isRecord(packages) || Object.values(entries).some(isLocalOrGit)) {
    throw new EditorUpdateError('锁文件包含不支持的链接、本地或 Git 依赖。')
  }
  if (lock.manager === 'npm') {
    // The entry with the empty name is the project itself. Its range has to equal the manifest's,
    // and the editor's own entry has to hold the installed version.
    const isSame =
      recordOf(entries['']?.[group])[EDITOR_PACKAGE] === declaredSpec &&
      entries[`node_modules/${EDITOR_PACKAGE}`]?.version === installedVersion
    if (lock.isSupported && isSame) return
    throw new EditorUpdateError('package-lock 与实际安装不一致，请先按原锁文件完成安装。')
  }
  // YAML reads an unquoted `9.0` as the number 9 and a quoted one as text, so both spellings are
  // accepted.
  if (!['9', '9.0'].includes(String(lockfileVersion))) {
    throw new EditorUpdateError('当前仅支持 pnpm lockfile v9，请按原项目方式手动更新。')
  }
  if (!lock.isSupported || !isRecord(snapshots)) {
    throw new EditorUpdateError('pnpm 锁文件包含多个 workspace 或格式不受支持，请手动更新。')
  }
  // The importer `.` is the project itself. `recordOf` at each level lets a missing one end as
  // undefined, which the comparison below refuses.
  const { specifier, version } = recordOf(recordOf(recordOf(recordOf(importers)['.'])[group])[EDITOR_PACKAGE])
  if (specifier !== declaredSpec || String(version).split('(', 1)[0] !== installedVersion) {
    throw new EditorUpdateError('pnpm 锁文件与实际安装不一致，请先按原锁文件完成安装。')
  }
}

/**
 * Reads the patch files that the given policies name, after making sure that each lies in the
 * project. A path named in both policies ends up as one entry.
 */
async function readPatches(root: string, policies: Record<string, unknown>[]): Promise<Record<string, string>> {
  const patches: Record<string, string> = {}
  for (const name of policies.flatMap((policy) => Object.values(recordOf(policy.patchedDependencies)))) {
    // Judged by its text first: `patches/a.patch` passes, while `../a.patch`, `/a.patch` and
    // `a//b` do not. Backslashes are refused, since Windows would take them for separators.
    const isInside =
      typeof name === 'string' &&
      !name.includes('\\') &&
      !path.isAbsolute(name) &&
      name.split('/').every((segment) => segment && segment !== '..')
    // Asked only for a path whose text has passed. The real path differs if the file or a folder
    // on the way is a link, which the text cannot show.
    const isOwn = isInside && (await realpath(path.join(root, name))) === path.join(root, name)
    if (!isOwn) {
      throw new EditorUpdateError('补丁路径必须位于项目内，请手动更新。')
    }
    patches[name] = (await readUpdateFile(root, name)) ?? ''
  }
  return patches
}
