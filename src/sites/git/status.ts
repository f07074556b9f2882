import { LocalSitePublishChoiceError } from '../errors.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteGitRuntime, SiteGitProvider } from '../site.ts'
import { branchIn, countsOf, listedCommit } from './answers.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from './credentials.ts'
import { refuse } from './refuse.ts'
import { gitOutputOrUndefined, runLocalSiteGit } from './runner.ts'
import { assertNoSiteGitOperation } from './unfinished-operation.ts'

/** How a copy stands to the branch that it follows. */
export interface LocalSiteGitStatus {
  root: string
  branch: string
  remoteUrl: string
  provider: SiteGitProvider
  /** Absent before the first commit. */
  head?: string
  upstream?: string
  /** Commits that the cloud lacks. */
  ahead: number
  /** Commits that this copy lacks. */
  behind: number
  /** Changed files; a new folder counts as one. */
  changed: number
  /** Whether there is an upstream. */
  tracking: boolean
  /** In milliseconds since the epoch. */
  checkedAt: number
  updateAvailable: boolean
  diverged: boolean
}

/** Asks the cloud only when told to refresh. */
export async function readLocalSiteGitStatus(
  runtime: LocalSiteGitRuntime,
  { root, git }: Pick<LocalSite, 'root'> & { git: LocalSiteGitLink },
  { refresh = false }: { refresh?: boolean } = {},
): Promise<LocalSiteGitStatus> {
  const { read, reach } = gitIn(runtime, root)
  if (refresh) await reach(['fetch', '--recurse-submodules=no', '--prune', 'origin', `refs/heads/${git.branch}`])
  const find = (...args: string[]) => gitOutputOrUndefined(runtime, root, args)
  const [branch = git.branch, head, upstream, status] = await Promise.all([
    find('rev-parse', '--abbrev-ref', 'HEAD'),
    find('rev-parse', '--verify', 'HEAD'),
    find('rev-parse', '--verify', '--quiet', '@{upstream}'),
    read(['status', '--porcelain=v1', '--untracked-files=normal']),
  ])
  const counts = upstream && (await find('rev-list', '--left-right', '--count', '@{upstream}...HEAD'))
  const [behind = 0, ahead = 0] = (counts ?? '').split(/\s+/).map((count) => Number.parseInt(count, 10) || 0)
  return {
    root,
    branch: branchIn(branch),
    remoteUrl: git.remoteUrl,
    provider: git.provider,
    head,
    upstream,
    ahead,
    behind,
    changed: linesOf(status).length,
    tracking: upstream !== undefined,
    checkedAt: Date.now(),
    updateAvailable: behind > 0,
    diverged: ahead > 0 && behind > 0,
  }
}

export type SiteGitAction = 'start' | 'pull' | 'save' | 'publish'

/**
 * Refuses an action that the state of the repository does not allow. For a publication it answers the commit to build,
 * which this copy and the cloud have in common. `branch` and `remoteUrl` are those that the copy is registered with.
 */
export async function assertLocalSiteGitWorkflow(
  runtime: LocalSiteGitRuntime,
  root: string,
  action: 'publish',
  branch?: string,
  remoteUrl?: string,
): Promise<string>
export async function assertLocalSiteGitWorkflow(
  runtime: LocalSiteGitRuntime,
  root: string,
  action: SiteGitAction,
  branch?: string,
  remoteUrl?: string,
): Promise<string | undefined>
export async function assertLocalSiteGitWorkflow(
  runtime: LocalSiteGitRuntime,
  root: string,
  action: SiteGitAction,
  branch?: string,
  remoteUrl?: string,
): Promise<string | undefined> {
  const git = gitIn(runtime, root)
  const status = await assertSettled(git, action)
  if (action === 'start' || action === 'pull') return undefined
  if (remoteUrl !== undefined && (await originOf(git)) !== remoteUrl) refuse(OTHER_ORIGIN)
  const current = await currentBranch(git)
  if (!current || /^-|[\r\n\0]/.test(current) || (branch !== undefined && current !== branch)) {
    refuse('当前分支与云端发布分支不一致，请先核对分支。')
  }
  if (action === 'publish') return await publishableCommit(git, current, status)
  await assertDestination(git, current, remoteUrl)
  await assertNothingNewInCloud(git, current)
  // The cloud may have taken long to answer.
  await assertSettled(git, 'start')
  await assertDestination(git, current, remoteUrl)
  return undefined
}

/** The newest commit of the cloud's branch, as the cloud itself says. */
export async function readLocalSiteCloudCommit(
  runtime: LocalSiteGitRuntime,
  root: string,
  branch: string,
  remoteUrl: string,
): Promise<string> {
  if (!branch || /^-|[\s\0]/.test(branch)) refuse('无法确认云端发布分支，请刷新站点信息后重试。')
  const git = gitIn(runtime, root)
  const ref = `refs/heads/${branch}`
  await git.read(['check-ref-format', ref])
  const assertOrigin = async () => void ((await originOf(git)) === remoteUrl || refuse(OTHER_ORIGIN))
  await assertOrigin()
  const listed = await git.reach(['ls-remote', '--heads', '--', remoteUrl, ref], { requireCompleteOutput: true })
  const commit = listedCommit(listed, ref)
  if (!commit) refuse('云端发布分支没有可用提交。请先保存云端，或确认仓库和分支是否存在。')
  await assertOrigin()
  return commit
}

