import path from 'node:path'
import { readTextIfPresent } from '../../common/regular-file.ts'
import { isAbsoluteHostPath } from '../paths.ts'
import { lineOf } from './answers.ts'
import { isPresent } from './folder-identity.ts'
import { refuse } from './refuse.ts'
import type { LocalSiteGitRunOptions } from './runner.ts'

/** Runs one Git command in the repository. */
export type RunGit = (
  args: string[],
  options?: Pick<LocalSiteGitRunOptions, 'stdin' | 'mayDiffer' | 'indexFile'>,
) => Promise<string>

/** Something that Git has begun in a repository and not ended. */
export interface SiteGitOperation {
  kind: 'rebase' | 'merge' | 'cherry-pick' | 'revert'
  /** Of a rebase, as are all but the target. */
  branch?: string
  originalHead?: string
  /** What is taken in; of several heads each on a line. */
  targetHead?: string
  step?: string
  total?: string
}

const REBASES = {
  'rebase-merge': { step: 'msgnum', total: 'end' },
  'rebase-apply': { step: 'next', total: 'last' },
}
const HEADS = { MERGE_HEAD: 'merge', CHERRY_PICK_HEAD: 'cherry-pick', REVERT_HEAD: 'revert' } as const

export async function readSiteGitOperation(run: RunGit): Promise<SiteGitOperation | undefined> {
  const gitDir = (await readGitDir(run)) || refuse('无法读取 Git 操作路径。')
  const find = (name: string) => findIn(gitDir, name)
  for (const [name, { step, total }] of Object.entries(REBASES)) {
    const folder = await find(name)
    if (!folder) continue
    const [head, originalHead, targetHead, at, end] = await Promise.all(
      ['head-name', 'orig-head', 'onto', step, total].map((file) => readTrimmed(path.join(folder, file))),
    )
    return {
      kind: 'rebase',
      branch: head?.replace(/^refs\/heads\//, ''),
      originalHead,
      targetHead,
      step: at,
      total: end,
    }
  }
  for (const [name, kind] of Object.entries(HEADS)) {
    const file = await find(name)
    if (file) return { kind, targetHead: await readTrimmed(file) }
  }
  return undefined
}

/** Refuses in the middle of anything, without a look at what it is. */
export async function assertNoSiteGitOperation(run: RunGit): Promise<void> {
  const gitDir = (await readGitDir(run)) || refuse('无法确认仓库操作状态，请重新检查。')
  for (const name of [...Object.keys(HEADS), ...Object.keys(REBASES)]) {
    if (await findIn(gitDir, name)) {
      refuse('仓库还有未完成的合并或变基。请先完成或自行取消该操作，再重新检查。')
    }
  }
}

/** The repository itself. */
export async function readGitDir(run: RunGit): Promise<string> {
  return lineOf(await run(['rev-parse', '--absolute-git-dir']))
}

/** Where something of the repository lies, or would lie. */
export async function gitPath(root: string, run: RunGit, name: string): Promise<string | undefined> {
  const answer = lineOf(await run(['rev-parse', '--git-path', name]))
  return answer && (isAbsoluteHostPath(answer) ? answer : path.join(root, answer))
}

/** Nothing where nothing is. */
async function findIn(gitDir: string, name: string): Promise<string | undefined> {
  const file = path.join(gitDir, name)
  return (await isPresent(file)) ? file : undefined
}

async function readTrimmed(file: string): Promise<string | undefined> {
  return (await readTextIfPresent(file))?.trim() || undefined
}
