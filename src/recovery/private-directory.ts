import { chmod, lstat, mkdir } from 'node:fs/promises'
import path from 'node:path'

export const PRIVATE_DIRECTORY_MODE = 0o700

export async function ensurePrivateDirectory(directory: string): Promise<void> {
  await mkdir(directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
  await narrow(directory, 'directory')
}

/** Makes a directory that did not exist, in a private one. */
export async function createPrivateDirectory(directory: string): Promise<void> {
  await ensurePrivateDirectory(path.dirname(directory))
  await mkdir(directory, { mode: PRIVATE_DIRECTORY_MODE })
  await narrow(directory, 'backup directory')
}

async function narrow(directory: string, what: string): Promise<void> {
  if (!(await lstat(directory)).isDirectory()) {
    throw new Error(`kvr-plugin-desktop: plugin install recovery ${what} must be a real directory`)
  }
  await chmod(directory, PRIVATE_DIRECTORY_MODE)
}