const OTHER_ORIGIN = '本地 origin 与云端站点仓库不一致，请先核对仓库关联。'
const READ_STATUS = ['status', '--porcelain=v1', '--untracked-files=normal']
const CONFLICT = /^(?:DD|AU|UD|UA|DU|AA|UU) /

type Git = ReturnType<typeof gitIn>

/** Git in one folder: `read` for what it holds, `reach` for what the cloud holds. Neither shows a window. */
function gitIn(runtime: LocalSiteGitRuntime, root: string) {
  const inRoot = ['-C', root]
  return {
    read: (args: string[]) =>
      runLocalSiteGit(runtime, [...inRoot, ...args], root, { interactive: false, requireCompleteOutput: true }),
    reach: (args: string[], options: { requireCompleteOutput?: boolean } = {}) =>
      runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, ...inRoot, ...args], root, {
        interactive: false,
        ...options,
      }),
  }
}

/** Answers the status, from before the other checks. */
async function assertSettled({ read }: Git, action: SiteGitAction): Promise<string> {
  const status = await read(READ_STATUS)
  const lines = linesOf(status)
  if (action === 'publish' && lines.length) throw new LocalSitePublishChoiceError('本地有尚未保存到云端的改动。')
  if (lines.some((line) => CONFLICT.test(line))) {
    refuse('存在尚未解决的合并冲突。请在项目中逐个核对并解决冲突、完成合并，再重新检查；当前未拉取、保存或发布。')
  }
  await assertNoSiteGitOperation(read)
  if (action === 'pull' && lines.length) {
    refuse('本地有未提交改动。请先检查并保存改动，再重新拉取；桌面端不会自动暂存、覆盖或丢弃文件。')
  }
  return status
}

/** Refuses when a push would not lead to the site's own repository and branch. */
async function assertDestination(git: Git, current: string, remoteUrl: string | undefined): Promise<void> {
  if (remoteUrl !== undefined) {
    const pushUrls = async () => (await git.read(['remote', 'get-url', '--push', '--all', 'origin'])).trim()
    if ((await originOf(git)) !== remoteUrl || (await pushUrls()) !== remoteUrl) {
      refuse('本地 origin 或推送地址与云端站点仓库不一致，请先核对仓库关联再保存。')
    }
  }
  if ((await currentBranch(git)) !== current) refuse('检查期间分支发生变化，请重新检查后保存。')
  const ref = `refs/heads/${current}`
  const format = '--format=%(upstream:remotename)%09%(upstream:remoteref)'
  const upstream = (await git.read(['for-each-ref', format, ref])).trim()
  if (upstream && upstream !== `origin\t${ref}`) {
    refuse('当前分支的跟踪目标与云端站点分支不一致，请先核对后保存。')
  }
}

async function assertNothingNewInCloud({ read, reach }: Git, current: string): Promise<void> {
  const ref = `refs/heads/${current}`
  await reach(['fetch', '--recurse-submodules=no', '--no-tags', 'origin', ref])
  const listed = await reach(['ls-remote', '--heads', 'origin', ref], { requireCompleteOutput: true })
  const cloud = listedCommit(listed, ref)
  if (!cloud) refuse('无法确认云端分支，请先核对仓库和分支再保存。')
  const counts = countsOf(await read(['rev-list', '--left-right', '--count', `HEAD...${cloud}`]))
  if (!counts) refuse('无法确认本地和远端提交关系，请重新检查后保存。')
  if (counts.right > 0) {
    refuse('云端有新提交或分支已分叉。请先核对并处理本地改动、完成拉取，再保存云端；不会自动解决语义冲突。')
  }
}

async function publishableCommit({ read, reach }: Git, current: string, status: string): Promise<string> {
  const readHead = async () => (await read(['rev-parse', '--verify', 'HEAD'])).trim()
  const head = await readHead()
  const [cloud] = (await reach(['ls-remote', '--heads', 'origin', `refs/heads/${current}`])).trim().split(/\s+/)
  if (!head || head !== cloud) {
    await reach(['fetch', '--recurse-submodules=no', '--no-tags', 'origin', `refs/heads/${current}`])
    const counts = countsOf(await read(['rev-list', '--left-right', '--count', 'HEAD...FETCH_HEAD']))
    if (!counts) refuse('无法确认本地和远端提交关系，请重新检查后发布。')
    const { left, right } = counts
    if (left && right) throw new LocalSitePublishChoiceError('本地和云端都有新的提交。')
    throw new LocalSitePublishChoiceError(left ? '本地提交尚未推送到云端。' : '云端有本地尚未拉取的新提交。')
  }
  if ((await read(READ_STATUS)) !== status || (await readHead()) !== head) {
    refuse('检查期间本地代码发生变化，请重新检查后发布。')
  }
  return head
}

async function originOf({ read }: Git): Promise<string> {
  return (await read(['remote', 'get-url', 'origin'])).trim()
}

async function currentBranch({ read }: Git): Promise<string> {
  return branchIn(await read(['symbolic-ref', '--quiet', '--short', 'HEAD']))
}

function linesOf(text: string): string[] {
  return text.split(/\r?\n/).filter(Boolean)
}
