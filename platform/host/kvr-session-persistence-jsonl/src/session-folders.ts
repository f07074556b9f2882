import { hash } from 'node:crypto'
import { access, readdir } from 'node:fs/promises'
import path from 'node:path'

// Each session has a folder of its own: <root>/<working directory>/<session id>.

export const LOG_NAME = 'session.v4.jsonl'
export const FORMER_LOG_NAME = 'session.v2.jsonl'
/** Locked by the host that has the session open. */
export const OWNER_NAME = 'owner.lock'

/** A name that a person recognises, and that no other working directory shares. */
export function folderName(cwd: string | undefined): string {
  if (!cwd) return '_no-cwd'
  const name = path
    .basename(cwd)
    .replace(/[^\w.-]+/g, '-')
    .slice(0, 40)
  return `${name}-${hash('sha256', cwd).slice(0, 12)}`
}

export async function sessionFolders(root: string): Promise<{ folder: string; id: string }[]> {
  const found = (await folders(root)).map(async (folder) => {
    const ids = await readdir(path.join(root, folder))
    return ids.map((id) => ({ folder, id }))
  })
  return (await Promise.all(found)).flat()
}

/** `likely` is where it was last. */
export async function findSession(root: string, id: string, likely: string | undefined): Promise<string | undefined> {
  if (likely !== undefined && (await exists(path.join(root, likely, id)))) return path.join(root, likely, id)
  for (const folder of await folders(root)) {
    const directory = path.join(root, folder, id)
    if (await exists(directory)) return directory
  }
  return undefined
}

/** The session's log, which may be missing. That of the former version counts as long as there is no other. */
export async function logIn(directory: string): Promise<string> {
  const file = path.join(directory, LOG_NAME)
  const former = path.join(directory, FORMER_LOG_NAME)
  return !(await exists(file)) && (await exists(former)) ? former : file
}

export function exists(file: string): Promise<boolean> {
  return access(file).then(
    () => true,
    () => false,
  )
}

async function folders(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch((error) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name)
}
