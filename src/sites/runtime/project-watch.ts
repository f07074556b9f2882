import { stat } from 'node:fs/promises'
import path from 'node:path'

const LOOK_MS = 1_000

/** Tells once when a project is no longer where it was. The answer ends the watch. */
export function watchProject(root: string, tell: () => void): () => void {
  const first = identityOf(root)
  let isOver = false
  const end = () => {
    isOver = true
    clearInterval(timer)
  }
  const timer = setInterval(async () => {
    if ((await identityOf(root)) === (await first)) return
    // Some disks give a folder another number now and then, and Git takes a manifest away for a moment.
    if (isOver || (await identityOf(path.join(root, 'package.json')))) return
    end()
    tell()
  }, LOOK_MS).unref()
  return end
}

/** Nothing where nothing is. */
async function identityOf(file: string): Promise<string | undefined> {
  const found = await stat(file, { bigint: true }).catch(() => undefined)
  return found && `${found.dev} ${found.ino}`
}
