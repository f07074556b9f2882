import { readlink, realpath } from 'node:fs/promises'
import path from 'node:path'

/** The file that a path stands for: behind a link it is the one that the link names, also when that is still to come. */
export async function behindLinks(file: string): Promise<string> {
  try {
    return await realpath(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const target = await readlink(file).catch(() => undefined)
    if (target === undefined) return file
    return behindLinks(path.resolve(await realpath(path.dirname(file)), target))
  }
}
