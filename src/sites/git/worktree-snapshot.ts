import { createHash } from 'node:crypto'
import { lstat, readFile, readlink } from 'node:fs/promises'
import path from 'node:path'
import { isAbsent } from '../../common/regular-file.ts'
import { LocalSiteGitWorkflowError } from '../errors.ts'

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

/** Refuses what could not be brought back in full. */
export async function snapshotFiles(root: string, paths: readonly string[]): Promise<SiteSnapshotFile[]> {
  const files: SiteSnapshotFile[] = []
  let total = 0
  for (const relative of paths) {
    if (!isInside(relative)) throw new LocalSiteGitWorkflowError('无法安全保全项目路径，已停止合并。')
    const file = path.join(root, relative)
    const stats = await lstat(file).catch((error) => {
      if (!isAbsent(error)) throw error
    })
    if (!stats) {
      files.push({ path: relative, kind: 'missing' })
      continue
    }
    const isLink = stats.isSymbolicLink()
    if (!isLink && !stats.isFile()) {
      throw new LocalSiteGitWorkflowError('项目含无法完整保全的目录或特殊文件，已停止合并。')
    }
    total += stats.size
    if (total > MAX_SNAPSHOT_BYTES) {
      throw new LocalSiteGitWorkflowError('本机改动超过安全快照大小，已停止合并，原内容保持不变。')
    }
    const data = isLink ? await readlink(file, 'buffer') : await readFile(file)
    const kind = isLink ? 'symlink' : 'file'
    files.push({ path: relative, kind, mode: stats.mode, data: data.toString('base64') })
  }
  return files
}

export function snapshotHash(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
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
