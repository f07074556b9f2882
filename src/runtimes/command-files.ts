import { lstatSync, readdirSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { leftoversOf, makePrivateFolder, replacePrivateFileSync } from '../common/private-file.ts'

/** Creates a directory that only its owner can enter, or narrows an existing one. */
export function preparePrivateDirectory(directory: string, purpose = 'command runtime'): void {
  makePrivateFolder(directory, `kvr-plugin-desktop: ${purpose} path is not a private directory: ${directory}`)
}

/** Writes a command anew. Something else in its place is an error, and stays. */
export function replaceCommandFile(filename: string, contents: string, mode: number): void {
  const existing = lstatSync(filename, { throwIfNoEntry: false })
  if (existing && !existing.isFile()) {
    throw new Error(`kvr-plugin-desktop: command runtime file is not a regular file: ${filename}`)
  }
  replacePrivateFileSync(filename, contents, mode)
}

/** Removes what an interrupted replacement of this target left behind. */
export function removeStaleTemporaryFiles(directory: string, targetName: string): void {
  for (const file of leftoversOf(path.join(directory, targetName))) {
    const stats = lstatSync(file)
    if (!stats.isFile() && !stats.isSymbolicLink()) {
      throw new Error(`kvr-plugin-desktop: command runtime stale temporary path is not a file: ${file}`)
    }
    unlinkSync(file)
  }
}

/** Removes every file but the allowed ones: each of them would be a command on the search path. */
export function reconcileOwnedDirectoryEntries(directory: string, allowed: readonly string[]): void {
  for (const entry of unexpectedEntries(directory, allowed)) removeUnexpectedEntry(directory, entry)
}

/** The same rule for a directory in which nothing may be removed. */
export function assertOwnedDirectoryEntries(directory: string, allowed: readonly string[]): void {
  const unexpected = unexpectedEntries(directory, allowed)
  if (unexpected.length) {
    throw new Error(
      `kvr-plugin-desktop: command runtime directory contains unexpected entries: ${unexpected.join(', ')}`,
    )
  }
}

function unexpectedEntries(directory: string, allowed: readonly string[]): string[] {
  return readdirSync(directory).filter((entry) => !allowed.includes(entry))
}

function removeUnexpectedEntry(directory: string, entry: string): void {
  const file = path.join(directory, entry)
  if (lstatSync(file).isDirectory()) {
    throw new Error(`kvr-plugin-desktop: command runtime contains an unexpected directory: ${entry}`)
  }
  process.stderr.write(`kvr-plugin-desktop: removing unexpected command runtime entry ${JSON.stringify(entry)}\n`)
  unlinkSync(file)
}
