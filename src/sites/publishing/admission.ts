/*
 * Takes a user through the steps before a cloud site is first copied: invitation, membership
 * check, Git access and choice of folder. Each step looks the site up in the cloud again and keeps
 * its progress in the call's access object. Because the account or repository can change while a
 * step waits, a revision or receipt taken early ties the result to the state it began with.
 * Failures that the user should read end in refuseCall.
 */
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { LocalSiteGitCancelledError, LocalSiteGitTimeoutError } from '../errors.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import {
  findCloudSite,
  findCopy,
  gitRuntimeOf,
  orRefuse,
  readCloudSites,
  refuseCall,
  type SiteGitCall,
} from './call.ts'
import { assertReachable, isPlainRepositoryUrl } from './reachable-repository.ts'
import type { SiteGitWishOf } from './wishes.ts'

type MembershipWish = SiteGitWishOf<'join' | 'check-membership'>

/** Only of this one can accounts become members from here. */
const PROVIDER_WITH_MEMBERS = 'gitcode'

/** How far the user has come with this site. */
export function accessStatus({ access, scope }: SiteGitCall, site: CloudSite): object {
  return { status: 'access-status', siteId: site.siteId, ...access.state(scope, site) }
}

/** Has the repository invite an account. Whether that has become a member is another question. */
export async function joinRepository(
  { siteId, username, accessVersion }: MembershipWish,
  call: SiteGitCall,
): Promise<object> {
  const { parts, scope, access } = call
  // Taken before the first wait, so that assertWanted can notice a change made during the cloud
  // lookup or the invitation.
  const revision = orRefuse(() => access.beginRequest(scope, siteId, accessVersion))
  const { site } = await findCloudSite(call, siteId)
  if (site.provider !== PROVIDER_WITH_MEMBERS) refuseCall('此仓库暂不支持申请加入。', 'unsupported-provider')
  // A blank id counts as none. As refuseCall never returns, the constant is a plain string from
  // here on.
  const repositoryId = site.id.trim() || refuseCall('云端项目缺少仓库配置 ID，暂时无法申请加入。请刷新列表后重试。')
  const assertWanted = () => {
    if (access.isCurrentRevision(scope, siteId, revision)) return
    refuseCall('账户名或加入记录已更改，请重新加入仓库。')
  }
  assertWanted()
  await parts.client.joinRepository(repositoryId, username)
  // The invitation has gone out by now and isn't taken back. This only keeps the page from being
  // told of a request for an account that it no longer means.
  assertWanted()
  return { status: 'join-requested', siteId }
}

/** Asks the code platform whether the account is a member. A page that doesn't wait for the answer has given up. */
export async function checkMembership(
  { siteId, username, accessVersion }: MembershipWish,
  call: SiteGitCall,
): Promise<object> {
  const { scope, access, gone } = call
  const revision = orRefuse(() => access.beginMembershipCheck(scope, siteId, accessVersion))
  const giveUp = () => {
    try {
      access.revoke(scope, siteId, accessVersion)
    } catch {
      // Another account has signed in, which has nothing of this.
    }
  }
  // Listens until the finally block, so a page that leaves during the check loses its access state
  // at once, not when the pending request returns.
  gone.addEventListener('abort', giveUp)
  try {
    const { site } = await findCloudSite(call, siteId)
    const assertWanted = (refusal = '账户名或仓库已变化，请重新检测。') => {
      // Comes first, so that a page that has gone ends with the abort and not with a refusal about
      // changed data.
      gone.throwIfAborted()
      if (!access.isCurrentRevision(scope, siteId, revision)) refuseCall(refusal)
    }
    const member = await findMember(call, { site, username, assertWanted })
    // The membership request took time, so the list is read once more, which also reconciles the
    // access state. If the site's branch went from "main" to "release" meanwhile, the check is
    // refused although the account is a member.
    const now = (await readCloudSites(call)).find((candidate) => candidate.siteId === siteId)
    const changed = '账户名或仓库已变化，请刷新后重新检测。'
    assertWanted(changed)
    if (!now || !isSameRepository(now, site)) refuseCall(changed)
    if (!access.confirmed(scope, site, member, revision)) refuseCall('账户名或仓库已变化，请重新检测。')
    return accessStatus(call, site)
  } finally {
    gone.removeEventListener('abort', giveUp)
    access.finishMembershipCheck(scope, siteId, revision)
  }
}

