import { lstat, readFile } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { isAbsent, readTextIfPresent } from '../common/regular-file.ts'

/** Where a repository keeps what all of its work trees share. Each one but the first has a folder of its own below that. */
export async function sharedGitDir(gitDir: string): Promise<string> {
  const named = await readTextIfPresent(path.join(gitDir, 'commondir'))
  const shared = path.resolve(gitDir, named?.trimEnd() ?? '')
  // Any other place was named by whoever made the project, and is none of its repository.
  return path.resolve(gitDir, '..') === path.join(shared, 'worktrees') ? shared : gitDir
}

/**
 * Changes one of the texts there by which people tell Git what to do. It keeps its permissions, and names in it may be written
 * in any encoding. Nothing is written behind a link: that may have come with the project, and lead to any file of the user.
 */
export async function changeSharedText(
  gitDir: string,
  name: 'config' | 'info/exclude',
  change: (text: string) => string,
): Promise<void> {
  const file = path.join(await sharedGitDir(gitDir), name)
  const [repository, folder, found] = await Promise.all([gitDir, path.dirname(file), file].map(statsOf))
  // In a second work tree ".git" is a file. Its repository is found by Git, before every save.
  if (!repository?.isDirectory() || folder?.isSymbolicLink() || found?.isSymbolicLink()) return
  const text = found ? await readFile(file, 'latin1') : ''
  const changed = change(text)
  if (changed === text) return
  await writeFileAtomic(file, Buffer.from(changed, 'latin1'), { mode: (found?.mode ?? 0o644) & 0o777 })
}

async function statsOf(file: string) {
  return await lstat(file).catch((error) => {
    if (!isAbsent(error)) throw error
  })
}
