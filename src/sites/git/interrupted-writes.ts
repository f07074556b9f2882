import { lstat, mkdir, rm, rmdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { moveOver, syncFolder } from 'durable-files'
import { z } from 'zod'
import { parseJson } from '../../common/records.ts'
import { readTextIfPresent } from '../../common/regular-file.ts'
import { LocalSiteGitWorkflowError } from '../errors.ts'
import type { LocalSiteGitRuntime } from '../site.ts'
import { commitIn } from './answers.ts'
import { duringChange, isBeingChanged, type SiteChangeFolder } from './change-folder.ts'
import { fileHeld } from './failures.ts'
import { isPresent, statsOf } from './folder-identity.ts'
import { changeOf, type Found, isBegun, isSame, linksAmong, readFound } from './found-files.ts'
import { foldersOf, pathsIn } from './listed-paths.ts'
import { type LocalSiteGitRunOptions, runLocalSiteGit } from './runner.ts'
import { syncBelow } from './written-files.ts'

// Git writes the files of a work tree one by one, and only then says so in its index and its branch. When it dies in
// between, with the application or with the computer, nobody could tell half of the cloud's pages from the user's work.

const Writes = z.object({
  /** The commit that the work tree had, without any change. */
  from: z.string(),
  /** The one that is written. */
  to: z.string().optional(),
  /** In its place: the one that is merged into `from`. */
  merged: z.string().optional(),
})

type Writes = z.infer<typeof Writes>

const MARK = 'vlq-writing.json'

/** Notes what is about to be written. The answer forgets it, once all of that is on the disk or nothing was written. */
export async function noteWrites(gitDir: string, writes: Writes): Promise<() => Promise<void>> {
  const file = path.join(gitDir, MARK)
  // One that is left from before has been dealt with: whoever changes a repository has looked at it first.
  await writeFile(file, JSON.stringify(writes), { flush: true })
  await syncFolder(gitDir)
  return () => forget(gitDir)
}

interface Repository {
  runtime: LocalSiteGitRuntime
  root: string
  gitDir: string
}

/** By the repository that is looked at right now, so that nobody else begins to change it. */
const ending = new Map<string, Promise<void>>()

/**
 * Brings a work tree back to its commit where Git died while it wrote there. Files that hold anything else than Git has
 * written are the user's, and stay. Only for a repository without a save's journal.
 */
export async function endInterruptedWrites(repository: Repository): Promise<void> {
  const { gitDir } = repository
  const end = ending.get(gitDir) ?? takeBack(repository).finally(() => ending.delete(gitDir))
  ending.set(gitDir, end)
  await end
}

async function takeBack(repository: Repository): Promise<void> {
  const { gitDir } = repository
  const file = path.join(gitDir, MARK)
  const mark = await readTextIfPresent(file)
  if (mark === undefined || (await isBeingChanged(gitDir))) return
  const { data: writes } = Writes.safeParse(parseJson(mark))
  // Git knows of a merge that has got so far, and whoever goes on with it finds both sides there.
  if (writes && !(await isMerging(gitDir))) {
    const { mtimeMs: begun } = await lstat(file)
    await duringChange(gitDir, (folder) => restore(repository, { ...writes, begun }, folder))
    for (const name of writes.merged ? MERGE_STATE : []) await rm(path.join(gitDir, name), { force: true })
  }
  await forget(gitDir)
}

/** Nothing that Git writes of a merge outlasts a loss of power for certain, so that it may be there and say nothing. */
const MERGE_STATE = ['MERGE_HEAD', 'MERGE_MODE', 'MERGE_MSG', 'AUTO_MERGE']

async function isMerging(gitDir: string): Promise<boolean> {
  const heads = (await readTextIfPresent(path.join(gitDir, 'MERGE_HEAD')))?.trim().split('\n')
  return heads?.every((head) => commitIn(head) !== undefined) ?? false
}

async function forget(gitDir: string): Promise<void> {
  await rm(path.join(gitDir, MARK), { force: true })
  await syncFolder(gitDir)
}

async function restore(
  { runtime, root }: Repository,
  writes: Writes & { begun: number },
  folder: SiteChangeFolder,
): Promise<void> {
  const run: Run = (args, options) =>
    runLocalSiteGit(runtime, ['-C', root, '-c', `core.hooksPath=${folder.hooks}`, ...args], root, {
      interactive: false,
      confirmExit: true,
      requireCompleteOutput: true,
      ...options,
    })
  const trees = await treesOf(run, writes)
  if (!trees) return
  const changed = pathsIn(await run(['diff', '--name-only', '--no-renames', '-z', trees.now, trees.other, '--']))
  const now = await unpack(run, changed, { tree: trees.now, folder: path.join(folder.path, 'now') })
  const other = await unpack(run, changed, { tree: trees.other, folder: path.join(folder.path, 'other') })

  const hasMoved = trees.now !== writes.from
  const looks = await lookAtAll(root, changed, { now, other, hasMoved })
  leaveLater(looks, writes)
  // Once the branch has moved, all files were there.
  const takenAway = hasMoved ? [] : await findTakenAway(run, looks)
  await putBack(root, now, inOrder(looks, takenAway))
  await resetIndex(run, trees.now, changed)
}

const FILES_AT_ONCE = 2_000

/** Writes the files of a tree beside the work tree, as Git would write them there. */
async function unpack(
  run: Run,
  changed: string[],
  { tree, folder }: { tree: string; folder: string },
): Promise<string> {
  const indexFile = `${folder}-index`
  await run(['read-tree', tree], { indexFile })
  const known = new Set(pathsIn(await run(['ls-files', '-z'], { indexFile })))
  const files = changed.filter((file) => known.has(file))
  await mkdir(folder)
  // A drive on which the pull itself took too long would never be done with all of them in one command.
  for (let done = 0; done < files.length; done += FILES_AT_ONCE) {
    const stdin = listed(files.slice(done, done + FILES_AT_ONCE))
    // In the site's own folder the attributes may be those of the other tree, and so the line ends.
    await run([`--work-tree=${folder}`, 'checkout-index', '--force', '-z', '--stdin'], { indexFile, stdin })
  }
  return folder
}

/** A file that Git was to change, as it was found. */
interface Look {
  file: string
  /** The branch has it. */
  isWanted: boolean
  /** Just as the branch has it, or has it not. */
  isAsWanted: boolean
  isGone: boolean
  /** Holds what Git has written, be it the beginning. */
  isWritten: boolean
  /** Holds all of what the branch is to have: nobody but Git writes that. */
  isNews: boolean
  /** In milliseconds since the epoch; 0 where no file is. */
  changedAt: number
  size: number
  /** Only others are removed for good. */
  isToStay: boolean
}

/** `now` and `other` hold the files as the branch has them, and as they were before or were to be. */
async function lookAtAll(
  root: string,
  changed: string[],
  { now, other, hasMoved }: { now: string; other: string; hasMoved: boolean },
): Promise<Look[]> {
  const looks: Look[] = []
  const links = await linksAmong(root, changed)
  for (const file of changed) {
    if (links.some((link) => file.startsWith(`${link}/`))) continue
    const places = [root, now, other].map((folder) => path.join(folder, file))
    const [found, wanted, replaced] = (await Promise.all(places.map(readFound))) as [Found, Found, Found]
    const isAsWanted = isSame(found, wanted)
    const isWanted = 'data' in wanted
    // A folder may have taken its place.
    const isGone = isWanted && !('data' in found)
    const isOfGit = isSame(found, replaced) || isBegun(found, wanted) || isBegun(found, replaced)
    looks.push({
      file,
      isWanted,
      isAsWanted,
      isGone,
      isWritten: !isGone && !isAsWanted && isOfGit,
      isNews: !hasMoved && isSame(found, replaced),
      changedAt: 'changedAt' in found ? found.changedAt : 0,
      size: 'data' in found ? found.data.length : 0,
      isToStay: 'data' in replaced,
    })
  }
  return looks
}

/** In bytes a millisecond, of a drive far away. */
const SLOWEST = 100

/**
 * Git writes without a pause, but for an agent that thinks before it merges. Whatever looks like Git's after one is the
 * user's, who has shortened a page, or taken an older one back.
 */
function leaveLater(looks: Look[], { begun, merged }: Writes & { begun: number }): void {
  const longestPause = (merged === undefined ? 1 : 15) * 60_000
  let last = begun
  for (const look of looks.filter(({ isWritten }) => isWritten).sort((a, b) => a.changedAt - b.changedAt)) {
    look.isWritten = look.isNews || look.changedAt <= last + longestPause + look.size / SLOWEST
    if (look.isWritten) last = Math.max(last, look.changedAt)
  }
}

/** What Git had taken away when it died. The user may have deleted others since. */
async function findTakenAway(run: Run, looks: Look[]): Promise<Look[]> {
  const gone = looks.filter(({ isGone }) => isGone)
  if (!gone.length) return gone
  const workers = (await run(['config', '--get', 'checkout.workers'], { mayDiffer: true })).trim()
  if (workers && workers !== '1') return gone
  // First Git removes what is not to stay. Then it writes in the order of names, and takes each file away right before.
  const writing = looks.filter(({ isToStay }) => isToStay)
  const last = writing.findLastIndex(({ isWritten }) => isWritten)
  // The user may have gone on with those that Git had written right before.
  const next = writing.find(({ isGone, isAsWanted }, index) => index > last && (isGone || isAsWanted))
  // Those that a filter has to fetch may come last.
  const stdin = listed(gone.map(({ file }) => file))
  const filters = (await run(['check-attr', '-z', '--stdin', 'filter'], { stdin })).split('\0')
  const isFetched = (index: number) => !['unspecified', 'unset'].includes(filters[index * 3 + 2]!)
  return gone.filter((look, index) => !look.isToStay || look === next || isFetched(index))
}

/**
 * Putting files back may be interrupted as well: whatever is left then has to look the same to the next one, which knows the
 * order in which Git writes. Last comes what has no other file in its place any more.
 */
function inOrder(looks: Look[], takenAway: Look[]): Look[] {
  const written = looks.filter(({ isWritten }) => isWritten)
  return [
    ...takenAway.filter(({ isToStay }) => isToStay),
    ...written.sort((one, other) => other.changedAt - one.changedAt),
    ...takenAway.filter(({ isToStay }) => !isToStay),
  ]
}

async function putBack(root: string, now: string, looks: Look[]): Promise<void> {
  const wanted = looks.filter(({ isWanted }) => isWanted)
  await syncBelow(
    now,
    wanted.map(({ file }) => path.join(now, file)),
  )
  for (const look of looks) {
    await putOneBack(root, now, look).catch((error) => {
      throw HELD.includes(error.code) ? new LocalSiteGitWorkflowError(fileHeld(look.file)) : error
    })
  }
  const folders = new Set(looks.flatMap(({ file }) => ['', ...foldersOf(file)]))
  for (const folder of folders) if (await isPresent(path.join(root, folder))) await syncFolder(path.join(root, folder))
}

/** Windows says so where another program has the file open. */
const HELD = ['EPERM', 'EACCES', 'EBUSY']

async function putOneBack(root: string, now: string, { file, isWanted, changedAt }: Look): Promise<void> {
  const place = path.join(root, file)
  // Many files take a while, in which the user may have gone on with this one.
  if (changeOf(await statsOf(place)) !== changedAt) return
  if (!isWanted) {
    await rm(place, { force: true })
    await removeEmptyFolders(root, file)
  } else if (await makeFolder(path.dirname(place))) {
    await moveOver(path.join(now, file), place)
  }
}

/** Answers whether it is there: the user may have put a file in its place. */
async function makeFolder(folder: string): Promise<boolean> {
  try {
    await mkdir(folder, { recursive: true })
    return true
  } catch (error) {
    if (['EEXIST', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)) return false
    throw error
  }
}

/** What Git has noted of the changed files is what the branch has. */
async function resetIndex(run: Run, tree: string, changed: string[]): Promise<void> {
  const entries = pathsIn(await run(['ls-tree', '-r', '-z', '--full-tree', tree]))
  const isChanged = new Set(changed)
  const kept = entries.filter((entry) => isChanged.has(entry.slice(entry.indexOf('\t') + 1)))
  const removed = changed.map((file) => `0 ${'0'.repeat(40)}\t${file}`)
  await run(['update-index', '-z', '--index-info'], { stdin: listed([...removed, ...kept]) })
  await run(['update-index', '-q', '--refresh'])
}

type Run = (args: string[], options?: LocalSiteGitRunOptions) => Promise<string>

/** What the branch has now, and what else the work tree may hold. Nothing when somebody has gone on since. */
async function treesOf(run: Run, { from, to, merged }: Writes): Promise<{ now: string; other: string } | undefined> {
  const [head, ...parents] = (await run(['rev-list', '--parents', '--max-count=1', 'HEAD'])).trim().split(' ')
  if (head === from) {
    const other = to ?? (await mergeOf(run, from, merged))
    return other === undefined ? undefined : { now: from, other }
  }
  const isWritten = head === to || (merged !== undefined && parents.includes(from) && parents.includes(merged))
  return head && isWritten ? { now: head, other: from } : undefined
}

/** What a merge writes, conflicts and all. Nothing from a Git that is too old to say. */
async function mergeOf(run: Run, from: string, merged: string | undefined): Promise<string | undefined> {
  if (merged === undefined) return undefined
  const answer = await run(['merge-tree', '--write-tree', '--no-messages', from, merged], { mayDiffer: true }).catch(
    () => '',
  )
  return commitIn(answer.split('\n')[0]!)
}

async function removeEmptyFolders(root: string, file: string): Promise<void> {
  for (const folder of foldersOf(file).reverse()) {
    const isRemoved = await rmdir(path.join(root, folder)).then(
      () => true,
      () => false,
    )
    if (!isRemoved) return
  }
}

function listed(lines: string[]): string {
  return lines.map((line) => `${line}\0`).join('')
}
