import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { lineOf } from './answers.ts'
import { filesInTheWay } from './failures.ts'
import { foldersOf, pathsIn } from './listed-paths.ts'
import { refuse } from './refuse.ts'
import type { RunGit } from './unfinished-operation.ts'

/**
 * Refuses a merge that would write over files which Git ignores here: they are in no commit, so that nobody could bring
 * them back. Git itself only spares them where it merely goes forward.
 */
export async function assertKeepsIgnored(root: string, run: RunGit, merged: string): Promise<void> {
  const base = lineOf(await run(['merge-base', 'HEAD', merged], { mayDiffer: true }))
  if (!base) return
  const differing = async (kind: string, from: string) =>
    pathsIn(await run(['diff', '--name-only', '--no-renames', `--diff-filter=${kind}`, '-z', from, merged, '--']))
  const written = new Set(await differing('d', base))
  const places = new Set<string>()
  for (const file of await differing('A', 'HEAD')) {
    const place = written.has(file) && (await occupiedPlace(root, file))
    if (place) places.add(place)
  }
  if (!places.size) return
  const stdin = [...places].map((place) => `${place}\0`).join('')
  const ignored = pathsIn(await run(['check-ignore', '-z', '--stdin'], { stdin, mayDiffer: true }))
  if (ignored.length) refuse(filesInTheWay(ignored))
}

/** What stands where the file is to be written: another one of its name, or one in place of its folder. */
async function occupiedPlace(root: string, file: string): Promise<string | undefined> {
  for (const place of foldersOf(file)) {
    const stats = await lstat(path.join(root, place)).catch(() => undefined)
    if (!stats?.isDirectory()) return stats && place
  }
  return (await lstat(path.join(root, file)).catch(() => undefined)) && file
}
