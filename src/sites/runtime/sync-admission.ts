import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { isRecord } from '../../common/records.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { DependencySyncError } from '../errors.ts'
import { DEPENDENCY_SYNC_MARKER } from '../package-markers.ts'
import { inspectInstallConfig, installConfigEntries, workspaceConfigEntries } from './install-settings.ts'
import { DependencyLock } from './lock-file.ts'
import {
  DEPENDENCY_GROUPS,
  dependencyFingerprint,
  INSTALL_HOOKS,
  LOCK_FILES,
  PNPM_HOOK_FILES,
  readInput,
  readText,
  recordOf,
} from './package-inputs.ts'
import type { SitePackageManagerKind } from './package-manager.ts'

/** A project as it was found fit for an install. */
export interface DependencySnapshot {
  fingerprint: string
  manager: SitePackageManagerKind
  lockName: string
  manifest: Record<string, unknown>
}

/** Why no site may start here, after a sync that was interrupted. */
export async function dependencyRecovery(root: string): Promise<string | undefined> {
  if ((await readInput(root, DEPENDENCY_SYNC_MARKER)) === undefined) return undefined
  return '上次依赖同步未完成，站点暂不能启动。请保留当前文件，按 .vlq-dependency-sync-* 备份目录中的 RECOVERY.txt 恢复后，再移除 .vlq-dependency-sync.json。'
}

/**
 * Admits a project only when an install can't reach beyond it and will give exactly what is locked. With
 * `verificationOnly` the user has installed the packages, and they are only compared with the lock file.
 */
export async function inspectDependencySync(root: string, verificationOnly = false): Promise<DependencySnapshot> {
  if (!(await isOwnPath(root))) throw new DependencySyncError('站点路径已变化，请重新添加站点。')
  const recovery = await dependencyRecovery(root)
  if (recovery) throw new DependencySyncError(recovery)
  const fingerprint = await dependencyFingerprint(root)

  const manifest: unknown = JSON.parse((await readText(root, 'package.json')) ?? 'null')
  if (!isRecord(manifest)) throw new DependencySyncError('缺少 package.json，请先核对拉取后的项目文件。')
  if (!verificationOnly) await refuseWorkspaces(root)

  const { lockName, manager } = await onlyLock(root)
  const { packageManager } = manifest
  if (packageManager !== undefined && !new RegExp(`^${manager}(@\\S+)?$`).test(String(packageManager))) {
    throw new DependencySyncError('packageManager 与锁文件不一致，请先核对项目配置。')
  }
  await inspectConfiguration({ root, manifest, manager, verificationOnly })

  const specifications = DEPENDENCY_GROUPS.flatMap((group) => Object.values(recordOf(manifest[group])))
  if (specifications.some((specification) => typeof specification !== 'string' || NOT_REGISTRY.test(specification))) {
    throw new DependencySyncError('项目包含本地、链接或 Git 依赖，请按原项目方式手动同步。')
  }
  const lock = new DependencyLock(manager, (await readText(root, lockName)) ?? '')
  if (!lock.isSupported) throw new DependencySyncError('锁文件格式或 workspace 范围不受支持，请手动核对。')
  if (Object.values(lock.packages).some(isLocalOrGit)) {
    throw new DependencySyncError('锁文件包含本地、链接或 Git 依赖，请手动同步。')
  }

  if ((await dependencyFingerprint(root)) !== fingerprint) {
    throw new DependencySyncError('项目文件已变化，请重新检查依赖。')
  }
  return { fingerprint, manager, lockName, manifest }
}

/** Whether no link leads to the project: pnpm links packages by the absolute path on Windows. */
export async function isOwnPath(folder: string): Promise<boolean> {
  return (await realpath(folder).catch(() => undefined)) === folder
}

