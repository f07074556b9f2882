import path from 'node:path'
import { readTextIfPresent } from '../common/regular-file.ts'

/** Where a repository keeps what all of its work trees share. Each one but the first has a folder of its own beside that. */
export async function sharedGitDir(gitDir: string): Promise<string> {
  const shared = await readTextIfPresent(path.join(gitDir, 'commondir'))
  return path.resolve(gitDir, shared?.trimEnd() ?? '')
}
