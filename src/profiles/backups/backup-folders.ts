import { existsSync, readdirSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { uptime } from 'node:os'
import path from 'node:path'
import { makePrivateFolder, replacePrivateFile } from '../../common/private-file.ts'

/** The folders beside an install log: for each install its files from before, and what a rollback has set aside. */
export class BackupFolders {
  readonly #root: string

  constructor(statePath: string) {
    this.#root = path.join(path.dirname(statePath), 'backups')
  }

  before(transactionId: string): string {
    return path.join(this.#root, transactionId)
  }

  /** Outlasts the install and its record: it is for the user. */
  setAside(transactionId: string): string {
    return path.join(this.#root, `changed-${transactionId}`)
  }

  make(folder: string): string {
    const refusal = 'kvr-plugin-desktop: plugin install recovery backup directory must be a real directory'
    for (const each of [this.#root, folder]) makePrivateFolder(each, refusal)
    return folder
  }

  /** Removes what processes that died before their record was written, or after it was gone, have left. */
  async removeAbandoned(kept: readonly (string | undefined)[]): Promise<void> {
    for (const name of namesIn(this.#root)) {
      if (/^[0-9a-f]{8}-/.test(name) && !kept.includes(name))
        await rm(path.join(this.#root, name), { recursive: true, force: true })
    }
  }

  filesSetAside(transactionId: string): string[] {
    const folder = this.setAside(transactionId)
    return namesIn(folder).map((name) => path.join(folder, name))
  }
}

function namesIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder) : []
}

const FILE_NAME = 'installer.pid'

/** Notes beside the backups that this process runs the install. */
export async function noteInstaller(backupDir: string): Promise<void> {
  await replacePrivateFile(path.join(backupDir, FILE_NAME), `${process.pid}\n`)
}

/** Whether another process still runs the install that was begun `ageMs` ago. */
export async function isInstallerRunning(backupDir: string, ageMs: number): Promise<boolean> {
  const pid = Number(await readFile(path.join(backupDir, FILE_NAME), 'utf8').catch(() => ''))
  // Ids are given out again: this process's own means that the installer is gone, and so does a restart of the machine.
  if (!(pid > 0) || pid === process.pid || ageMs > uptime() * 1000) return false
  try {
    // Refused for a process of another user, which is not the installer either.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
