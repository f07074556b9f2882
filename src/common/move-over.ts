import { rename } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

export async function moveOver(from: string, to: string, attempts = 10): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    // Windows refuses while another program reads there, as every virus scanner does.
    if (process.platform !== 'win32' || attempts <= 1) throw error
    await delay(20)
    await moveOver(from, to, attempts - 1)
  }
}
