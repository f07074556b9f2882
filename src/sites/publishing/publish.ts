import type { CloudSite, SiteBuildReceipt, VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { LocalSitePublishChoiceError } from '../errors.ts'
import { refuse } from '../git/refuse.ts'
import { assertLocalSiteGitWorkflow, readLocalSiteCloudCommit } from '../git/status.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { LocalSiteGitRuntime } from '../site.ts'
import { checkSitePublication, publicationNeedsReview, type SitePublicationCheck } from './check.ts'

/** "US" is the one for visitors abroad. */
export type SitePublishTarget = 'CN' | 'US'

/** The newest commit in the cloud; without it, what this copy and the cloud have in common. */
export type SitePublishSource = 'cloud'

export type SitePublishOutcome =
  | { status: 'published'; cloudSiteId: string; target: SitePublishTarget; commitSha: string; build: SiteBuildReceipt }
  /** The user has to see this first. */
  | { status: 'publish-check'; check: SitePublicationCheck }
  /** This copy can't be published as it is, but what lies in the cloud can. */
  | { status: 'publish-choice'; message: string }
  | { status: 'not-cloned' }

export interface SitePublishParts {
  client: Pick<VelquarinSiteGitClient, 'triggerBuild' | 'publishMemberConfig' | 'publishDisplayEmail'>
  sites: Pick<LocalSitesService, 'withPublishAccess' | 'isGitSaving'>
  /** Bound to the account that publishes. */
  gitRuntime: () => LocalSiteGitRuntime | undefined
}

/** Has the cloud build one commit of the site. `confirmation` is that of the check which the user has accepted. */
export async function publishSiteRoot(
  { client, sites, gitRuntime }: SitePublishParts,
  root: string,
  target: SitePublishTarget,
  source?: SitePublishSource,
  confirmation?: string,
): Promise<SitePublishOutcome> {
  const assertSaved = () => {
    if (sites.isGitSaving(root)) refuse('保存云端任务仍在执行，请等待右侧会话确认推送成功后再发布。')
  }
  return await sites.withPublishAccess(root, async (_scope, site, branch) => {
    assertSaved()
    const runtime = gitRuntime()
    if (!runtime) return { status: 'not-cloned' }
    const cloudBranch = site.branch ?? branch
    let commitSha: string
    try {
      commitSha =
        source === 'cloud'
          ? await readLocalSiteCloudCommit(runtime, root, cloudBranch, site.repoUrl)
          : await assertLocalSiteGitWorkflow(runtime, root, 'publish', cloudBranch, site.repoUrl)
    } catch (failure) {
      if (!(failure instanceof LocalSitePublishChoiceError)) throw failure
      return { status: 'publish-choice', message: failure.message }
    }
    if (target === 'US') {
      const check = await checkSitePublication(runtime, client, root, commitSha, site.repoUrl)
      if (publicationNeedsReview(check, confirmation)) return { status: 'publish-check', check }
    }
    assertSaved()
    // All of that took its time, and a build can't be taken back.
    const build = await sites.withPublishAccess(root, async (_scope, now, branchNow) => {
      if (!isSameSite(now, site) || branchNow !== branch) refuse('站点关联已变化，请重新检查后发布。')
      assertSaved()
      return await client.triggerBuild(site.siteId, commitSha, target)
    })
    return { status: 'published', cloudSiteId: site.siteId, target, commitSha, build }
  })
}

/** The cloud site of a copy, when it is the user's. */
export async function resolveCloudSiteForRoot(
  { sites }: { sites: Pick<LocalSitesService, 'withPublishAccess'> },
  root: string,
): Promise<CloudSite | undefined> {
  return await sites.withPublishAccess(root, async (_scope, site) => site).catch(() => undefined)
}

/** Whether both stand for one site in one repository and branch. */
export function isSameSite(one: SiteIdentity, other: SiteIdentity): boolean {
  return one.siteId === other.siteId && one.repoUrl === other.repoUrl && one.branch === other.branch
}

type SiteIdentity = Pick<CloudSite, 'siteId' | 'repoUrl' | 'branch'>
