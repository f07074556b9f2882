import type { SiteGitWorkState, SiteIntegrationSnapshot } from '../git/site-git-state.ts'
import type { LocalSiteGitStatus, SiteGitAction } from '../git/site-git-status.ts'
import type { SiteIntegrationCheckpoint } from '../git/site-integration-checkpoint.ts'
import type { LocalSiteGitLink } from '../local-site.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** A registered copy. */
export interface SiteGitSubject {
  root: string
  git: LocalSiteGitLink
}

export interface SiteIntegrationVerification {
  repo: SiteIntegrationSnapshot
  dependenciesPending: boolean
  /** Whether there is a new commit. */
  changed: boolean
}

export async function resolveGitSubject(_state: LocalSitesState, _root: string): Promise<SiteGitSubject> {
  throw new Error('repository reads of sites are not built yet')
}

export async function gitStatus(
  _state: LocalSitesState,
  _root: string,
  _options: { refresh?: boolean } = {},
): Promise<LocalSiteGitStatus> {
  throw new Error('repository reads of sites are not built yet')
}

export async function gitWorkState(
  _state: LocalSitesState,
  _root: string,
  _includeContent = true,
): Promise<SiteGitWorkState> {
  throw new Error('repository reads of sites are not built yet')
}

export async function integrationSnapshot(
  _state: LocalSitesState,
  _root: string,
  _refresh = false,
  _includeContent = true,
): Promise<SiteIntegrationSnapshot> {
  throw new Error('repository reads of sites are not built yet')
}

/** Fails unless the merge is complete and nothing of `before` was lost. */
export async function verifyIntegration(
  _state: LocalSitesState,
  _root: string,
  _before: SiteIntegrationSnapshot,
): Promise<SiteIntegrationVerification> {
  throw new Error('repository reads of sites are not built yet')
}

/** Keeps the user's work safe before a merge, within `withGitIntegration`. */
export async function checkpointIntegration(
  _state: LocalSitesState,
  _root: string,
  _id: string,
  _assertCurrent: () => Promise<void>,
  _signal: AbortSignal,
  _confirm: () => Promise<void>,
): Promise<SiteIntegrationCheckpoint> {
  throw new Error('repository reads of sites are not built yet')
}

/** Fails when the state of the repository does not allow the action. */
export async function assertGitWorkflow(_state: LocalSitesState, _root: string, _action: SiteGitAction): Promise<void> {
  throw new Error('repository reads of sites are not built yet')
}
