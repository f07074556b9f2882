import { copyFile } from 'node:fs/promises'
import path from 'node:path'
import { duringChange } from '../change-folder.ts'
import { configFlag, INTO_ONE_PACK } from '../config.ts'
import { NO_SUBMODULES } from '../failures.ts'
import { isPresent } from '../folder-identity.ts'
import { copyTimes } from '../index-file.ts'
import { foldersOf, listed, pathsIn } from '../listed-paths.ts'
import { refuse } from '../refuse.ts'
import { leaveOutAddedFiles } from './cloud-tree.ts'
import type { CloudGit } from './upload-runner.ts'

/** What a first upload commits. */
export interface UploadTree {
  tree: string
  /** What only the cloud had. */
  bootstrapFiles: string[]
}

/** Leaves the files in the index, which is the upload's own. */
export async function newUploadTree({ run }: CloudGit, cloudHead: string | undefined): Promise<UploadTree> {
  // An earlier attempt may have left files in the index that are gone from the project.
  await run(['read-tree', cloudHead ?? '--empty'])
  await run([...INTO_ONE_PACK, 'add', '--ignore-removal', '--', '.'])
  await leaveOutAddedFiles(run)
  const bootstrapFiles = pathsIn(await run(['ls-files', '--deleted', '-z']))
  return { tree: (await run(['write-tree'])).trim(), bootstrapFiles }
}

/** The project as it is, removals too, and whatever the cloud has beside it. The user's index stays as it is. */
export async function adoptedUploadTree(
  { run, gitDir }: CloudGit,
  baseSha: string | undefined,
  cloudHead: string | undefined,
): Promise<UploadTree> {
  return await duringChange(gitDir, async (scratch) => {
    const indexFile = path.join(scratch.path, 'index')
    const onScratch = (args: string[], stdin?: string) => run(args, { indexFile, stdin })
    const listFiles = async () => pathsIn(await onScratch(['ls-files', '-z']))
    const index = path.join(gitDir, 'index')
    if (await isPresent(index)) {
      await copyFile(index, indexFile)
      await copyTimes(index, indexFile)
    } else {
      await onScratch(['read-tree', '--empty'])
    }
    const known = await listFiles()
    if (baseSha) known.push(...pathsIn(await run(['ls-tree', '-r', '-z', '--name-only', baseSha])))
    await onScratch([...INTO_ONE_PACK, 'add', '--all', '--', '.'])
    await leaveOutAddedFiles(onScratch)
    known.push(...(await listFiles()))

    // Most disks of Windows and macOS have one place for "README" and "readme", and Git notes so for each repository.
    const isFolded = configFlag(await run(['config', '--null', '--list']), 'core.ignorecase')
    const placeOf = (file: string) => (isFolded ? file.toLowerCase() : file)
    const local = new Set(known.map(placeOf))
    const folders = new Set([...local].flatMap(foldersOf))
    const isFree = (file: string) => ![file, ...foldersOf(file)].some((place) => local.has(place)) && !folders.has(file)
    const ofCloud = cloudHead ? pathsIn(await run(['ls-tree', '-r', '-z', cloudHead])) : []
    const added = ofCloud.filter((entry) => isFree(placeOf(fileOf(entry))))
    await onScratch(['update-index', '-z', '--index-info'], listed(added))
    return { tree: (await onScratch(['write-tree'])).trim(), bootstrapFiles: added.map(fileOf) }
  })
}

/** Refuses folders that are repositories themselves: only a link to each would be uploaded, and none of its files. */
export async function assertNoNewSubmodules({ run }: CloudGit, tree: string, baseSha: string | undefined) {
  const linksIn = async (treeish: string) =>
    pathsIn(await run(['ls-tree', '-r', '-z', treeish])).filter((entry) => entry.startsWith('160000 '))
  const known = baseSha ? await linksIn(baseSha) : []
  if ((await linksIn(tree)).some((link) => !known.includes(link))) refuse(NO_SUBMODULES)
}

/** An entry of a tree is a mode, a type and an id, then a tab and the file. */
function fileOf(entry: string): string {
  return entry.slice(entry.indexOf('\t') + 1)
}
