import { existsSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { moveOver } from 'durable-files'
import type { BackupFolders } from './backup-folders.ts'
import type { DesktopInstallRecoveryTransaction } from './install-record.ts'
import { readInstallRecord } from './install-record.ts'

/** Begins the names of the records. */
const START = 'waiting-'

/**
 * Installs that wait beside the log for a start of their own profile: the log has room for one. Profiles go by their
 * identity. Callers hold the log's lock.
 */
export class WaitingInstalls {
  readonly #log: string
  readonly #backups: BackupFolders

  constructor(log: string, backups: BackupFolders) {
    this.#log = log
    this.#backups = backups
  }

  has(profile: string): boolean {
    return existsSync(this.#place(profile))
  }

  /** One that can't be read keeps nobody from an install. */
  read(profile: string): Promise<DesktopInstallRecoveryTransaction | undefined> {
    return readInstallRecord(this.#place(profile)).catch(() => undefined)
  }

  /** Their backups are still needed. */
  async transactionIds(): Promise<(string | undefined)[]> {
    const profiles = readdirSync(path.dirname(this.#log))
      .filter((name) => name.startsWith(START))
      .map((name) => path.basename(name, '.json').slice(START.length))
    return Promise.all(profiles.map(async (profile) => (await this.read(profile))?.transactionId))
  }

  /** Makes room in the log. */
  async add({ profileIdentity }: DesktopInstallRecoveryTransaction): Promise<void> {
    await moveOver(this.#log, this.#place(profileIdentity))
  }

  /** Its profile starts. */
  async bringBack(profile: string): Promise<void> {
    if (this.has(profile)) await moveOver(this.#place(profile), this.#log)
  }

  /** Its profile is deleted. */
  async forget(profile: string): Promise<void> {
    const record = await this.read(profile)
    await rm(this.#place(profile), { force: true })
    if (record) await rm(this.#backups.before(record.transactionId), { recursive: true, force: true })
  }

  #place(profile: string): string {
    return path.join(path.dirname(this.#log), `${START}${profile}.json`)
  }
}
