/*
 * Publishes a cloud site from the user's linked copy. It finds the site and the copy, lets
 * publishSiteRoot do the work through a guarded view of the sites, and turns the result into an
 * answer for the page. An outcome other than "published" is passed on unchanged.
 */
import { type CloudSite, VelquarinSiteGitError } from 'kvr-plugin-velquarin-provider'
import { LocalSiteGitOutputLimitError } from '../errors.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import { refuse } from '../git/refuse.ts'
import { findCloudSite, findCopy, gitRuntimeOf, readAgain, refuseCall, type SiteGitCall } from './call.ts'
import { outputLimitAnswer } from './download.ts'
import { isSameSite, publishSiteRoot, type SitePublishOutcome, type SitePublishParts } from './publish.ts'
import type { SiteGitWishOf } from './wishes.ts'

/** Has the cloud build what the user's copy of the site has, or what lies in the cloud. */
export async function buildSite(wish: SiteGitWishOf<'build'>, call: SiteGitCall): Promise<object> {
  const { parts } = call
  const { siteId, target, source, confirmation } = wish
  const { site, cloudSites } = await findCloudSite(call, siteId)
  const runtime = gitRuntimeOf(parts)
  if (!runtime) refuseCall('站点尚未拉取到本地，请先点击“拉取”完成拉取后再构建。', 'not-cloned')
  // A failed listing is treated like a missing copy, so both end as "not-cloned".
  const copy = await findCopy(call, site).catch(() => undefined)
  if (!copy) refuseCall('请先从网站列表关联或拉取这个仓库，再发布。', 'not-cloned')
  let outcome: SitePublishOutcome
  try {
    const publishing = { client: parts.client, sites: onlyFor(site, parts.sites), gitRuntime: () => runtime }
    outcome = await publishSiteRoot(publishing, copy.root, target, source, confirmation)
  } catch (cause) {
    // Has to stay ahead of the general refusal below, which would replace this error with a Git
    // hint.
    if (cause instanceof VelquarinSiteGitError) throw cause
    if (cause instanceof LocalSiteGitOutputLimitError) return outputLimitAnswer(cause, copy.root)
    refuseCall(localSiteGitFailureHint(cause) ?? '无法确认仓库和远端状态，请检查网络与仓库后重试发布。')
  }
  if (outcome.status !== 'published') return outcome
  parts.onBuildSubmitted(siteId, target)
  const { commitSha, build } = outcome
  // The build is already submitted, so a failing list must not look like a failed build: readAgain
  // then answers the list from before.
  return { status: 'built', siteId, target, commitSha, build, sites: await readAgain(call, cloudSites) }
}

/** The copy may have been linked to another site since the user chose this one. */
function onlyFor(site: CloudSite, sites: SitePublishParts['sites']): SitePublishParts['sites'] {
  return {
    isGitSaving: (root) => sites.isGitSaving(root),
    withPublishAccess: (root, operation) =>
      sites.withPublishAccess(root, async (scope, now, branch) => {
        // Compares the link handed over when access is granted, not the one findCopy saw, and does
        // so before the operation runs.
        if (!isSameSite(now, site)) refuse('站点关联已变化，请重新检查后发布。')
        return await operation(scope, now, branch)
      }),
  }
}
