import type { BigIntStats } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { statsOf } from './folder-identity.ts'

/** For longer Git holds a lock only while it has a lot to do. */
const LOCK_MS = 2_000
const PAUSE_MS = 50

/** Of commands that did their work, and could not remove them then. */
const leftLocks = new Set<string>()

/** Notes what Git says of its locks, whatever else came of the command. */
export function noteLeftLocks(stderr: string): void {
  for (const [, lock] of stderr.matchAll(/^warning: unable to unlink '(.+\.lock)'/gm)) {
    leftLocks.add(path.normalize(lock!))
  }
}

/** Those that commands have left there, as they said. */
export function leftLocksIn(gitDir: string): string[] {
  return [...leftLocks].filter((lock) => lock.startsWith(path.normalize(gitDir) + path.sep))
}

/** They are known by name, so nobody has to wait for them. */
export async function removeLeftLocks(gitDir: string): Promise<void> {
  for (const lock of leftLocksIn(gitDir)) {
    await rm(lock, { force: true })
    leftLocks.delete(lock)
  }
}

/** Those that nobody lets go of, and that are no older than that. */
export async function removeDeadLocks(locks: readonly string[], since = 0n): Promise<void> {
  const held = new Map<string, BigIntStats>()
  for (const lock of locks) {
    const stats = await statsOf(lock)
    if (stats && stats.ctimeNs >= since) held.set(lock, stats)
  }
  const waitsFrom = performance.now()
  while (held.size && performance.now() - waitsFrom < LOCK_MS) {
    await delay(PAUSE_MS)
    for (const [lock, { ino, ctimeNs }] of held) {
      const now = await statsOf(lock)
      if (now?.ino !== ino || now.ctimeNs !== ctimeNs) held.delete(lock)
    }
  }
  for (const lock of held.keys()) await rm(lock, { force: true })
}

export async function locksIn(folder: string, { recursive } = { recursive: false }): Promise<string[]> {
  // Without their types, it would go on behind links.
  const entries = await readdir(folder, { recursive, withFileTypes: true }).catch(() => [])
  // A "gc" cleans up in the background, for as long as it takes.
  const locks = entries.filter(({ name }) => name.endsWith('.lock') && !name.startsWith('gc.'))
  return locks.map(({ parentPath, name }) => path.join(parentPath, name))
}
