import { readlink, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'

/** Where a path is said to lead, where it leads in the end, and where the folder does. */
export async function locate(
  folder: string,
  file: string,
): Promise<Record<'named' | 'target' | 'realFolder', string> & { elsewhere: boolean }> {
  const expanded = file.replace(/^~(?=$|[\\/])/, homedir())
  const named = path.resolve(folder, expanded)
  const realFolder = await realpath(folder)
  const elsewhere = path.isAbsolute(expanded) && !isWithin(folder, named) && !isWithin(realFolder, named)
  return { named, target: await follow(named), realFolder, elsewhere }
}

/**
 * The file or folder behind a path that is read. What begins in the folder stays there: neither `..` nor a
 * link of a foreign project leads to files that the path does not name. It may begin elsewhere, because
 * users name their files by the whole path.
 */
export async function readablePath(folder: string, file: string): Promise<{ named: string; target: string }> {
  const { named, target, realFolder, elsewhere } = await locate(folder, file)
  if (!elsewhere && !isWithin(realFolder, target)) {
    throw new Error(`${file} lies outside the working directory ${folder}.`)
  }
  return { named, target }
}

export function isWithin(folder: string, target: string): boolean {
  const way = path.relative(folder, target)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}

/** Follows every link on the way, also to what does not exist yet. */
async function follow(file: string): Promise<string> {
  try {
    return await realpath(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const parent = await follow(path.dirname(file))
    const link = await readlink(path.join(parent, path.basename(file))).catch(() => undefined)
    return link === undefined ? path.join(parent, path.basename(file)) : follow(path.resolve(parent, link))
  }
}
