import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, readlink, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { moveOver, syncFolder } from 'durable-files'
import { messageOf } from '../../../common/message-of.ts'
import { fileHeld, filesInTheWay, HELD } from '../failures.ts'
import { isPresent, statsOf } from '../folder-identity.ts'
import { foldersOf, listed, pathsIn } from '../listed-paths.ts'
import { refuse } from '../refuse.ts'
import type { RunGit } from '../unfinished-operation.ts'
import { occupiedPlace } from './ignored-files.ts'
import { folded } from './letter-case.ts'
import { forEachFile, syncBelow } from './written-files.ts'

/** What a work tree had, without any change, and what it is to have: commits, or the trees of some. */
export interface Trees {
  from: string
  to: string
}

/** A file that differs between the two. */
export interface Change {
  file: string
  isInFrom: boolean
  isInTo: boolean
}

/** A file under another name is one less, and one more. */
export async function changesBetween(run: RunGit, { from, to }: Trees): Promise<Change[]> {
  const fields = pathsIn(await run(['diff-tree', '-r', '--no-renames', '--name-status', '-z', from, to])).values()
  const changes = fields
    .map((kind) => ({ file: fields.next().value!, isInFrom: kind !== 'A', isInTo: kind !== 'D' }))
    .toArray()
  const removed = new Set(changes.filter(({ isInTo }) => !isInTo).map(({ file }) => folded(file)))
  if (!removed.size) return changes
  // Where letter case doesn't matter, a file goes with one of the same name, and has to come again.
  const known = new Set(changes.map(({ file }) => file))
  const files = pathsIn(await run(['ls-tree', '-r', '-z', '--name-only', to]))
  const namesakes = files.filter((file) => removed.has(folded(file)) && !known.has(file))
  return [...changes, ...namesakes.map((file) => ({ file, isInFrom: false, isInTo: true }))]
}

/** Those that one of the two has. */
export function filesOf(changes: readonly Change[], side: 'isInFrom' | 'isInTo'): string[] {
  return changes.filter((change) => change[side]).map(({ file }) => file)
}

/**
 * What the work tree is to have when this commit is merged into the branch, conflicts and all, and how the index lists those.
 * Nothing from a Git that is too old to tell.
 */
export async function mergedTree(
  run: RunGit,
  commit: string,
): Promise<{ tree: string; conflicts: string[] } | undefined> {
  const merge = ['merge-tree', '--write-tree', '--no-messages', '--allow-unrelated-histories', '-z', 'HEAD', commit]
  const answer = await run(merge, { mayDiffer: true }).catch((failure) => {
    if (!messageOf(failure).includes('usage: git merge-tree')) throw failure
  })
  const [tree, ...conflicts] = pathsIn(answer ?? '')
  return tree ? { tree, conflicts } : undefined
}

const FILES_AT_ONCE = 2_000

/**
 * Writes these files of a tree into a new folder, as Git would write them into the work tree. They are on the disk then: one
 * that is moved before would be empty after a loss of power.
 */
export async function unpack(run: RunGit, tree: string, files: readonly string[], folder: string): Promise<void> {
  const indexFile = `${folder}-index`
  await run(['read-tree', tree], { indexFile })
  await mkdir(folder)
  // A slow drive would never be done with all of them in one command.
  for (let done = 0; done < files.length; done += FILES_AT_ONCE) {
    const stdin = listed(files.slice(done, done + FILES_AT_ONCE))
    // In the site's own folder the attributes may be those of another tree, and so the line ends.
    await run([`--work-tree=${folder}`, 'checkout-index', '--force', '-z', '--stdin'], { indexFile, stdin })
  }
  await syncBelow(
    folder,
    files.map((file) => path.join(folder, file)),
  )
}

interface Placing {
  root: string
  /** The folder in which all of them were unpacked. */
  unpacked: string
  changes: readonly Change[]
  /** Is asked about each file right before, as its user may go on meanwhile. */
  mayChange?: (change: Change) => Promise<boolean>
}

/**
 * Removes what `to` lacks, and moves the rest to its place. What comes anew never takes the place of a file that is there: that
 * one is the user's. And nothing is changed behind a link, which may lead anywhere.
 */
