import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { RemoteError, type Sentence } from '@kestrove-ai/kvr-api-remotes'

export interface DirectoryListing {
  path: string
  /** None at the top. */
  parent: string | null
  /** The directories inside, by name; hidden ones are left out. */
  directories: { name: string; path: string }[]
}

/** Without a path: the user's home. */
export async function listDirectory(directory: unknown = homedir()): Promise<DirectoryListing> {
  const absolute = absolutePath(directory)
  const entries = await readdir(absolute, { withFileTypes: true }).catch(unreadable)
  const names = await Promise.all(
    entries.map(async (entry) => {
      if (entry.name.startsWith('.')) return []
      const isDirectory = entry.isSymbolicLink() ? await leadsToDirectory(absolute, entry.name) : entry.isDirectory()
      return isDirectory ? [entry.name] : []
    }),
  )
  const parent = path.dirname(absolute)
  return {
    path: absolute,
    parent: parent === absolute ? null : parent,
    directories: names
      .flat()
      .sort(new Intl.Collator(undefined, { numeric: true }).compare)
      .map((name) => ({ name, path: path.join(absolute, name) })),
  }
}

/** Answers the path of the new directory. */
export async function createDirectory(parent: unknown, name: unknown): Promise<string> {
  if (typeof name !== 'string' || !name.trim() || name === '.' || name === '..' || /[/\\\0]/.test(name)) {
    throw new RemoteError('directory/invalid-name', 'A folder can’t have this name.')
  }
  const created = path.join(absolutePath(parent), name)
  await mkdir(created).catch(unreadable)
  return created
}

function absolutePath(value: unknown): string {
  if (typeof value === 'string' && path.isAbsolute(value) && !value.includes('\0')) return path.normalize(value)
  throw new RemoteError('directory/invalid-path', 'Enter the whole path of a folder.')
}

async function leadsToDirectory(directory: string, name: string): Promise<boolean> {
  return stat(path.join(directory, name)).then(
    (found) => found.isDirectory(),
    () => false,
  )
}

function unreadable(error: NodeJS.ErrnoException): never {
  throw new RemoteError(`directory/${error.code}`, error.message as Sentence)
}
