import { renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { whenFree } from '@kestrove-ai/kvr-atomic-write'

/** Folders may be busy for seconds after many files were written there. */
const ATTEMPTS = 100
const PAUSE_MS = 20

/** Moves a file or a folder, on Windows as soon as no other program reads there. */
export async function moveOver(from: string, to: string): Promise<void> {
  await whenFree(() => rename(from, to), ATTEMPTS)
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

/** Windows refuses while another program reads there, as every virus scanner does. */
function isBusy(error: unknown, platform = process.platform): boolean {
  return platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}
