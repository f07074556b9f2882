import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, truncateSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { homedir, userInfo } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as delay } from 'node:timers/promises'
import { behindLinks } from './links.ts'

/** A package manager may hold its manifest for minutes. */
const PATIENCE_MS = 10 * 60_000
const GATE_PATIENCE_MS = 10_000
const SQLITE_BUSY = 5
const SQLITE_NOTADB = 26

/**
 * Runs `work` while no other process, and no other caller in this one, holds the lock of the same
 * path. The file itself need not exist and is never touched. Not for nested use on one path.
 */
export async function withFileLock<T>(
  file: string,
  work: () => Promise<T> | T,
  { patienceMs = PATIENCE_MS }: { patienceMs?: number } = {},
): Promise<T> {
  const folder = lockFolder()
  const name = createHash('sha256').update(await identity(file))
  const lock = path.join(folder, name.digest('hex'))
  const take = () => throughGate(folder, () => takeLock(lock))
  const end = performance.now() + patienceMs
  let release = take()
  while (!release) {
    if (performance.now() > end) throw new Error(`${file} is in use by another process. Please try again later.`)
    await delay(5 + Math.random() * 10)
    release = take()
  }
  try {
    return await work()
  } finally {
    throughGate(folder, () => {
      release()
      try {
        rmSync(lock, { force: true })
      } catch {
        // On Windows somebody may be reading it. The next holder takes the one that is there.
      }
    })
  }
}

/**
 * Holds a lock file, which is made when it is missing, until the answer is called; nothing while somebody
 * else holds it. The lock belongs to the operating system, which frees it when its holder dies.
 */
export function takeLock(file: string, patienceMs = 0): (() => void) | undefined {
  let lock: DatabaseSync | undefined
  try {
    lock = new DatabaseSync(file, { timeout: patienceMs })
    // Without a journal the lock would begin by writing, which a full disk refuses.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return () => lock?.isOpen && lock.close()
  } catch (error) {
    lock?.close()
    const { errcode } = error as { errcode?: number }
    if (errcode === SQLITE_BUSY) return undefined
    if (errcode === SQLITE_NOTADB) {
      // A lock says nothing, so what a damaged disk has put there is worth nothing. Whoever took it meanwhile keeps it.
      truncateSync(file)
      return takeLock(file, patienceMs)
    }
    throw new Error(`${file} could not be locked: ${(error as Error).message}`, { cause: error })
  }
}

/** Lock files come and go one at a time, so that nobody locks one that has just been removed. */
function throughGate<T>(folder: string, work: () => T): T {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const gate = path.join(folder, 'gate')
  const release = takeLock(gate, GATE_PATIENCE_MS)
  if (!release) throw new Error(`${gate} is held by a process that does not go on`)
  try {
    return work()
  } finally {
    release()
  }
}

/** Only this user can reach it, and all of the user's processes agree on it, whatever their environment says. */
function lockFolder(): string {
  let home: string
  try {
    home = userInfo().homedir
  } catch {
    // A container may run as a user that its system does not know.
    home = homedir()
  }
  return path.join(home, '.kvr', 'locks')
}

/** One text for one file, whatever links lead to it, and whether its directory exists yet or not. */
async function identity(file: string): Promise<string> {
  const absolute = path.resolve(await behindLinks(file))
  const directory = path.dirname(absolute)
  if (directory === absolute) return absolute
  return path.join(await realpath(directory).catch(() => identity(directory)), path.basename(absolute))
}
