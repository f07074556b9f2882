import type { Stats } from 'node:fs'
import { lstat, readFile } from 'node:fs/promises'
import { isMissing } from '../../common/regular-file.ts'

const MAX_PROJECT_FILE_BYTES = 16 * 1024 * 1024

/**
 * A manifest, lock file or configuration of a project; nothing where there is none. `refuse` makes the error for a link,
 * a folder and whatever else is no regular file or too large.
 */
export async function readProjectFile(file: string, refuse: () => Error): Promise<Buffer | undefined> {
  const found = await entryAt(file)
  if (!found) return undefined
  if (!found.isFile() || found.size > MAX_PROJECT_FILE_BYTES) throw refuse()
  return await readFile(file)
}

/** What is there itself, not what a link leads to; nothing where nothing is. */
export async function entryAt(file: string): Promise<Stats | undefined> {
  return await lstat(file).catch((error: unknown) => {
    if (isMissing(error)) return undefined
    throw error
  })
}
