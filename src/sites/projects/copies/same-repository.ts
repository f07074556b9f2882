import { realpath } from 'node:fs/promises'
import { LocalSiteCloneConflictError } from '../../errors.ts'
import { branchIn } from '../../git/answers.ts'
import { gitOutputOrUndefined } from '../../git/runner.ts'
import { sameLocalSiteProjectRoot } from '../../paths.ts'
import type { LocalSiteGitLink, LocalSiteGitRuntime } from '../../site.ts'
import { gitReader } from '../git.ts'

/** Fails where nothing was ever committed. */
export const VERIFY_HEAD = ['rev-parse', '--verify', 'HEAD']

/** Refuses a folder that only seems to be a copy of this repository. */
export async function assertSameRepository(
  git: LocalSiteGitRuntime,
  root: string,
  expected: Pick<LocalSiteGitLink, 'remoteUrl' | 'branch'>,
): Promise<void> {
  const find = (...args: string[]) => gitOutputOrUndefined(git, root, args)
  const folder = await realpath(root)
  const topLevel = await find('rev-parse', '--show-toplevel')
  const isRoot = topLevel !== undefined && sameLocalSiteProjectRoot(await realpath(topLevel), folder)
  if (!isRoot || !sameLocalSiteProjectRoot(folder, root)) {
    throw new LocalSiteCloneConflictError('请选择仓库的真实根目录；子目录或链接目录不能直接关联云端项目。')
  }
  const pushUrl = await find('remote', 'get-url', '--push', '--all', 'origin')
  const branch = branchIn((await find('symbolic-ref', '--quiet', '--short', 'HEAD')) ?? '')
  if (pushUrl !== expected.remoteUrl || branch !== expected.branch) {
    throw new LocalSiteCloneConflictError('保留目录的推送地址或分支与云端项目不一致，请核对后重新拉取。')
  }
  await gitReader(git, root)(VERIFY_HEAD)
}
