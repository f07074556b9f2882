import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import type { LocalSiteGitRunOptions } from '../git/site-git-runner.ts'
import type { LocalSite, LocalSiteGitRuntime } from '../local-site.ts'
import type { SiteOwnershipScope } from '../site-ownership.ts'
import type { SiteGitSubject } from './local-site-repository.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** With what a site is saved. */
export interface SiteGitSaveContext {
  subject: SiteGitSubject
  signal: AbortSignal
  /** Fails when the site may no longer be saved. */
  assertCurrent: () => Promise<void>
  /** Git in the root. */
  run: (args: string[], options?: LocalSiteGitRunOptions) => Promise<string>
}

type InScope<Result> = (scope: SiteOwnershipScope) => Promise<Result>

/** For a linked copy whose repository is as it is registered. */
export async function withGitAccess<Result>(
  _state: LocalSitesState,
  _root: string,
  _operation: InScope<Result>,
  _allowRebase = false,
  _signal?: AbortSignal,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

/** For any repository, registered or not. */
export async function withRepositoryGitAccess<Result>(
  _state: LocalSitesState,
  _root: string,
  _command: 'fetch' | 'pull' | 'push',
  _operation: InScope<Result>,
  _signal?: AbortSignal,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

/** For a copy whose cloud site is the user's. */
export async function withPublishAccess<Result>(
  _state: LocalSitesState,
  _root: string,
  _operation: (scope: SiteOwnershipScope, site: CloudSite, branch: string) => Promise<Result>,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

export async function withGitSave<Result>(
  _state: LocalSitesState,
  _root: string,
  _operation: () => Promise<Result>,
  _signal?: AbortSignal,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

export async function withGitSaveContext<Result>(
  _state: LocalSitesState,
  _root: string,
  _operation: (context: SiteGitSaveContext) => Promise<Result>,
  _signal: AbortSignal,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

export async function withGitIntegration<Result>(
  _state: LocalSitesState,
  _root: string,
  _operation: InScope<Result>,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

/** For the first upload of a project, which has no link yet. */
export async function withCloudSetup<Result>(
  _state: LocalSitesState,
  _root: string,
  _operation: () => Promise<Result>,
): Promise<Result> {
  throw new Error('Git access to sites is not built yet')
}

/** Links the project to where it was uploaded. `assertUploaded` fails unless it is there. */
export async function completeCloudSetup(
  _state: LocalSitesState,
  _root: string,
  _site: CloudSite,
  _assertUploaded: () => Promise<void>,
): Promise<void> {
  throw new Error('Git access to sites is not built yet')
}

export async function cloudSetupProject(_state: LocalSitesState, _root: string): Promise<LocalSite> {
  throw new Error('Git access to sites is not built yet')
}

export function gitRuntimeOrThrow(state: LocalSitesState): LocalSiteGitRuntime {
  const runtime = state.gitRuntime()
  if (!runtime) throw new Error('local site git runtime is unavailable')
  return runtime
}
