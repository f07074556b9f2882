import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { makeFolder, partialBeside, removeLeftovers, syncFolder } from 'durable-files'

const STEM = 'upload'

/** One note for each file that is on its way, with its path: it may lie in any folder of any workspace. */
const notes = () => path.join(resolveKvrHome(), 'uploads')

/** Names a hidden file in the folder for what is still to come. A later start removes it, should this process die. */
export async function beginUpload(folder: string): Promise<{ partial: string; end: () => Promise<void> }> {
  const partial = partialBeside(path.join(folder, STEM))
  await makeFolder(notes(), 0o700)
  const note = path.join(notes(), randomUUID())
  await writeFile(note, partial, { mode: 0o600, flush: true })
  await syncFolder(notes())
  const end = async () => {
    // On Windows a scanner may keep it for a while. Then the next start removes it, and the upload has succeeded.
    await rm(partial, { force: true, maxRetries: 5 })
      .then(() => rm(note, { force: true }))
      .catch(() => undefined)
  }
  return { partial, end }
}

/** Removes what processes that died have left of their uploads. */
export async function removeUnfinished(): Promise<void> {
  for (const name of await readdir(notes()).catch(() => [])) {
    const note = path.join(notes(), name)
    const partial = await readFile(note, 'utf8')
    await removeLeftovers(path.join(path.dirname(partial), STEM))
    // Another host of this home may still be writing it. A note that was cut off names something else.
    if (!partial.endsWith('.tmp') || !existsSync(partial)) await rm(note, { force: true })
  }
}
