import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { inspect, isDeepStrictEqual } from 'node:util'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { moveOver } from 'durable-files'
import { valid } from 'semver'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { isRecord } from '../../common/records.ts'
import { EditorUpdateError, EditorUpdateProcessAliveError } from '../errors.ts'
import { EDITOR_UPDATE_MARKER } from '../package-markers.ts'
import { settlePackages } from '../runtime/half-install.ts'
import { createMarker, removeMarker } from '../runtime/markers.ts'
import { makePackageBackup } from '../runtime/package-backups.ts'
import { dependencyFingerprint, PNPM_HOOK_FILES, recordOf } from '../runtime/package-inputs.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import { entryAt } from '../runtime/project-file.ts'
import { isOwnPath } from '../runtime/sync-admission.ts'
import { type EditorUpdateSnapshot, readInstalledEditor } from './admission.ts'
import { installArguments, planArguments } from './commands.ts'
import { parseJsonRecord, readUpdateFile } from './files.ts'
import { checkedEditorLock } from './lock-plan.ts'
import { copyModules, rejectNewBuildHooks } from './modules.ts'
import type { SiteEditorUpdateInfo } from './newer-version.ts'
import { EDITOR_PACKAGE } from './version.ts'

export type EditorUpdateStage = 'planning' | 'installing' | 'verifying' | 'restoring'

/** What the caller of an update owns. */
export interface EditorUpdateOperation {
  signal: AbortSignal
  run(manager: SitePackageManagerKind, cwd: string, args: readonly string[], signal: AbortSignal): Promise<void>
  progress(stage: EditorUpdateStage, message: string): void
  /** Throws when the update no longer belongs to whoever is signed in. */
  assertCurrent?(): void
  /** What the user has agreed to write into the manifest. */
  confirmedDeclaration?: string
}

export interface EditorUpdateOutcome {
  ok: boolean
  /** For the user. */
  message: string
  /** The project is not as it was, and stays closed until somebody has looked at it. */
  recoveryRequired: boolean
  backupDirectory: string
  /** Of the updated project. */
  dependencyFingerprint?: string
}

/** Stands in the place of an update where an earlier one was interrupted. */
export interface EditorUpdateRecovery extends SiteEditorUpdateInfo {
  recoveryRequired: true
  backupDirectory?: string
  blockedReason: string
}

/** Nothing where no update was interrupted. */
export async function readEditorUpdateRecovery(root: string): Promise<EditorUpdateRecovery | undefined> {
  let marker: Record<string, unknown> = {}
  try {
    const text = await readUpdateFile(root, EDITOR_UPDATE_MARKER)
    if (text === undefined) return undefined
    marker = parseJsonRecord(text)
  } catch {
    // Whatever it is, it is there.
  }
  const { from, to, backupDirectory } = marker
  const version = (value: unknown) => (typeof value === 'string' && valid(value) ? value : '待核对')
  const isBackup = typeof backupDirectory === 'string' && BACKUP_NAME.test(path.relative(root, backupDirectory))
  return {
    installedVersion: version(from),
    latestVersion: version(to),
    declaredSpec: '待核对',
    installedMatchesDeclaration: false,
    latestMatchesDeclaration: false,
    recoveryRequired: true,
    ...(isBackup && { backupDirectory }),
    blockedReason: `上次编辑器更新未完成，站点暂不能启动。请保留当前文件，按备份目录中的 RECOVERY.txt 核对并恢复依赖与锁文件后，再移除 ${EDITOR_UPDATE_MARKER}。`,
  }
}

const BACKUP_PREFIX = '.vlq-editor-update-'
const BACKUP_NAME = /^\.vlq-editor-update-[A-Za-z0-9]+$/

/**
 * Brings an admitted project to the `target` version of its editor, or leaves it as it was. Where neither can be said for
 * certain, a marker in the project stays and keeps it closed.
 */
