import { createHash } from 'node:crypto'
import { LocalSiteGitWorkflowError } from '../errors.ts'
import type { LocalSiteGitStatus } from './status.ts'
import { type RunGit, readSiteGitOperation, type SiteGitOperation } from './unfinished-operation.ts'
import { changedPaths, hashFiles, statusEntries } from './work-tree/worktree-snapshot.ts'

export interface SiteGitWorkState {
  /** Paths that are not merged, with the stages that the index has of them. */
  conflicts: { path: string; stages: number[] }[]
  /** All that differs from the last commit, by its present name. */
  dirtyFiles: string[]
  /** Those of them that are no conflicts and not, or not fully, in the index. */
  unrelatedChanges: string[]
  operation?: SiteGitOperation
  /** Another one as soon as anything in the repository or its work tree has changed. */
  fingerprint: string
}

/** What a merge of this copy and the cloud is planned on, and its result is compared with. */
export interface SiteIntegrationSnapshot extends LocalSiteGitStatus {
  workState: SiteGitWorkState
}

/** `run` has to fail where output is incomplete. Without the content of files, the fingerprint only covers their names. */
export async function readSiteGitWorkState(
  root: string,
  run: RunGit,
  includeContent = true,
): Promise<SiteGitWorkState> {
  const status = await run(['status', '--porcelain=v1', '-z', '--untracked-files=all'])
  const unmerged = await run(['ls-files', '--unmerged', '-z'])
  const conflicts = unmergedStages(unmerged)
  const entries = [...statusEntries(status)]
  const isUnrelated = ({ letters, path }: (typeof entries)[number]) =>
    !conflicts.has(path) && (letters === '??' || letters[1] !== ' ')
  const operation = await readSiteGitOperation(run)
  const head = await run(['rev-parse', '--verify', 'HEAD'])
  const fingerprint = createHash('sha256').update(head).update(status).update(unmerged)
  if (includeContent) {
    // What is staged may be in no file any more. Its hash says enough of it.
    fingerprint.update(
      await run(['diff-index', '--cached', '--raw', '--no-abbrev', '--no-renames', '-z', 'HEAD', '--']),
    )
    fingerprint.update(await hashFiles(root, changedPaths(status), run))
  }
  fingerprint.update(JSON.stringify(operation ?? null))
  return {
    conflicts: [...conflicts].map(([path, stages]) => ({ path, stages })),
    dirtyFiles: entries.map(({ path }) => path),
    unrelatedChanges: entries.filter(isUnrelated).map(({ path }) => path),
    operation,
    fingerprint: fingerprint.digest('hex'),
  }
}

/** Whether there is something to merge, so that an agent's help with it may be offered. */
export function hasSiteIntegrationWork({
  diverged,
  behind,
  workState: { conflicts, dirtyFiles, operation },
}: Pick<SiteIntegrationSnapshot, 'diverged' | 'behind' | 'workState'>): boolean {
  return (
    diverged ||
    (behind > 0 && dirtyFiles.length > 0) ||
    conflicts.length > 0 ||
    operation?.kind === 'merge' ||
    operation?.kind === 'rebase'
  )
}

function unmergedStages(unmerged: string): Map<string, number[]> {
  const conflicts = new Map<string, number[]>()
  for (const entry of unmerged.split('\0').filter(Boolean)) {
    const [, stage, path] = /^\d+ [0-9a-f]+ ([123])\t(.+)$/is.exec(entry) ?? []
    if (!stage || !path) throw new LocalSiteGitWorkflowError('无法完整读取未合并索引，请重新检查。')
    conflicts.set(path, [...(conflicts.get(path) ?? []), Number(stage)])
  }
  return conflicts
}
