import { lstat, mkdtemp, readdir, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { takeLock } from 'durable-files'
import { isMissing } from './regular-file.ts'

/** The system frees this file when the application dies, and so makes the folder known as abandoned. */
const OWNER = 'owner'

export interface OwnedFolder {
  path: string
  /** From then on anybody may remove the folder. */
  release: () => void
}

/** Makes a folder for something that is under way. Its path begins with `prefix`. */
export async function makeOwnedFolder(prefix: string): Promise<OwnedFolder> {
  const folder = await mkdtemp(prefix)
  return { path: folder, release: takeOwnership(folder) ?? (() => undefined) }
}

/** Removes those whose owner has died, after `cleanUp` has heard when each was made, in nanoseconds since the epoch. */
export async function removeAbandonedFolders(
  prefix: string,
  cleanUp: (since: bigint) => Promise<void> = async () => undefined,
): Promise<void> {
  const parent = path.dirname(prefix)
  for (const entry of await readdir(parent, { withFileTypes: true })) {
    const { name } = entry
    if (!entry.isDirectory() || !name.startsWith(path.basename(prefix))) continue
    const folder = path.join(parent, name)
    const since = await madeAt(path.join(folder, OWNER))
    // Whoever made it died before it was theirs.
    if (!since) await rmdir(folder).catch(() => undefined)
    const release = since && takeOwnership(folder)
    if (!release) continue
    try {
      await cleanUp(since)
    } finally {
      release()
    }
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** Nothing while somebody else has it, or where the file system can't tell. */
function takeOwnership(folder: string): (() => void) | undefined {
  try {
    return takeLock(path.join(folder, OWNER))
  } catch {
    return undefined
  }
}

async function madeAt(file: string): Promise<bigint | undefined> {
  const stats = await lstat(file, { bigint: true }).catch((error) => {
    if (!isMissing(error)) throw error
  })
  return stats?.ctimeNs
}
