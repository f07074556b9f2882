import { copyFile, rename, rm } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

const PAUSE_MS = 100
/** A scanner takes its time for an installer. */
const ATTEMPTS = 300

/** Moves a file that has just arrived, to another disk too. */
export async function moveFile(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt += 1)
    try {
      await rename(from, to)
      return
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'EXDEV') {
        await copyFile(from, to)
        await rm(from, { maxRetries: 5 })
        return
      }
      // Windows refuses while another program reads it, as every virus scanner does.
      const isBusy = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code!)
      if (!isBusy || attempt === ATTEMPTS) throw error
      await delay(PAUSE_MS)
    }
}
