import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { syncFile } from '../../../common/new-file.ts'
import { runToEnd } from '../../../common/watched-process.ts'
import { pathsIn } from '../listed-paths.ts'
import type { RunGit } from '../unfinished-operation.ts'

// Git leaves it to the system when the files of a work tree get to the disk, and some of its own. What a loss of power has
// emptied would be the user's work to the next save, or no repository at all.

const FILES_AT_ONCE = 16
/**
 * Large files of a repository may be closed to writers, and on Windows to this too, as are those that another program
 * has open. An editor may have just replaced one.
 */
const UNOPENED = ['EPERM', 'EACCES', 'EBUSY', 'ENOENT']

/** For a new clone. */
export async function syncClone(root: string): Promise<void> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true })
  const files = entries.map(({ parentPath, name }) => path.join(parentPath, name))
  // Those are synced by Git.
  const objects = path.join(root, '.git', 'objects') + path.sep
  await syncBelow(
    root,
    files.filter((file) => !file.startsWith(objects)),
  )
}

/** For a work tree that Git has brought from one commit to the present one. */
export async function syncChanged(root: string, run: RunGit, since: string): Promise<void> {
  const changed = await run(['diff', '--name-only', '-z', '--no-ext-diff', '--no-textconv', since, 'HEAD', '--'])
  await syncBelow(
    root,
    pathsIn(changed).map((name) => path.join(root, name)),
  )
}

/**
 * With more files than this, Linux is quicker when it syncs the whole disk. Other systems don't let users do that, or don't
 * tell when it is done.
 */
const MANY = 500
const LONGEST_SYNC_MS = 30_000

export async function syncBelow(root: string, files: string[]): Promise<void> {
  if (process.platform === 'linux' && files.length > MANY) {
    const limits = { timeoutMs: LONGEST_SYNC_MS, maxOutputBytes: 1024 }
    const { exitCode } = await runToEnd('/bin/sync', ['-f', root], limits)
    if (exitCode === 0) return
  }
  await syncFiles(files)
}

/** Passes over what is no file, or gone. */
export async function syncFiles(files: string[]): Promise<void> {
  await forEachFile(files, async (file) => {
    if (!(await lstat(file).catch(() => undefined))?.isFile()) return
    await syncFile(file).catch((error: NodeJS.ErrnoException) => {
      if (!UNOPENED.includes(error.code!)) throw error
    })
  })
}

/** Several at once. A failure ends it, and comes when nothing is under way any more. */
export async function forEachFile<File>(files: Iterable<File>, work: (file: File) => Promise<void>): Promise<void> {
  const rest = [...files].reverse()
  let hasFailed = false
  const workOn = async () => {
    while (rest.length && !hasFailed) {
      await work(rest.pop()!).catch((failure) => {
        hasFailed = true
        throw failure
      })
    }
  }
  const ends = await Promise.allSettled(Array.from({ length: FILES_AT_ONCE }, workOn))
  for (const end of ends) if (end.status === 'rejected') throw end.reason
}
