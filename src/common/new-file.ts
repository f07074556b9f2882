import { open, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { syncFolder } from 'durable-files'

/** Writes a file that must not be there yet. Once this settles it is on the disk for good, or there is none of it. */
export async function createFile(file: string, content: string | Uint8Array): Promise<void> {
  try {
    await writeFile(file, content, { flag: 'wx', flush: true })
    await syncFolder(path.dirname(file))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') await rm(file, { force: true })
    throw error
  }
}

/** What another program has written outlasts a loss of power once this settles. */
export async function syncFile(file: string): Promise<void> {
  // Only Windows asks for the right to write.
  const handle = await open(file, process.platform === 'win32' ? 'r+' : 'r')
  await handle.sync().finally(() => handle.close())
}
