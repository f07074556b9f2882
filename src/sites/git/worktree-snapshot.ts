import { createHash } from 'node:crypto'
import { lstat, readFile, readlink } from 'node:fs/promises'
import path from 'node:path'
import { isAbsent } from '../../common/regular-file.ts'
import { LocalSiteGitWorkflowError } from '../errors.ts'
import type { RunGit } from './unfinished-operation.ts'

/** One path of the work tree with all that it holds. */
export type SiteSnapshotFile =
  | { path: string; kind: 'missing' }
  /** The mode with the bits of the type, and in base64 the content or where the link leads. */
  | { path: string; kind: 'file' | 'symlink'; mode: number; data: string }

export interface StatusEntry {
  /** What differs in the index, and what in the work tree. */
  letters: string
  path: string
  /** The name before a rename or copy. */
  from?: string
}

const MAX_SNAPSHOT_BYTES = 128 * 1024 * 1024

/** Reads a NUL-separated short status. */
export function* statusEntries(status: string): Generator<StatusEntry> {
  const fields = status.split('\0').filter(Boolean).values()
  for (const field of fields) {
    const letters = field.slice(0, 2)
    // The old name is a field of its own.
    yield { letters, path: field.slice(3), from: /[RC]/.test(letters) ? fields.next().value : undefined }
  }
}

/** All that a NUL-separated short status names, sorted. */
export function changedPaths(status: string): string[] {
  const paths = [...statusEntries(status)].flatMap(({ path, from }) => (from === undefined ? [path] : [path, from]))
  return [...new Set(paths)].sort()
}

/** One after the other, so that nobody has to hold them all. Refuses what could not be brought back in full. */
export async function* snapshotFiles(root: string, paths: readonly string[]): AsyncGenerator<SiteSnapshotFile> {
  for await (const { name, stats } of findFiles(root, paths)) {
    if (!stats) {
      yield { path: name, kind: 'missing' }
      continue
    }
    const file = path.join(root, name)
    const isLink = stats.isSymbolicLink()
    const data = isLink ? await readlink(file, 'buffer') : await readFile(file)
    yield { path: name, kind: isLink ? 'symlink' : 'file', mode: stats.mode, data: data.toString('base64') }
  }
}

/** Another one as soon as `snapshotFiles` would answer anything else. Only what has changed since the last time is read. */
export async function hashFiles(root: string, paths: readonly string[], run: RunGit): Promise<string> {
  const known = hashedFiles.get(root)
  const began = Date.now()
  const found = createHash('sha256')
  const files: HashedFile[] = []
  for await (const { name, stats } of findFiles(root, paths)) {
    const target = stats?.isSymbolicLink() ? await readlink(path.join(root, name), 'latin1') : undefined
    found.update(JSON.stringify([name, stats?.mode, target]))
    if (!stats?.isFile()) continue
    const { ino, size, mtimeMs, ctimeMs } = stats
    const state = `${ino} ${size} ${mtimeMs} ${ctimeMs}`
    const before = known?.get(name)
    files.push({
      name,
      state,
      isSettled: began - Math.max(mtimeMs, ctimeMs) > CLOCK_STEP_MS,
      hash: before?.state === state ? before.hash : undefined,
    })
  }
  await readHashes(files, run)
  for (const { hash } of files) found.update(hash!)
  const settled = files.filter(({ isSettled }) => isSettled)
  if (settled.length) hashedFiles.set(root, new Map(settled.map((file) => [file.name, file])))
  else hashedFiles.delete(root)
  return found.digest('hex')
}

export function snapshotHash(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

interface HashedFile {
  name: string
  /** Changes with every write. */
  state: string
  /** Whether that is certain: a file that is written twice within one step of the disk's clock looks the same. */
  isSettled: boolean
  hash?: string
}

/** By root, for those that had changes when they were last looked at. */
const hashedFiles = new Map<string, Map<string, HashedFile>>()

/** The slowest clock of a disk that is still in use. */
const CLOCK_STEP_MS = 2_000

async function readHashes(files: HashedFile[], run: RunGit): Promise<void> {
  const unread = files.filter(({ hash }) => !hash)
  if (!unread.length) return
  const stdin = unread.map(({ name }) => `${quoted(name)}\n`).join('')
  const hashes = (await run(['hash-object', '--no-filters', '--stdin-paths'], { stdin })).trim().split(/\r?\n/)
  if (hashes.length !== unread.length) throw new LocalSiteGitWorkflowError('无法完整读取本机改动，请重新检查。')
  for (const [index, file] of unread.entries()) file.hash = hashes[index]
}

/** As Git reads a name that may hold anything. */
function quoted(name: string): string {
  return `"${name.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n').replaceAll('\r', '\\r')}"`
}

const LOOKS_AT_ONCE = 256

/** What lies at each path, if anything. */
async function* findFiles(root: string, paths: readonly string[]) {
  let total = 0
  for (let next = 0; next < paths.length; next += LOOKS_AT_ONCE) {
    const names = paths.slice(next, next + LOOKS_AT_ONCE)
    if (!names.every(isInside)) throw new LocalSiteGitWorkflowError('无法安全保全项目路径，已停止合并。')
    const looks = await Promise.all(names.map((name) => lstat(path.join(root, name)).catch(unlessAbsent)))
    for (const [index, stats] of looks.entries()) {
      if (stats && !stats.isSymbolicLink() && !stats.isFile()) {
        throw new LocalSiteGitWorkflowError('项目含无法完整保全的目录或特殊文件，已停止合并。')
      }
      total += stats?.size ?? 0
      if (total > MAX_SNAPSHOT_BYTES) {
        throw new LocalSiteGitWorkflowError('本机改动超过安全快照大小，已停止合并，原内容保持不变。')
      }
      yield { name: names[index]!, stats }
    }
  }
}

function unlessAbsent(error: unknown): undefined {
  if (!isAbsent(error)) throw error
}

/** By the rules of every system, and not in the repository itself. */
function isInside(relative: string): boolean {
  const isForeign = (part: string) => part === '..' || part.toLowerCase() === '.git'
  return (
    relative !== '' &&
    !path.posix.isAbsolute(relative) &&
    !path.win32.isAbsolute(relative) &&
    !relative.split(/[\\/]/).some(isForeign)
  )
}
