import { renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

/** Folders may be busy for seconds after many files were written there. */
const ATTEMPTS = 100
const PAUSE_MS = 20

/** Moves a file or a folder, on Windows as soon as no other program reads there. */
export async function moveOver(from: string, to: string, attempts = ATTEMPTS): Promise<void> {
  await whenFree(() => rename(from, to), attempts)
}

/** The same for callers that can't wait for anything else. */
export function moveOverSync(
  from: string,
  to: string,
  { platform = process.platform, move = renameSync, attempts = ATTEMPTS } = {},
): void {
  try {
    move(from, to)
  } catch (error) {
    if (!isBusy(error, platform) || attempts <= 1) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
    moveOverSync(from, to, { platform, move, attempts: attempts - 1 })
  }
}

/** Does what Windows refuses while a scanner has a file open, as soon as it can be done. */
export async function whenFree(work: () => Promise<void>, attempts = ATTEMPTS): Promise<void> {
  try {
    await work()
  } catch (error) {
    if (!isBusy(error) || attempts <= 1) throw error
    await delay(PAUSE_MS)
    await whenFree(work, attempts - 1)
  }
}

/** Windows refuses while another program reads there, as every virus scanner does. */
export function isBusy(error: unknown, platform = process.platform): boolean {
  return platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}
