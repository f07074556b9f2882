import path from 'node:path'
import { statsOf } from '../folder-identity.ts'
import { foldersOf, pathsIn } from '../listed-paths.ts'
import type { RunGit } from '../unfinished-operation.ts'

// Most disks of Windows and macOS take names that differ only in case for one, and a web server doesn't.

/**
 * Git goes on with the old name there when a user changes only the case of one, and a link to the new name leads nowhere once
 * the site is published. Once all files are in the index by the names that they have now, these have to leave it. Empty
 * where no name was changed like that.
 */
export async function findFormerNames(root: string, run: RunGit): Promise<string[]> {
  const unknown = await run(['-c', 'core.ignorecase=false', 'ls-files', '--others', '--exclude-standard', '-z'])
  if (!unknown) return []
  const known = new Map(pathsIn(await run(['ls-files', '-z'])).map((name) => [folded(name), name]))
  const folders = new Set([...known.values()].flatMap(foldersOf))
  const former: string[] = []
  const unwanted: string[] = []
  for (const name of pathsIn(unknown)) {
    const old = known.get(folded(name))
    if (!old || !(await isOneFile(path.join(root, name), path.join(root, old)))) continue
    // Where the repository has a folder in both ways, the disk can only have it in one, and nobody has changed anything.
    const hasBoth = foldersOf(name).some((folder) => folders.has(folder) && !old.startsWith(`${folder}/`))
    if (hasBoth) unwanted.push(name)
    else former.push(old)
  }
  return former.length ? [...former, ...unwanted] : []
}

/** Of the changed names those that the disk can only have in one way, with the others. One may be that of a folder. */
export async function findClashes(run: RunGit, changed: readonly string[]): Promise<string[]> {
  const places = new Set(changed.map(folded))
  const names = pathsIn(await run(['ls-files', '-z']))
  const files = Map.groupBy(names, folded)
  const clashes = new Set<string>()
  for (const name of names) {
    for (const file of [name, ...foldersOf(name)].flatMap((place) => files.get(folded(place)) ?? [])) {
      const isChanged = places.has(folded(name)) || places.has(folded(file))
      if (file !== name && isChanged) clashes.add(file).add(name)
    }
  }
  return names.filter((name) => clashes.has(name))
}

/** The same for all names that such a disk takes for one. */
export function folded(name: string): string {
  return name.normalize().toLowerCase()
}

async function isOneFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([statsOf(one), statsOf(other)])
  return first !== undefined && first.ino === second?.ino && first.dev === second.dev
}
