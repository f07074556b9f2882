import { rename } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

/** Also for folders: those may be busy for seconds after many files were written there. */
export async function moveOver(from: string, to: string, attempts = 100): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    // Windows refuses while another program reads there, as every virus scanner does.
    const isBusy = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
    if (process.platform !== 'win32' || !isBusy || attempts <= 1) throw error
    await delay(20)
    await moveOver(from, to, attempts - 1)
  }
}
