import { closeSync, fsyncSync, openSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { mkdir, open } from 'node:fs/promises'
import path from 'node:path'

/** Makes a folder with its missing parents, all of which outlast a loss of power. */
export async function makeFolder(folder: string, mode?: number): Promise<void> {
  const first = await mkdir(path.resolve(folder), { recursive: true, mode })
  if (first === undefined) return
  for (let made = path.resolve(folder); made.length >= first.length; made = path.dirname(made)) {
    await syncFolder(path.dirname(made))
  }
}

/** What came into the folder and what left it is on the disk when this settles. */
export async function syncFolder(folder: string): Promise<void> {
  // Windows writes its folders at once, and opens none of them as files.
  if (process.platform === 'win32') return
  let handle: FileHandle | undefined
  try {
    handle = await open(folder, 'r')
    await handle.sync()
  } catch (error) {
    if (!isHarmless(error)) throw error
  } finally {
    await handle?.close()
  }
}

/** The same for callers that can't wait for anything else. */
export function syncFolderSync(folder: string): void {
  if (process.platform === 'win32') return
  let descriptor: number | undefined
  try {
    descriptor = openSync(folder, 'r')
    fsyncSync(descriptor)
  } catch (error) {
    if (!isHarmless(error)) throw error
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
}

/** Some network file systems have no such thing, and some folders may be written but not read. */
function isHarmless(error: unknown): boolean {
  return ['EINVAL', 'ENOTSUP', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
}
