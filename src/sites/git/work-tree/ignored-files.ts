import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { lineOf } from '../answers.ts'
import { filesInTheWay } from '../failures.ts'
import { foldersOf, listed, pathsIn } from '../listed-paths.ts'
import { refuse } from '../refuse.ts'
import type { RunGit } from '../unfinished-operation.ts'

/** Refuses a merge that would write over files which Git ignores here. */
export async function assertMergeKeepsIgnored(root: string, run: RunGit, merged: string): Promise<void> {
  const base = lineOf(await run(['merge-base', 'HEAD', merged], { mayDiffer: true }))
  if (!base) return
  const differing = async (kind: string, from: string) =>
    pathsIn(await run(['diff', '--name-only', '--no-renames', `--diff-filter=${kind}`, '-z', from, merged, '--']))
  const written = new Set(await differing('d', base))
  const added = await differing('A', 'HEAD')
  await assertKeepsIgnored(
    root,
    run,
    added.filter((file) => written.has(file)),
  )
}

/** They are in no commit, so that nobody could bring them back. Git itself only spares them where it goes forward. */
export async function assertKeepsIgnored(root: string, run: RunGit, added: readonly string[]): Promise<void> {
  const places = new Set<string>()
  for (const file of added) {
    const place = await occupiedPlace(root, file)
    if (place) places.add(place)
  }
  if (!places.size) return
  const ignored = pathsIn(await run(['check-ignore', '-z', '--stdin'], { stdin: listed([...places]), mayDiffer: true }))
  if (ignored.length) refuse(filesInTheWay(ignored))
}

/** What stands where the file is to be written: another one of its name, or one in place of its folder. */
export async function occupiedPlace(root: string, file: string): Promise<string | undefined> {
  for (const place of foldersOf(file)) {
    const stats = await lstat(path.join(root, place)).catch(() => undefined)
    if (!stats?.isDirectory()) return stats && place
  }
  return (await lstat(path.join(root, file)).catch(() => undefined)) && file
}
