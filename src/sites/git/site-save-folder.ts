import { type FileHandle, link, lstat, mkdir, mkdtemp, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { takeLock } from '@kestrove-ai/kvr-atomic-write'
import { isAbsent } from './site-git-operation.ts'

const PREFIX = 'vlq-save-'
/** Locked by the system for as long as the application lives, or until the save is over. */
const OWNER = 'owner'
const INDEX_LOCK = 'index.lock'

/** A folder in the repository that belongs to one save. */
export interface SiteSaveFolder {
  path: string
  /** Empty, so that Git finds no hooks there. */
  hooks: string
  /** From then on anybody may clear the folder away. */
  release: () => void
}

export async function makeSaveFolder(gitDir: string): Promise<SiteSaveFolder> {
  const folder = await mkdtemp(path.join(gitDir, PREFIX))
  const hooks = path.join(folder, 'hooks')
  await mkdir(hooks)
  return { path: folder, hooks, release: lockOwner(folder) ?? (() => undefined) }
}

/** Takes Git's own lock of the index. Its second name in the save's folder tells later whose it was. */
export async function lockIndex(lockPath: string, folder: string): Promise<FileHandle> {
  const secondName = path.join(folder, INDEX_LOCK)
  const lock = await open(secondName, 'wx')
  try {
    await link(secondName, lockPath)
    return lock
  } catch (error) {
    await lock.close()
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // Not every file system gives a file two names.
    return await open(lockPath, 'wx')
  }
}

/**
 * Clears away what saves have left that died before they changed anything. Their lock of the index would stop every
 * later save, and Git itself. Only where no journal tells of more.
 */
export async function removeDeadSaves(gitDir: string): Promise<void> {
  for (const name of await readdir(gitDir)) {
    if (!name.startsWith(PREFIX)) continue
    const folder = path.join(gitDir, name)
    const release = (await inodeOf(path.join(folder, OWNER))) && lockOwner(folder)
    if (!release) continue
    const lockPath = path.join(gitDir, INDEX_LOCK)
    const lock = await inodeOf(lockPath)
    if (lock && lock === (await inodeOf(path.join(folder, INDEX_LOCK)))) await rm(lockPath, { force: true })
    release()
    await rm(folder, { recursive: true, force: true })
  }
}

/** Nothing while the save goes on, or where the file system can't tell. */
function lockOwner(folder: string): (() => void) | undefined {
  try {
    return takeLock(path.join(folder, OWNER))
  } catch {
    return undefined
  }
}

async function inodeOf(file: string): Promise<bigint | undefined> {
  const stats = await lstat(file, { bigint: true }).catch((error) => {
    if (!isAbsent(error)) throw error
  })
  return stats?.ino
}
