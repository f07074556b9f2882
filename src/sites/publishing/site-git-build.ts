/*
 * Publishes the local copy of a cloud site to the chosen target, then answers with the build and
 * the sites read again. It needs the cloud site, a git runtime and a copy, in that order. An
 * outcome other than `published` goes to the page as it is.
 */
import { VelquarinSiteGitError } from 'kvr-plugin-velquarin-provider'
import { localSiteGitFailureHint } from '../git/site-git-failures.ts'
import { LocalSiteGitOutputLimitError } from '../site-errors.ts'
import { findCloudSite, findCopy, gitRuntimeOf, readAgain, refuseCall, type SiteGitCall } from './site-git-call.ts'
import { outputLimitAnswer } from './site-git-maintain.ts'
import type { SiteGitWishOf } from './site-git-wishes.ts'
import { publishSiteRoot, type SitePublishOutcome } from './site-publish.ts'

/** Has the cloud build what the user's copy of the site has, or what lies in the cloud. */
export async function buildSite(wish: SiteGitWishOf<'build'>, call: SiteGitCall): Promise<object> {
  const { parts, scope } = call
  const { siteId, target, source, confirmation } = wish
  const { site, cloudSites } = await findCloudSite(call, siteId)
  const runtime = gitRuntimeOf(parts)
  if (!runtime) refuseCall('站点尚未拉取到本地，请先点击“拉取”完成拉取后再构建。', 'not-cloned')
  // Any failure to find the copy counts as having none.
  const copy = await findCopy(call, site).catch(() => undefined)
  if (!copy) refuseCall('请先从网站列表关联或拉取这个仓库，再发布。', 'not-cloned')
  let outcome: SitePublishOutcome
  try {
    const publishing = { client: parts.client, sites: parts.sites, gitRuntime: () => runtime }
    outcome = await publishSiteRoot(publishing, copy.root, target, source, confirmation)
  } catch (cause) {
    // Goes first, so that a lost sign-in takes precedence over whatever git failure came with it.
    scope.assertCurrent()
    if (cause instanceof VelquarinSiteGitError) throw cause
    if (cause instanceof LocalSiteGitOutputLimitError) return outputLimitAnswer(cause, copy.root)
    refuseCall(localSiteGitFailureHint(cause) ?? '无法确认仓库和远端状态，请检查网络与仓库后重试发布。')
  }
  if (outcome.status !== 'published') return outcome
  // Called before the next steps, which may throw: the build is submitted even if the page never
  // gets this answer.
  parts.onBuildSubmitted(siteId, target)
  const { commitSha, build } = outcome
  const sites = await readAgain(call, cloudSites)
  scope.assertCurrent()
  return { status: 'built', siteId, target, commitSha, build, sites }
}
