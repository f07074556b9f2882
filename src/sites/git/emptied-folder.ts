import { mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { moveOver } from '../../common/move-over.ts'
import { duringChange } from './change-folder.ts'
import { type RunGit, readGitDir } from './unfinished-operation.ts'
import { syncClone } from './written-files.ts'

/**
 * Brings all files back into a folder that the user has emptied. File managers hide its repository, and so leave that: Git
 * would say that every file was deleted, and that there is nothing to fetch. Answers whether there was anything to bring.
 */
export async function refillEmptied(root: string, run: RunGit): Promise<boolean> {
  const left = await readdir(root)
  if (left.some((name) => !name.startsWith('.'))) return false
  return await duringChange(await readGitDir(run), async (folder) => {
    const files = path.join(folder.path, 'files')
    await mkdir(files)
    await run(['checkout-index', '--all', `--prefix=${files}${path.sep}`])
    await syncClone(files)
    // Whole folders, so that it is hardly ever interrupted halfway.
    const missing = (await readdir(files)).filter((name) => !left.includes(name))
    for (const name of missing) await moveOver(path.join(files, name), path.join(root, name))
    await run(['update-index', '-q', '--refresh'])
    return missing.length > 0
  })
}