async function refuseWorkspaces(root: string): Promise<void> {
  for (let folder = root, isRoot = true; ; folder = path.dirname(folder), isRoot = false) {
    const manifest = recordOf(JSON.parse((await readText(folder, 'package.json')) ?? '{}'))
    const isWorkspace = !isRoot && (await readInput(folder, 'pnpm-workspace.yaml')) !== undefined
    if ('workspaces' in manifest || isWorkspace) throw new DependencySyncError(NO_WORKSPACES)
    if (folder === path.dirname(folder)) return
  }
}

async function onlyLock(root: string): Promise<{ lockName: string; manager: SitePackageManagerKind }> {
  const contents = await Promise.all(LOCK_FILES.map((name) => readInput(root, name)))
  const [lockName, second] = LOCK_FILES.filter((_name, index) => contents[index] !== undefined)
  if (!lockName || second) {
    throw new DependencySyncError(
      '依赖同步需要唯一锁文件。请保留项目原包管理器的锁文件；缺失或混用锁文件时请手动核对。',
    )
  }
  const manager = MANAGERS[lockName]
  if (!manager) throw new DependencySyncError('此项目的包管理器暂不支持自动同步，请按原项目方式安装依赖。')
  return { lockName, manager }
}

async function inspectConfiguration({ root, manifest, manager, verificationOnly }: Configuration): Promise<void> {
  const workspaceText =
    manager === 'pnpm' || !verificationOnly ? await readText(root, 'pnpm-workspace.yaml') : undefined
  if (workspaceText !== undefined) {
    const workspace = parseYaml(workspaceText)
    if (manager === 'npm' || !isRecord(workspace)) throw new DependencySyncError(NO_WORKSPACES)
    const { packages = [], configDependencies } = workspace
    if (!verificationOnly && !(Array.isArray(packages) && !packages.length))
      throw new DependencySyncError(NO_WORKSPACES)
    if (!verificationOnly && Object.keys(recordOf(configDependencies)).some((name) => PNPM_PLUGIN.test(name))) {
      throw new DependencySyncError('项目 pnpm 配置依赖包含安装插件，请按原项目方式手动安装，再校验依赖。')
    }
    inspectInstallConfig(workspaceConfigEntries(workspace), { file: 'pnpm-workspace.yaml', manager, verificationOnly })
  }

  const scripts = recordOf(manifest.scripts)
  const hooks = await Promise.all(PNPM_HOOK_FILES.map((name) => readInput(root, name)))
  if (!verificationOnly && (hooks.some(Boolean) || INSTALL_HOOKS.some((name) => scripts[name]))) {
    throw new DependencySyncError('项目包含自定义安装脚本或钩子，请先在项目目录按原锁文件手动安装，再明确校验依赖。')
  }
  const entries = installConfigEntries((await readText(root, '.npmrc')) ?? '')
  inspectInstallConfig(entries, { file: '.npmrc', manager, verificationOnly })
}

interface Configuration {
  root: string
  manifest: Record<string, unknown>
  manager: SitePackageManagerKind
  verificationOnly: boolean
}

const NO_WORKSPACES = '暂不支持多包 workspace 自动同步，请在所属 workspace 中按原方式安装依赖。'
const PNPM_PLUGIN = /^(?:(?:@[^/]+\/)?pnpm-plugin-|@pnpm\/plugin-)/
export const NOT_REGISTRY = /^(?:file:|link:|workspace:|portal:|git|https?:|[./])/
const MANAGERS: Record<string, SitePackageManagerKind> = {
  'package-lock.json': 'npm',
  'npm-shrinkwrap.json': 'npm',
  'pnpm-lock.yaml': 'pnpm',
}

export function isLocalOrGit({ link, resolved, resolution }: Record<string, unknown>): boolean {
  const { directory, type, tarball } = recordOf(resolution)
  const isLocal = (address: unknown) => typeof address === 'string' && /^(?:file:|link:|workspace:|git)/.test(address)
  return !!link || !!directory || type === 'directory' || type === 'git' || isLocal(resolved) || isLocal(tarball)
}
