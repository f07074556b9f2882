import type { CloudSite, VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { messageOf } from '../../common/message-of.ts'
import type { SiteNeedsIntegrationError } from '../errors.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { LocalSiteView } from '../projects/views.ts'
import type { SiteOwnership, SiteOwnershipScope } from '../sign-in.ts'
import type { LocalSiteGitRuntime } from '../site.ts'
import type { SiteGitAccess } from './membership.ts'

/** With what the wishes of the page are carried out. */
export interface SiteGitParts {
  client: VelquarinSiteGitClient
  sites: LocalSitesService
  ownership: SiteOwnership
  /** Offers the user to have both sides merged, where a pull can't. */
  integration?: {
    invalidateOffers(root: string): void
    offer(failure: SiteNeedsIntegrationError, action: 'pull'): object | Promise<object>
  }
  /** Where copies lie unless the user chooses another folder. */
  sitesDir: string
  gitRuntime(): LocalSiteGitRuntime | undefined
  /** Somebody else may be following a build of that environment. */
  onBuildSubmitted(siteId: string, target: 'CN' | 'US'): void
  pickDirectory(): Promise<string | null>
}

/** One request of the page. */
export interface SiteGitCall {
  parts: SiteGitParts
  scope: SiteOwnershipScope
  access: SiteGitAccess
  /** Aborts when the page no longer waits for the answer. */
  gone: AbortSignal
  reportError(cause: unknown): void
}

type SiteGitErrorCode =
  'unauthorized' | 'failed' | 'unknown-site' | 'unsupported-provider' | 'clone-conflict' | 'not-cloned'

/** Ends a request with what the user is told. */
export class SiteGitRefusal extends Error {
  readonly code: SiteGitErrorCode

  constructor(message: string, code: SiteGitErrorCode = 'failed') {
    super(message)
    this.code = code
  }
}

export function refuseCall(message: string, code?: SiteGitErrorCode): never {
  throw new SiteGitRefusal(message, code)
}

/** For steps whose refusals the user reads as they stand. */
export function orRefuse<Result>(step: () => Result): Result {
  try {
    return step()
  } catch (cause) {
    refuseCall(messageOf(cause))
  }
}

export function errorAnswer(code: SiteGitErrorCode, message: string): object {
  return { status: 'error', code, message }
}

/** What the organisation has in the cloud now. What the user has shown before counts only for these. */
export async function readCloudSites({ parts, scope, access }: SiteGitCall): Promise<CloudSite[]> {
  const sites = await parts.client.listSites()
  access.reconcile(scope, sites)
  return sites
}

export async function findCloudSite(
  call: SiteGitCall,
  siteId: string,
): Promise<{ site: CloudSite; cloudSites: CloudSite[] }> {
  const cloudSites = await readCloudSites(call)
  call.gone.throwIfAborted()
  const site = cloudSites.find((candidate) => candidate.siteId === siteId)
  return site ? { site, cloudSites } : refuseCall('云端站点不存在，或已被移除。请刷新列表后重试。', 'unknown-site')
}

/** The list as it is after the work, or as it was before when it can't be had. */
export async function readAgain({ parts }: SiteGitCall, known: CloudSite[]): Promise<CloudSite[]> {
  return await parts.client.listSites().catch(() => known)
}

/** The user's own copy of a cloud site. */
export async function findCopy({ parts }: SiteGitCall, site: CloudSite): Promise<LocalSiteView | undefined> {
  return (await parts.sites.list()).find(
    ({ directoryExists, git }) =>
      directoryExists !== false &&
      git?.access === 'current' &&
      git.owner?.siteId === site.siteId &&
      git.remoteUrl === site.repoUrl,
  )
}

/** Git, ending with the call's sign-in. */
export function gitRuntimeOf({
  gitRuntime,
  ownership,
}: Pick<SiteGitParts, 'gitRuntime' | 'ownership'>): LocalSiteGitRuntime | undefined {
  const runtime = gitRuntime()
  return runtime && ownership.runtime(runtime)
}