/** Answers the account's name, as the code platform has it. */
async function findMember(
  { parts, gone }: SiteGitCall,
  { site: { id, provider }, username, assertWanted }: { site: CloudSite; username: string; assertWanted: () => void },
): Promise<string> {
  if (provider !== PROVIDER_WITH_MEMBERS) refuseCall('此仓库暂不支持成员检测。', 'unsupported-provider')
  const repositoryId = id.trim() || refuseCall('云端项目缺少仓库配置 ID，暂时无法检测。请刷新列表后重试。')
  assertWanted()
  const found = await parts.client.checkRepositoryMembership(repositoryId, username, gone)
  assertWanted()
  // Asked before membership, as an unknown account would otherwise be told to accept an
  // invitation.
  if (!found.userExists) refuseCall('账号不存在，请检查账户名是否填写正确。' satisfies Sentence)
  if (!found.repositoryMember) refuseCall('该账号尚未加入仓库，请前往确认邀请后重新检测。' satisfies Sentence)
  // Compared exactly, including case: "Alice" in the answer doesn't confirm "alice".
  if (found.username !== username) refuseCall('成员检测的账户名不匹配，请重新检测。')
  return found.username
}

function isSameRepository(one: CloudSite, other: CloudSite): boolean {
  // An optional field that is undefined on both sides counts as equal.
  return (['id', 'provider', 'repoUrl', 'branch'] as const).every((name) => one[name] === other[name])
}

/** Has Git reach the repository, for which the user may have to sign in. */
export async function verifyAccess(siteId: string, call: SiteGitCall): Promise<object> {
  const { parts, scope, access, gone } = call
  const { site } = await findCloudSite(call, siteId)
  const { id, provider, repoUrl } = site
  if (provider !== PROVIDER_WITH_MEMBERS || !id.trim()) {
    refuseCall('此仓库暂不支持 Git 访问验证，请刷新列表后重试。')
  }
  const runtime = gitRuntimeOf(parts) ?? refuseCall('Git 运行环境暂不可用。')
  const url = URL.parse(repoUrl) ?? refuseCall('仓库地址无效。')
  if (!isPlainRepositoryUrl(url)) refuseCall('仓库地址必须是未包含凭据的 HTTPS 地址。')

  // Begun only after the checks that can refuse, since the finally block that finishes the receipt
  // covers nothing above it.
  const receipt = orRefuse(() => access.begin(scope, site))
  try {
    await assertReachable(runtime, { repoUrl, signal: gone })
    // Read for its side effect: it reconciles the access state with the current list before the
    // proof is recorded. A failure here also counts as a failed verification.
    await readCloudSites(call)
    gone.throwIfAborted()
    access.verified(scope, site, receipt)
    return accessStatus(call, site)
  } catch (cause) {
    refuseCall(verificationFailure(cause))
  } finally {
    access.finish(receipt)
  }
}

function verificationFailure(cause: unknown): string {
  if (cause instanceof LocalSiteGitCancelledError) return '已取消 Git 访问验证。'
  if (cause instanceof LocalSiteGitTimeoutError) return 'Git 访问验证超时，请检查授权窗口或网络后重试。'
  return localSiteGitFailureHint(cause) ?? 'Git 访问验证失败，请确认仓库权限和网络后重试。'
}

/** Asks the user where the first copy is to lie. For a copy that is there, the folder is only answered. */
export async function chooseParentDirectory(siteId: string, call: SiteGitCall): Promise<object> {
  const { parts, scope, access, gone } = call
  const revision = orRefuse(() => {
    // Has to precede the clearing: when it throws, the folder chosen earlier stays as it is.
    access.assertDownloadIdle(scope, siteId)
    return access.clearSiteDirectory(scope, siteId)
  })
  const { site } = await findCloudSite(call, siteId)
  const hasCopy = (await findCopy(call, site)) !== undefined
  // Called before and after the dialog. An existing copy needs no proof of access, but a page that
  // has gone ends the request in either case.
  const isReady = () => {
    gone.throwIfAborted()
    return hasCopy || access.ready(scope, site)
  }
  if (!isReady()) refuseCall('请先确认已加入仓库并通过 Git 访问验证，再选择文件夹。')
  const directory = await parts.pickDirectory()
  // The dialog can stay open for long, so the proof may have lapsed. A cancelled dialog gives null
  // and isn't refused, as nothing would be recorded.
  if (!isReady() && directory !== null) refuseCall('Git 访问验证已失效，请重新验证后选择文件夹。')
  if (directory !== null && !hasCopy) access.selectDirectory(scope, site, directory, revision)
  return { status: 'directory', directory }
}
