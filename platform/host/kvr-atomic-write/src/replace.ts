import { randomUUID } from 'node:crypto'
import { mkdir, open, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/**
 * Replaces a file whole: it holds either its former content or exactly `text`, with exactly the
 * permission bits of `mode`. Missing parent directories are made with `dirMode`.
 */
export async function writeFileAtomic(
  file: string,
  text: string,
  { mode, dirMode }: { mode: number; dirMode?: number },
): Promise<void> {
  const directory = path.dirname(file)
  await mkdir(directory, { recursive: true, mode: dirMode })
  const partial = path.join(directory, `.${path.basename(file)}.${randomUUID()}.tmp`)
  try {
    const handle = await open(partial, 'wx', 0o600)
    try {
      await handle.writeFile(text)
      // The mode of `open` passes through the umask; this one does not.
      await handle.chmod(mode)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await replace(partial, file)
  } catch (error) {
    await rm(partial, { force: true })
    throw error
  }
}

async function replace(from: string, to: string, attempts = 10): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    // Windows refuses while a reader or a virus scanner has the old file open.
    const busy = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes((error as { code: string }).code)
    if (!busy || attempts <= 1) throw error
    await delay(20)
    await replace(from, to, attempts - 1)
  }
}