export async function installEditorUpdate(
  snapshot: EditorUpdateSnapshot,
  target: string,
  operation: EditorUpdateOperation,
): Promise<EditorUpdateOutcome> {
  const { root, declaredSpec, nextDeclaredSpec } = snapshot
  const isConfirmed = [operation.confirmedDeclaration, target].every((version) => version === nextDeclaredSpec)
  if (nextDeclaredSpec !== declaredSpec && !isConfirmed) {
    throw new EditorUpdateError('请先明确确认 package.json 的新版本声明，再执行更新。')
  }
  const backupDirectory = await makePackageBackup(root, BACKUP_PREFIX)
  const transaction = new EditorUpdateTransaction({ snapshot, target, operation, backup: backupDirectory })
  try {
    const dependencyFingerprint = await transaction.run()
    const message = `已更新到 ${target}。`
    return { ok: true, message, recoveryRequired: false, backupDirectory, dependencyFingerprint }
  } catch (error) {
    // For whoever helps: the user is told less.
    const details = maskSecrets(inspect(error))
    await writeFile(path.join(backupDirectory, 'failure.txt'), details).catch(() => undefined)
    // With a package manager still at work, nothing may be moved.
    const isAlive = error instanceof EditorUpdateProcessAliveError
    const isIntact = !isAlive && (await transaction.takeBack().then(...TRUE_OR_FALSE))
    const reason =
      error instanceof EditorUpdateError
        ? error.message
        : operation.signal.aborted
          ? '更新已取消。'
          : '更新失败，请检查网络、兼容性、磁盘空间和文件占用后重试。'
    const state = isIntact
      ? '原依赖和项目文件已保留。'
      : '无法确认恢复完成，站点保持停止；请按备份目录中的 RECOVERY.txt 处理。'
    return { ok: false, message: `${reason} ${state}`, recoveryRequired: !isIntact, backupDirectory }
  }
}

const TRUE_OR_FALSE = [() => true, () => false] as const

interface EditorUpdateParts {
  snapshot: EditorUpdateSnapshot
  target: string
  operation: EditorUpdateOperation
  /** The folder that is made for this update. */
  backup: string
}

class EditorUpdateTransaction {
  readonly #snapshot: EditorUpdateSnapshot
  readonly #target: string
  readonly #operation: EditorUpdateOperation
  readonly #backup: string
  readonly #modules: string
  readonly #original: string
  #ownsMarker = false
  #isMoved = false
  /** What the project's manifest and lock file hold by now. */
  #manifest: string
  #lock: string

  constructor({ snapshot, target, operation, backup }: EditorUpdateParts) {
    this.#snapshot = snapshot
    this.#target = target
    this.#operation = operation
    this.#backup = backup
    this.#modules = path.join(snapshot.root, 'node_modules')
    this.#original = path.join(backup, 'original-node_modules')
    this.#manifest = snapshot.manifest
    this.#lock = snapshot.lock
  }

