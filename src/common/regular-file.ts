import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, type Stats } from 'node:fs'
import { readFile } from 'node:fs/promises'

/**
 * The bytes of a file that someone else may have touched: only a regular file, never one behind a
 * link, and never more than `limit` bytes. `what` names the file in the refusals.
 */
export function readRegularFile(
  file: string,
  limit: number,
  what: string,
  notRegular = `${what} must be a regular file`,
): Buffer {
  const check = (stats: Stats) => {
    if (!stats.isFile()) throw new Error(notRegular)
    if (stats.size > limit) throw new Error(`${what} is too large`)
  }
  check(lstatSync(file))
  // The file may be exchanged between the look and the opening, so the open one is checked again.
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    check(fstatSync(descriptor))
    const bytes = readFileSync(descriptor)
    if (bytes.length > limit) throw new Error(`${what} is too large`)
    return bytes
  } finally {
    closeSync(descriptor)
  }
}

/** Nothing when there is no such file, nor perhaps its folder. */
export async function readTextIfPresent(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8')
  } catch (error) {
    if (isAbsent(error)) return undefined
    throw error
  }
}

/** Nothing is there, perhaps since a folder on the way is none. */
export function isAbsent(error: unknown): boolean {
  return isMissing(error) || (error as NodeJS.ErrnoException | undefined)?.code === 'ENOTDIR'
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | undefined)?.code === 'ENOENT'
}