export async function putInPlace({ root, unpacked, changes, mayChange }: Placing): Promise<void> {
  const putEach = async (isInTo: boolean, put: (change: Change) => Promise<void>) => {
    const wanted = changes.filter((change) => change.isInTo === isInTo)
    // Once for each folder, as there may be thousands of files in it.
    const looks = new Map<string, Promise<void>>()
    await forEachFile(wanted, async (change) => {
      const { file } = change
      if (mayChange && !(await mayChange(change))) return
      const folder = path.posix.dirname(file)
      const look = looks.get(folder) ?? assertInFolder(file, isInTo ? [unpacked, root] : [root])
      looks.set(folder, look)
      await look
      await put(change).catch((error) => {
        if (HELD.includes(error.code)) refuse(fileHeld(file))
        if (OCCUPIED.includes(error.code)) refuse(filesInTheWay([file]))
        throw error
      })
    })
  }
  // A folder may take the place of a file, and a name that differs only in its case that of another.
  await putEach(false, ({ file }) => remove(root, file))
  await putEach(true, ({ file, isInFrom }) =>
    place(path.join(unpacked, file), path.join(root, file), { mayReplace: isInFrom }),
  )
  await forEachFile(new Set(changes.flatMap(({ file }) => ['', ...foldersOf(file)])), async (name) => {
    const folder = path.join(root, name)
    // A link may have taken its place.
    if ((await statsOf(folder))?.isDirectory()) await syncFolder(folder)
  })
}

/**
 * Refuses where a file or a link is in place of its folder. The cloud itself may have both, by names that are one to this disk.
 */
async function assertInFolder(file: string, roots: readonly string[]): Promise<void> {
  for (const root of roots) {
    const found = await occupiedPlace(root, file)
    if (found && found !== file) refuse(filesInTheWay([found]))
  }
}

/** Moves those of these files to their places where nothing is, not even a link in place of a folder: it may lead anywhere. */
export async function putMissing(root: string, unpacked: string, files: readonly string[]): Promise<void> {
  const changes = files.map((file) => ({ file, isInFrom: false, isInTo: true }))
  const mayChange = async ({ file }: Change) => !(await occupiedPlace(root, file))
  await putInPlace({ root, unpacked, changes, mayChange })
}

/** By a folder in which something is left, or by a file in place of a folder. */
const OCCUPIED = ['EISDIR', 'ENOTEMPTY', 'EEXIST', 'ENOTDIR']

async function remove(root: string, file: string): Promise<void> {
  const place = path.join(root, file)
  if (!(await statsOf(place))?.isDirectory()) await rm(place, { force: true })
  // One of a submodule stays while anything is in it, as do those that others share.
  for (const folder of [...foldersOf(file), file].reverse()) await rmdir(path.join(root, folder)).catch(() => undefined)
}

async function place(from: string, to: string, { mayReplace }: { mayReplace: boolean }): Promise<void> {
  await mkdir(path.dirname(to), { recursive: true })
  // That of a submodule, which Git leaves empty.
  if ((await statsOf(from))?.isDirectory()) return void (await mkdir(to, { recursive: true }))
  const found = mayReplace ? undefined : await statsOf(to)
  if (found && !found.isDirectory()) return
  await moveOver(from, to).catch(async (failure) => {
    // Else the disk takes its name for that of another one, which is in place.
    if (await isPresent(from)) throw failure
  })
}

/** Whether both are there with the same content, or lead to the same place. */
export async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([statsOf(one), statsOf(other)])
  if (!first || !second || (first.mode & KIND) !== (second.mode & KIND)) return false
  if (first.isDirectory()) return true
  if (first.isSymbolicLink()) return (await readlink(one)) === (await readlink(other))
  return first.size === second.size && (await hashOf(one, first.size)) === (await hashOf(other, first.size))
}

/** Whether one holds nothing but the beginning of the other, or nothing at all. */
export async function isBeginning(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([statsOf(one), statsOf(other)])
  if (!first?.isFile() || !second?.isFile() || first.size > second.size) return false
  return (await hashOf(one, first.size)) === (await hashOf(other, first.size))
}

/** Of a file's mode, all that Git knows: what it is, and whether its owner may run it. */
const KIND = 0o170100n

/** Of its first bytes. */
async function hashOf(file: string, size: bigint): Promise<string> {
  const hash = createHash('sha256')
  if (size) await pipeline(createReadStream(file, { end: Number(size) - 1 }), hash)
  return hash.digest('hex')
}
