import { renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

const PAUSE_MS = 20

/** Also for folders: those may be busy for seconds after many files were written there. */
export async function moveOver(from: string, to: string, attempts = 100): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    if (!isBusy(error) || attempts <= 1) throw error
    await delay(PAUSE_MS)
    await moveOver(from, to, attempts - 1)
  }
}

/** The same for callers that can't wait for anything else. */
export function moveOverSync(
  from: string,
  to: string,
  { platform = process.platform, move = renameSync, attempts = 100 } = {},
): void {
  try {
    move(from, to)
  } catch (error) {
    if (!isBusy(error, platform) || attempts <= 1) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
    moveOverSync(from, to, { platform, move, attempts: attempts - 1 })
  }
}

/** Windows refuses while another program reads there, as every virus scanner does. */
function isBusy(error: unknown, platform = process.platform): boolean {
  return platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}
