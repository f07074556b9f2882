import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { moveOver } from 'durable-files'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { userDataOf } from '../../common/user-data.ts'
import { manifestPath } from '../profile-manifest.ts'
import type { DesktopInstallRecoveryTransaction } from './install-record.ts'
import { ensureInstallLogFolder, isOpaqueId, readInstallRecord, writeInstallRecord } from './install-record.ts'
import { adoptImages, knownFiles } from './protected-files.ts'

type InstallRecord = DesktopInstallRecoveryTransaction

/** The one record of an install, as one profile reads and writes it: under the log's lock, and only its own. */
export class InstallLog {
  readonly #file: string
  readonly #profileName: string
  readonly #profileDir: string
  readonly profileIdentity: string

  constructor(file: string, profileName: string, profileDir: string) {
    this.#file = file
    this.#profileName = profileName
    this.#profileDir = profileDir
    this.profileIdentity = identityOf(profileDir)
  }

  /** Takes no lock: who acts on the answer does it through the other operations, which look again. */
  read(): Promise<InstallRecord | undefined> {
    return readInstallRecord(this.#file)
  }

  write(record: InstallRecord): Promise<InstallRecord> {
    return writeInstallRecord(this.#file, record)
  }

  /** Whatever the record says, and whosever it is. */
  lock<T>(work: () => Promise<T>): Promise<T> {
    ensureInstallLogFolder(this.#file)
    return withFileLock(this.#file, work)
  }

  locked<T>(work: (record: InstallRecord | undefined) => Promise<T> | T): Promise<T> {
    return this.lock(async () => {
      const record = await this.read()
      // Left by a process that died while it changed the profile.
      return work(record?.rewriting && this.owns(record) ? await this.#adoptRewritten(record) : record)
    })
  }

  async change<T>(transactionId: string, work: (record: InstallRecord) => Promise<T>): Promise<T> {
    assertOpaqueId(transactionId, 'transaction id')
    return this.locked((record) => {
      if (record?.transactionId !== transactionId) {
        throw new Error('kvr-plugin-desktop: plugin install recovery transaction is unavailable')
      }
      if (!this.owns(record)) {
        throw new Error('kvr-plugin-desktop: plugin install recovery transaction belongs to another profile')
      }
      return work(record)
    })
  }

  /** For work that changes the profile's files, too. */
  changeProfile<T>(transactionId: string, work: (record: InstallRecord) => Promise<T>): Promise<T> {
    return withFileLock(manifestPath(this.#profileDir), () => this.change(transactionId, work))
  }

  /**
   * Runs a change that the application itself makes to the profile. Files that the log knew before
   * stay known, so that they can still be rolled back; what others changed stays theirs. The log is
   * free meanwhile, as `work` may be a long run of the package manager. A log that can't be read keeps
   * nobody from a change: what it doesn't know of would be set aside.
   */
  async rewriteProfile<T>(work: () => T | Promise<T>): Promise<T> {
    const begun = await this.locked(async (record) => {
      if (!record || !this.owns(record) || isTerminal(record)) return undefined
      return this.write({ ...record, rewriting: knownFiles(this.#profileDir, record.files) })
    }).catch(() => undefined)
    if (!begun) return work()
    try {
      return await work()
    } finally {
      await this.locked(async (record) => {
        if (record?.transactionId !== begun.transactionId || isTerminal(record)) return
        // A start that used the log meanwhile has settled for half of the change.
        await this.#adoptRewritten({ ...record, rewriting: begun.rewriting })
      }).catch(() => undefined)
    }
  }

  owns(record: InstallRecord): boolean {
    return record.profileName === this.#profileName && record.profileIdentity === this.profileIdentity
  }

  /** Whether the profile of a record was deleted. All profiles lie side by side. */
  isGone({ profileName, profileIdentity }: InstallRecord): boolean {
    const profileDir = path.join(path.dirname(this.#profileDir), profileName)
    return identityOf(profileDir) === profileIdentity && !existsSync(manifestPath(profileDir))
  }

  /** Puts a record that can't be read out of the way of starts and installs; answers its new place. */
  async setAside(): Promise<string> {
    const place = `${this.#file}.unreadable`
    await withFileLock(this.#file, () => moveOver(this.#file, place))
    return place
  }

  async #adoptRewritten(record: InstallRecord): Promise<InstallRecord> {
    const files = adoptImages(this.#profileDir, record.files, record.rewriting ?? [])
    return this.write({ ...record, files, rewriting: undefined })
  }
}

export function identityOf(profileDir: string): string {
  return hash('sha256', path.resolve(profileDir))
}

export function isTerminal({ phase }: InstallRecord): boolean {
  return phase === 'verified' || phase === 'rolled-back'
}

export function assertOpaqueId(value: unknown, what: string): void {
  if (!isOpaqueId(value)) throw new Error(`kvr-plugin-desktop: invalid plugin install recovery ${what}`)
}

/** Tells a command line where the install log is, and with it whose user data it belongs to. */
export const DESKTOP_INSTALL_RECOVERY_STATE_ENV = 'KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH'

/** Refuses every path that is not an install log's, so that nothing else is ever overwritten. */
export function userDataOfInstallLog(statePath: string): string {
  const what = 'plugin install recovery environment state path'
  const userData = userDataOf(resolveAbsolute(statePath, what), 'installRecovery')
  if (userData !== undefined) return userData
  throw new Error(`kvr-plugin-desktop: ${what} must use the fixed private directory`)
}

export function resolveAbsolute(value: string, what: string): string {
  if (!isAbsolutePath(value)) throw new Error(`kvr-plugin-desktop: ${what} must be an absolute path without NUL`)
  return path.resolve(value)
}
