import { stat } from 'node:fs/promises'

const LOOK_MS = 1_000

/** Tells once when something else, or nothing, is where the folder was. The answer ends the watch. */
export function watchFolder(folder: string, tell: () => void): () => void {
  const first = identityOf(folder)
  let isOver = false
  const end = () => {
    isOver = true
    clearInterval(timer)
  }
  const timer = setInterval(async () => {
    const isSame = (await identityOf(folder)) === (await first)
    if (isSame || isOver) return
    end()
    tell()
  }, LOOK_MS).unref()
  return end
}

async function identityOf(folder: string): Promise<string | undefined> {
  const found = await stat(folder, { bigint: true }).catch(() => undefined)
  return found && `${found.dev} ${found.ino}`
}
