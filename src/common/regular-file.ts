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
  return openRegularFile(file, limit, { notRegular, tooLarge: `${what} is too large` }).bytes
}

/** The same, with its permissions, and with errors of the caller's own. */
export function openRegularFile(
  file: string,
  limit: number,
  errors: { notRegular: string; tooLarge: string },
): { bytes: Buffer; mode: number } {
  const check = (stats: Stats) => {
    if (!stats.isFile()) throw new Error(errors.notRegular)
    if (stats.size > limit) throw new Error(errors.tooLarge)
    return stats
  }
  check(lstatSync(file))
  // The file may be exchanged between the look and the opening, so the open one is checked again.
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const { mode } = check(fstatSync(descriptor))
    const bytes = readFileSync(descriptor)
    if (bytes.length > limit) throw new Error(errors.tooLarge)
    return { bytes, mode: mode & 0o777 }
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
