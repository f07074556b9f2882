import { ADDED_FILES } from '../../own-files.ts'
import { lineOf } from '../answers.ts'
import type { RunGit } from '../unfinished-operation.ts'
import type { Ground } from './refused-saves.ts'

// Whoever gets a commit gets all that has led to it. Agents may have committed what people have added to messages with all the
// rest, and it would be in the cloud for good, however soon it has left the site.

/** The same ground, without such files in what the cloud lacks of it. */
export async function groundWithoutAddedFiles(
  run: RunGit,
  { parents, known }: Pick<Ground, 'parents' | 'known'>,
  remote: string,
): Promise<Ground> {
  const clean = new Map<string, string>()
  for (const parent of parents) clean.set(parent, await withoutAddedFiles(run, parent, remote))
  const cleanKnown = clean.get(known)!
  return {
    parents: [...clean.values()],
    known: cleanKnown,
    tree: lineOf(await run(['rev-parse', `${cleanKnown}^{tree}`])),
  }
}

/**
 * Makes the commits anew that the cloud lacks, without such files: their authors, dates and messages stay. Answers the last
 * one, which is the same where there was nothing to leave out.
 */
export async function withoutAddedFiles(run: RunGit, head: string, cloudHead?: string): Promise<string> {
  const unsent = cloudHead ? [head, `^${cloudHead}`] : [head]
  if (!(await run(['rev-list', '--max-count=1', '--full-history', ...unsent, '--', ADDED_FILES]))) return head
  const order = ['--reverse', '--topo-order']
  const log = await run(['log', '-z', ...order, '--no-show-signature', '--date=raw', `--format=${FIELDS}`, ...unsent])
  const marks = new Map<string, string>()
  const input = log.split('\0').flatMap((entry) => {
    if (!entry) return []
    const [ids = '', author, committer, ...lines] = entry.split('\n')
    const [id = '', tree, ...parents] = ids.trimEnd().split(' ')
    const message = lines.join('\n')
    const mark = `:${marks.size + 1}`
    marks.set(id, mark)
    return [
      `reset ${SCRATCH}`,
      `commit ${SCRATCH}`,
      `mark ${mark}`,
      `author ${author}`,
      `committer ${committer}`,
      `data ${Buffer.byteLength(message)}`,
      message,
      ...parents.map((parent, index) => `${index ? 'merge' : 'from'} ${marks.get(parent) ?? parent}`),
      `M 040000 ${tree} ""`,
      `D ${ADDED_FILES.slice(0, -1)}`,
    ]
  })
  // Without a commit in the end, the name is never written.
  input.push(`get-mark ${marks.get(head)}`, `reset ${SCRATCH}`, `from ${'0'.repeat(head.length)}`, '')
  return lineOf(await run(['fast-import', '--quiet'], { stdin: input.join('\n') }))
}

const FIELDS = ['%H %T %P', '%an <%ae> %ad', '%cn <%ce> %cd', '%B'].join('%n')

/** Git only makes commits for a branch. */
const SCRATCH = 'refs/vlq-clean'
