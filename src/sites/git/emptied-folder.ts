import { mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { moveOver, syncFolder } from 'durable-files'
import { lineOf } from './answers.ts'
import { duringChange } from './change-folder.ts'
import { noteMove } from './tree-move.ts'
import { type RunGit, readGitDir } from './unfinished-operation.ts'
import { syncClone } from './written-files.ts'

/**
 * Brings all files back into a folder that the user has emptied. File managers hide its repository, and so leave that: Git
 * would say that every file was deleted, and that there is nothing to fetch. Answers whether there was anything to bring.
 */
export async function refillEmptied(root: string, run: RunGit): Promise<boolean> {
  if (!isEmptied(await readdir(root))) return false
  const gitDir = await readGitDir(run)
  return await duringChange(gitDir, async (folder) => {
    const files = path.join(folder.path, 'files')
    await mkdir(files)
    await run(['checkout-index', '--all', `--prefix=${files}${path.sep}`])
    await syncClone(files)
    const from = lineOf(await run(['rev-parse', '--verify', 'HEAD']))
    const nothing = lineOf(await run(['hash-object', '-t', 'tree', '--stdin'], { stdin: '' }))
    // That may have taken a while, in which the user has begun to fill it with something else.
    const left = await readdir(root)
    const missing = (await readdir(files)).filter((name) => !left.includes(name))
    if (!isEmptied(left) || !missing.length) return false
    // Where it is interrupted halfway, the rest would count as deleted, and be so in the cloud after the next save.
    const forget = await noteMove(gitDir, { from, to: nothing })
    for (const name of missing) await moveOver(path.join(files, name), path.join(root, name))
    await syncFolder(root)
    await forget()
    await run(['update-index', '-q', '--refresh'])
    return true
  })
}

function isEmptied(left: string[]): boolean {
  return left.every((name) => name.startsWith('.'))
}
