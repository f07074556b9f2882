import { SiteUploadRefusedError } from '../../errors.ts'
import { lineOf } from '../answers.ts'
import { pathsIn } from '../listed-paths.ts'
import type { RunGit } from '../unfinished-operation.ts'

// A file that the code platform refuses stays in the commit that has brought it, however long it has been gone from the
// site. So what the application itself has committed is replaced then, and only that.

const REFUSED = 'refs/vlq-refused/'
const MERGED = 'refs/vlq-merged/'

/** In the log of the branch, for each commit of a save. */
export const SAVE_NOTE = 'desktop: save to cloud'

/** Keeps the commit for good: soon nothing else may lead to it. */
export async function keepRefused(run: RunGit, commitSha: string): Promise<void> {
  await run(['update-ref', REFUSED + commitSha, commitSha])
}

/** Says that the application merges this commit of the cloud, whoever ends that. */
export async function noteMerged(run: RunGit, commitSha: string): Promise<void> {
  await run(['update-ref', MERGED + commitSha, commitSha])
}

/** On what the next commit is to build. */
export interface Ground {
  parents: string[]
  /** The commit since which its message tells the changes, and the tree of that commit. */
  known: string
  tree: string
}

/**
 * Nothing but where the branch ends in saves that were refused, and that have something which `tree` no longer has. `remote`
 * is the newest commit of the cloud, and part of the branch.
 */
export async function groundBelowRefused(
  run: RunGit,
  branch: string,
  { head, tree, remote }: { head: string; tree: string; remote: string },
): Promise<Ground | undefined> {
  const refused = await commitsUnder(run, REFUSED)
  if (!refused.size) return undefined
  const log = linesOf(await run(['log', '--walk-reflogs', '--format=%H %gs', `refs/heads/${branch}`]))
  const merged = await commitsUnder(run, MERGED)
  const isOwn = (commit: string, other = '') => log.includes(`${commit} ${SAVE_NOTE}`) || merged.has(other)
  let base = head
  let isRefused = false
  for (const entry of linesOf(await run(['rev-list', '--first-parent', '--parents', head, `^${remote}`]))) {
    const [commit = '', parent = '', other] = entry.split(' ')
    if (!isOwn(commit, other)) break
    isRefused ||= refused.has(commit)
    base = parent
  }
  if (!isRefused) return undefined
  if (!(await hasMore(run, `${base}..${head}`, tree))) return undefined
  const parents = linesOf(await run(['merge-base', '--independent', base, remote]))
  const known = parents.includes(remote) ? remote : base
  return { parents, known, tree: lineOf(await run(['rev-parse', `${known}^{tree}`])) }
}

/** Platforms may name a file by what Git calls its content. Then its own name takes that place. */
export async function withFileNames(
  run: RunGit,
  failure: SiteUploadRefusedError,
  sent: string[],
): Promise<SiteUploadRefusedError> {
  const { reason } = failure
  if (!CONTENT_ID.test(reason)) return failure
  const objects = linesOf(await run(['rev-list', '--objects', ...sent]).catch(() => ''))
  const names = new Map(objects.map((line) => [line.split(' ', 1)[0]!, line.slice(line.indexOf(' ') + 1)]))
  return new SiteUploadRefusedError(reason.replace(CONTENT_ID, (id) => names.get(id) ?? id))
}

const CONTENT_ID = /\b(?:[0-9a-f]{64}|[0-9a-f]{40})\b/g

/** Whether any of these commits has brought something that is not in the tree. */
async function hasMore(run: RunGit, commits: string, tree: string): Promise<boolean> {
  const kept = new Set(pathsIn(await run(['ls-tree', '-r', '-z', tree])).map((entry) => entry.split(/[ \t]/)[2]))
  const changes = ['--first-parent', '-m', '--raw', '--no-abbrev', '--no-renames', '--format=', '-z']
  const brought = [...(await run(['log', ...changes, commits])).matchAll(/:\d+ \d+ \w+ (\w+) [AMT]\0/g)]
  return brought.some(([, content]) => !kept.has(content))
}

async function commitsUnder(run: RunGit, place: string): Promise<Set<string>> {
  return new Set(linesOf(await run(['for-each-ref', '--format=%(objectname)', place])))
}

function linesOf(answer: string): string[] {
  return answer.split('\n').filter(Boolean)
}
