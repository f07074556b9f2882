import { glob, readdir, realpath, rm, rmdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isAbsent } from '../../common/regular-file.ts'

/** A dev server that still runs brings these back to where its project was. */
const LEFTOVERS = ['node_modules', '.astro']

/** What is at the place of a project. Whoever deletes or moves all of its files may leave the folder. */
export async function projectFolder(place: string): Promise<'absent' | 'emptied' | 'folder' | 'other'> {
  try {
    if (!(await stat(place)).isDirectory()) return 'other'
    return isEmptied(await readdir(place)) ? 'emptied' : 'folder'
  } catch (failure) {
    if (isOutOfReach(failure)) return 'absent'
    throw failure
  }
}

/** Whether a project is no longer at its former place: there is none, or only another name of the folder `root`. */
export async function hasLeft(place: string, root: string): Promise<boolean> {
  return (await projectFolder(place)) !== 'folder' || (await realpath(place)) === root
}

/** Where a home was copied for another user, the former one may still be there, and closed to this one. */
export function isOutOfReach(failure: unknown): boolean {
  return isAbsent(failure) || (failure as NodeJS.ErrnoException).code === 'EACCES'
}

/** The only project in a folder that is none itself, as unpacked archives have it. Else the folder. */
export async function projectIn(folder: string): Promise<string> {
  const found: string[] = []
  for await (const file of glob('{,*/}package.json', { cwd: folder })) found.push(file)
  const [only, another] = found
  return only && !another ? path.join(folder, path.dirname(only)) : folder
}

/** Whether nothing of a project is among what lies in its folder. */
export function isEmptied(names: readonly string[]): boolean {
  return names.every((name) => LEFTOVERS.includes(name))
}

/** Only for an emptied folder: another one stays as it is, but for what is made anew. */
export async function removeEmptied(place: string): Promise<void> {
  if (!isEmptied(await readdir(place))) return
  for (const name of LEFTOVERS) await rm(path.join(place, name), { recursive: true, force: true, maxRetries: 5 })
  await rmdir(place)
}
