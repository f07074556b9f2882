import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { moveOver, syncFolder } from 'durable-files'
import { DependencySyncError, EditorUpdateProcessAliveError } from '../errors.ts'
import { DEPENDENCY_SYNC_MARKER } from '../package-markers.ts'
import { discardHalfInstall, settlePackages } from './half-install.ts'
import { DependencyLock } from './lock-file.ts'
import { assertPackageName } from './manual-install.ts'
import { createMarker, removeMarker } from './markers.ts'
import { makePackageBackup } from './package-backups.ts'
import { dependencyFingerprint, recordOf } from './package-inputs.ts'
import type { SitePackageManagerKind } from './package-manager.ts'
import { withoutQuestions } from './pnpm-questions.ts'
import { entryAt } from './project-file.ts'
import { type DependencySnapshot, inspectDependencySync, isOwnPath } from './sync-admission.ts'

/** What the caller of a sync owns. */
export interface DependencySyncOperation {
  signal: AbortSignal
  /** Throws when the sync no longer belongs to whoever is signed in. */
  assertCurrent(): void
  run(manager: SitePackageManagerKind, cwd: string, args: readonly string[], signal: AbortSignal): Promise<void>
  /** Throws when the site can't be used with its new packages. */
  validate(): Promise<void>
}

/**
 * Installs exactly what is locked, in place of the packages that are there. Those are set aside and come back when it
 * fails. The `expected` snapshot is the one that the user has agreed to.
 */
export async function syncSiteDependencies(
  root: string,
  expected: DependencySnapshot,
  operation: DependencySyncOperation,
): Promise<void> {
  const check = async () => {
    operation.signal.throwIfAborted()
    operation.assertCurrent()
    if (!(await isOwnPath(root))) {
      throw new DependencySyncError('站点路径已变化，已停止同步，请保留备份并手动核对。')
    }
    if ((await dependencyFingerprint(root)) !== expected.fingerprint) {
      throw new DependencySyncError('项目清单或锁文件已变化，已保留修改，请重新同步。')
    }
  }
  await check()
  await inspectDependencySync(root)
  await discardHalfInstall(root)
  const modules = path.join(root, 'node_modules')
  const former = await entryAt(modules)
  if (former && !former.isDirectory()) {
    throw new DependencySyncError('node_modules 不是项目自身的依赖目录，请手动同步。')
  }
  const backup = await createBackup(root)
  await createMarker(root, DEPENDENCY_SYNC_MARKER, { backupDirectory: backup })

  const original = path.join(backup, 'original-node_modules')
  let isMoved = false
  let isInstalling = false
  try {
    await check()
    if (former) {
      await moveOver(modules, original)
      isMoved = true
    }
    await check()
    isInstalling = true
    const { manager } = expected
    await withoutQuestions(root, () => operation.run(manager, root, installArguments(manager, root), operation.signal))
    await check()
    await verifyInstalled(root, expected)
    await operation.validate()
    await check()
    await settlePackages(root)
    await removeMarker(root, DEPENDENCY_SYNC_MARKER)
  } catch (error) {
    // Something may still be writing, so nothing may be moved.
    if (error instanceof EditorUpdateProcessAliveError) throw error
    try {
      if (!(await isOwnPath(root)) || !(await isOwnPath(backup))) throw new Error('the project has been moved')
      if (isInstalling && (await entryAt(modules)))
        await moveOver(modules, path.join(backup, 'incomplete-node_modules'))
      if (isMoved) await moveOver(original, modules)
      await removeMarker(root, DEPENDENCY_SYNC_MARKER)
    } catch (cause) {
      const notes = path.join(path.relative(root, backup), 'RECOVERY.txt')
      throw new DependencySyncError(`依赖恢复未完成，请保留文件并按 ${notes} 处理。站点未重新启动。`, { cause })
    }
    if (error instanceof DependencySyncError) throw error
    throw new DependencySyncError('依赖同步失败或已取消，站点未重新启动。请检查网络、锁文件和安装配置，再重试。', {
      cause: error,
    })
  }
}

async function createBackup(root: string): Promise<string> {
  const backup = await makePackageBackup(root, '.vlq-dependency-sync-')
  const notes = [
    `This folder is a backup of the packages of the project ${root}`,
    'Before you recover anything, stop every package manager and every process of the site.',
    'Keep package.json and the lock files: the synchronisation never restores or overwrites them.',
    `If there is a folder "original-node_modules" here, move ${path.join(root, 'node_modules')} aside and move "original-node_modules" to its place.`,
    `Check the files, remove ${path.join(root, DEPENDENCY_SYNC_MARKER)} and confirm the synchronisation in the desktop application again.`,
  ]
  await writeFile(path.join(backup, '.gitignore'), '*\n', { flush: true })
  await writeFile(path.join(backup, 'RECOVERY.txt'), notes.map((line) => `${line}\n`).join(''), { flush: true })
  await syncFolder(backup)
  return backup
}

function installArguments(manager: SitePackageManagerKind, root: string): string[] {
  if (manager === 'npm') {
    const whole = ['--include=dev', '--include=optional', '--no-audit', '--no-fund']
    return ['ci', ...whole, '--global=false', '--prefix', root, '--package-lock=true']
  }
  return [
    'install',
    '--frozen-lockfile',
    '--prod=false',
    '--config.manage-package-manager-versions=false',
    '--config.git-branch-lockfile=false',
    '--config.merge-git-branch-lockfiles=false',
    '--global=false',
    '--dir',
    root,
    '--lockfile-dir',
    root,
    '--modules-dir=node_modules',
    '--virtual-store-dir=node_modules/.pnpm',
    '--config.node-linker=isolated',
  ]
}

async function verifyInstalled(root: string, { manager, lockName, manifest }: DependencySnapshot): Promise<void> {
  const lock = new DependencyLock(manager, await readFile(path.join(root, lockName), 'utf8'))
  const groups = ['dependencies', 'devDependencies']
  const optional = recordOf(manifest.optionalDependencies)
  for (const name of groups.flatMap((group) => Object.keys(recordOf(manifest[group])))) {
    if (Object.hasOwn(optional, name)) continue
    assertPackageName(name)
    const installed = JSON.parse(await readFile(path.join(root, 'node_modules', name, 'package.json'), 'utf8'))
    const locked = lock.version(name, groups)
    if (typeof locked !== 'string' || recordOf(installed).version !== locked) {
      throw new DependencySyncError('安装结果与项目锁文件不一致，请重新同步依赖。')
    }
  }
}
