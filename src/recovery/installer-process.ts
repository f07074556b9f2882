import { readFile } from 'node:fs/promises'
import { uptime } from 'node:os'
import path from 'node:path'
import { replacePrivateFile } from '../common/private-file.ts'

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