  /** Answers the fingerprint of the updated project. */
  async run(): Promise<string> {
    const snapshot = this.#snapshot
    const target = this.#target
    const operation = this.#operation
    const { root, lockName, nextManifest } = snapshot
    // Whoever finds the marker finds the notes, too.
    await this.#writeBackup()
    const marker = { version: 1, backupDirectory: this.#backup, from: snapshot.installedVersion, to: target }
    await createMarker(root, EDITOR_UPDATE_MARKER, marker)
    this.#ownsMarker = true
    await this.#check('项目文件已变化，更新已停止；请重新检查。')

    operation.progress('planning', '正在验证精确版本、兼容性及依赖变更范围…')
    const lock = checkedEditorLock(snapshot, await this.#plan(), target)
    await writeFile(path.join(this.#backup, `planned-${lockName}`), lock)
    await this.#check('项目文件在检查期间发生变化，未替换依赖；请重新检查。')

    this.#isMoved = true
    await moveOver(this.#modules, this.#original)
    await this.#check('项目文件在停服期间发生变化，正在恢复原依赖。')
    await copyModules(this.#original, this.#modules, operation.signal)
    await this.#check('项目文件在备份期间发生变化，保留当前文件和备份，请人工核对。')
    this.#manifest = nextManifest
    this.#lock = lock
    if (nextManifest !== snapshot.manifest) await this.#replace('package.json', nextManifest)
    await this.#replace(lockName, lock)

    operation.progress('installing', '正在按已验证的锁文件安装依赖，原依赖已保留备份…')
    await this.#install()
    operation.progress('verifying', '正在验证安装版本及项目文件…')
    await this.#check('安装期间项目清单、锁文件或配置发生变化，需要人工核对。')
    const { name, version } = await readInstalledEditor(root)
    if (name !== EDITOR_PACKAGE || version !== target) {
      throw new EditorUpdateError('安装后的编辑器版本与确认版本不一致。')
    }
    await rejectNewBuildHooks(snapshot, this.#lock)
    const fingerprint = await dependencyFingerprint(root)
    await this.#check('项目文件在校验期间发生变化，请重新检查。')
    await settlePackages(root)
    await removeMarker(root, EDITOR_UPDATE_MARKER)
    return fingerprint
  }

  /** Fails unless the project is then as it was before. */
  async takeBack(): Promise<void> {
    const snapshot = this.#snapshot
    const modules = this.#modules
    const original = this.#original
    if (this.#isMoved) {
      this.#operation.progress('restoring', '更新未完成，正在核对并恢复原依赖和锁文件…')
      // A write that failed may still have been done.
      if (!(await this.#holds([snapshot.manifest, this.#manifest], [snapshot.lock, this.#lock]))) {
        throw new EditorUpdateError('项目文件已被修改，保留当前文件和备份，禁止自动覆盖。')
      }
      if (await entryAt(original)) {
        if (await entryAt(modules)) await moveOver(modules, path.join(this.#backup, 'incomplete-node_modules'))
        await moveOver(original, modules)
      }
      if (this.#lock !== snapshot.lock) await this.#replace(snapshot.lockName, snapshot.lock)
      if (this.#manifest !== snapshot.manifest) await this.#replace('package.json', snapshot.manifest)
      if (!(await this.#holds([snapshot.manifest], [snapshot.lock]))) throw new Error('the project has changed')
    }
    if (this.#ownsMarker) await removeMarker(snapshot.root, EDITOR_UPDATE_MARKER)
  }

  async #writeBackup(): Promise<void> {
    const { root, lockName, manifest, lock, installedVersion } = this.#snapshot
    const notes = [
      `编辑器更新 ${installedVersion} -> ${this.#target}`,
      `项目：${root}`,
      `恢复前请先停止站点和所有包管理器进程。original-node_modules 是更新前的依赖，original-${lockName} 是更新前的锁文件。`,
      `项目根目录中的 ${EDITOR_UPDATE_MARKER} 表示更新未完成，请勿直接启动站点。`,
      '请保留当前文件，并将 package.json 和锁文件与备份逐一比较，避免覆盖更新期间的修改。',
      '恢复原依赖和锁文件，或按选定的锁文件重新安装成功后，才能移除该标记并启动站点。更新不会改写项目源文件，无需恢复。',
    ]
    const files = {
      '.gitignore': '*\n',
      'original-package.json': manifest,
      [`original-${lockName}`]: lock,
      'RECOVERY.txt': notes.map((line) => `${line}\n`).join(''),
    }
    for (const [name, text] of Object.entries(files)) {
      await writeFileAtomic(path.join(this.#backup, name), text, { mode: 0o644 })
    }
  }

  /** The lock file that the package manager would make, planned apart from the project. */
  async #plan(): Promise<string> {
    const { manifest, lock, lockName, config, workspaceConfig, patches } = this.#snapshot
    const folder = path.join(this.#backup, 'plan')
    const files = { ...patches, 'package.json': manifest, [lockName]: lock, 'pnpm-workspace.yaml': workspaceConfig }
    for (const [name, text] of Object.entries(files)) {
      if (text === undefined) continue
      const file = path.join(folder, name)
      await mkdir(path.dirname(file), { recursive: true })
      await writeFile(file, text)
    }
    // There may be credentials in it.
    const npmrc = path.join(folder, '.npmrc')
    try {
      if (config !== undefined) await writeFile(npmrc, config, { mode: 0o600 })
      await this.#runManager(folder, planArguments(this.#snapshot, this.#target, folder))
    } catch (error) {
      await rm(npmrc, { force: true }).catch(() => undefined)
      throw error
    }
    await rm(npmrc, { force: true })
    return (await readUpdateFile(folder, lockName)) ?? ''
  }

  async #install(): Promise<void> {
    const { manager, root } = this.#snapshot
    const [installed] = await Promise.allSettled([this.#runManager(root, installArguments(this.#snapshot))])
    const failure = installed.status === 'rejected' ? installed.reason : undefined
    if (failure instanceof EditorUpdateProcessAliveError) throw failure
    // After a failed install, too: only then is it known whether the lock file is still ours.
    const [accepted] = await Promise.allSettled([manager === 'npm' && this.#acceptNpmLock()])
    for (const result of [installed, accepted]) if (result.status === 'rejected') throw result.reason
  }

  /** npm writes the lock file in its own way, and notes which of the new packages have scripts. */
  async #acceptNpmLock(): Promise<void> {
    const { root, lockName, lock } = this.#snapshot
    const text = await readUpdateFile(root, lockName)
    const left = parseJsonRecord(text)
    const planned = parseJsonRecord(this.#lock)
    const former = parseJsonRecord(lock)
    const packages = (content: Record<string, unknown> | undefined) => recordOf(content?.packages)
    for (const [key, entry] of Object.entries(packages(left))) {
      const wanted = packages(planned)[key]
      const isNew = isRecord(wanted) && !isDeepStrictEqual(wanted, packages(former)[key])
      if (isNew && !wanted.hasInstallScript) delete recordOf(entry).hasInstallScript
    }
    if (text !== undefined && isDeepStrictEqual(left, planned)) this.#lock = text
  }

  async #runManager(folder: string, args: string[]): Promise<void> {
    const { run, signal } = this.#operation
    await run(this.#snapshot.manager, folder, args, signal)
  }

  /** Before each step that can't be undone. Nobody else may have changed what the update relies on. */
  async #check(message: string): Promise<void> {
    this.#operation.assertCurrent?.()
    this.#operation.signal.throwIfAborted()
    if (!(await this.#holds([this.#manifest], [this.#lock]))) throw new EditorUpdateError(message)
  }

  /** Whether the project has one of these manifests, one of these lock files, and is else as it was admitted. */
  async #holds(manifests: string[], locks: string[]): Promise<boolean> {
    const { root, lockName, config, workspaceConfig, yarnConfig, patches } = this.#snapshot
    const expected: [name: string, texts: (string | undefined)[]][] = [
      ['package.json', manifests],
      [lockName, locks],
      ['.npmrc', [config]],
      ['pnpm-workspace.yaml', [workspaceConfig]],
      ['.yarnrc.yml', [yarnConfig]],
      ...PNPM_HOOK_FILES.map((name): [string, undefined[]] => [name, [undefined]]),
      ...Object.entries(patches).map(([name, text]): [string, string[]] => [name, [text]]),
    ]
    if (!(await isOwnPath(root))) return false
    for (const [name, texts] of expected) if (!texts.includes(await readUpdateFile(root, name))) return false
    return true
  }

  async #replace(name: string, text: string): Promise<void> {
    const file = path.join(this.#snapshot.root, name)
    await writeFileAtomic(file, text, { mode: (await stat(file)).mode & 0o777 })
  }
}
