import type { LocalSiteGitStatus } from '../git/site-git-status.ts'
import type { SiteGitProvider } from '../local-site.ts'
import type { LocalSiteView } from './local-site-view.ts'
import type { LocalSitesState } from './local-sites-state.ts'

export interface LocalSiteCloneRequest {
  /** The name of the folder. */
  siteSlug: string
  name: string
  remoteUrl: string
  branch: string
  provider: SiteGitProvider
  /** Where the folder comes to lie; without it, beside the registry. */
  parentDir?: string
}

export interface LocalSiteCloneOptions {
  cloudSiteId?: string
  /** Asks for a sign-in again where the repository has refused the user. */
  retryAuthentication?: true
}

export type SiteGitPullPhase = 'checking' | 'updating' | 'verifying'

export interface SiteGitPullResult {
  repo: LocalSiteGitStatus
  /** Whether anything came. */
  changed: boolean
  dependenciesPending?: true
}

/** Brings a site of the cloud to this machine, or its copy up to date. */
export async function clone(
  _state: LocalSitesState,
  _request: LocalSiteCloneRequest,
  _options: LocalSiteCloneOptions = {},
): Promise<LocalSiteView> {
  throw new Error('clones of sites are not built yet')
}

export async function gitPull(_state: LocalSitesState, _root: string): Promise<SiteGitPullResult> {
  throw new Error('pulls of sites are not built yet')
}

export async function gitPullProgress(_state: LocalSitesState, _root: string): Promise<SiteGitPullPhase | undefined> {
  throw new Error('pulls of sites are not built yet')
}
