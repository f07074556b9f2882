import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, type Stats, unlinkSync } from 'node:fs'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { replaceFileSync, syncFolderSync, writerOf } from 'durable-files'

export const PRIVATE_FILE = 0o600
/** For a file that is run as a command. */
export const PRIVATE_PROGRAM = 0o700
export const PRIVATE_FOLDER = 0o700

/**
 * Makes a folder that only its owner can enter, or narrows the one that is there. `refusal` is thrown
 * for whatever else stands in its place, a link too.
 */
export function makePrivateFolder(folder: string, refusal: string): void {
  const look = () => lstatSync(folder, { throwIfNoEntry: false })
  if (!look()) {
    mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER })
    syncFolderSync(path.dirname(folder))
  }
  const found = look()
  if (!found?.isDirectory()) throw new Error(refusal)
  if (!hasMode(found, PRIVATE_FOLDER)) chmodSync(folder, PRIVATE_FOLDER)
}

/**
 * Puts a file in the place of whatever file or link is there, whole or not at all, and for good: no loss of
 * power takes it back. Callers are alone with the file, by its lock or as the one running application.
 */
export async function replacePrivateFile(file: string, text: string, mode = PRIVATE_FILE): Promise<void> {
  // The host's helper would write through a link.
  if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) unlinkSync(file)
  await writeFileAtomic(file, text, { mode, dirMode: PRIVATE_FOLDER })
}

/** The same for callers that can't wait. A file that is as it should be costs them next to nothing. */
export function replacePrivateFileSync(file: string, content: string | Uint8Array, mode = PRIVATE_FILE): void {
  for (const leftover of leftoversOf(file)) rmSync(leftover, { force: true, maxRetries: 5 })
  const bytes = Buffer.from(content)
  if (isFileWith(file, bytes, mode)) return
  replaceFileSync(file, bytes, mode)
}

/** What interrupted replacements of this file have left beside it. */
export function leftoversOf(file: string): string[] {
  const folder = path.dirname(file)
  return readdirSync(folder)
    .filter((name) => writerOf(name, file))
    .map((name) => path.join(folder, name))
}

function isFileWith(file: string, bytes: Buffer, mode: number): boolean {
  const found = lstatSync(file, { throwIfNoEntry: false })
  if (!found?.isFile() || found.size !== bytes.length || !hasMode(found, mode)) return false
  return readFileSync(file).equals(bytes)
}

/** Windows has no such permissions, and tells others than were set. */
export function hasMode(stats: Stats, mode: number, platform = process.platform): boolean {
  return platform === 'win32' || (stats.mode & 0o777) === mode
}
