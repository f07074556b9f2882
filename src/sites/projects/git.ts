import { LocalSiteGitProcessActiveError, LocalSiteGitUnmanagedError } from '../errors.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from '../git/credentials.ts'
import { gitOutputOrUndefined, type LocalSiteGitRunOptions, runLocalSiteGit } from '../git/runner.ts'
import { readSiteGitWorkState, type SiteGitWorkState } from '../git/work-state.ts'
import { rootKeyOf, sameLocalSiteProjectRoot } from '../paths.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteGitRuntime } from '../site.ts'
import type { LocalSitesState } from './local-sites-state.ts'
import { readPersistedSites } from './registry.ts'

/** A registered copy. */
export interface SiteGitSubject {
  root: string
  git: LocalSiteGitLink
}

export type LinkedSite = LocalSite & { git: LocalSiteGitLink }

export function isLinked(site: LocalSite | undefined): site is LinkedSite {
  return site?.git !== undefined
}

/** Only for the very text that the root is registered with. */
export async function resolveGitSubject(state: LocalSitesState, root: string): Promise<SiteGitSubject> {
  const git = (await readPersistedSites(state)).find((site) => site.root === root)?.git
  if (!git) throw new LocalSiteGitUnmanagedError(`local site repository is not managed by Desktop: ${root}`)
  return { root, git }
}

/** For any spelling of the root. */
export async function findSite(state: LocalSitesState, root: string): Promise<LocalSite | undefined> {
  return (await readPersistedSites(state)).find((site) => sameLocalSiteProjectRoot(site.root, root))
}

export async function gitWorkState(
  state: LocalSitesState,
  root: string,
  includeContent = true,
): Promise<SiteGitWorkState> {
  await resolveGitSubject(state, root)
  return await readSiteGitWorkState(root, gitReader(gitRuntimeOrThrow(state), root), includeContent)
}

export function gitRuntimeOrThrow(state: LocalSitesState): LocalSiteGitRuntime {
  const runtime = state.gitRuntime()
  if (!runtime) throw new Error('local site git runtime is unavailable')
  return runtime
}

/** Reads from the repository what decisions rest on, so all of it. */
export function gitReader(
  runtime: LocalSiteGitRuntime,
  root: string,
  options: Pick<LocalSiteGitRunOptions, 'signal' | 'timeoutMs' | 'confirmExit'> = {},
): (args: string[]) => Promise<string> {
  return (args) =>
    runLocalSiteGit(runtime, ['-C', root, ...args], root, {
      ...options,
      ...{ interactive: false, requireCompleteOutput: true },
    })
}

/** Changes the repository step by step. Before each one `assertCurrent` says whether that may still be done. */
export function gitWriter(
  runtime: LocalSiteGitRuntime,
  root: string,
  signal: AbortSignal,
  assertCurrent: () => Promise<void>,
): (args: string[], options?: LocalSiteGitRunOptions) => Promise<string> {
  return async (args, options) => {
    signal.throwIfAborted()
    await assertCurrent()
    return await runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, '-C', root, ...args], root, {
      ...{ interactive: false, ...options },
      ...{ signal, confirmExit: true, requireCompleteOutput: true },
    })
  }
}

/** Nothing for a folder without a repository or an address. */
export async function gitRemoteOrigin(runtime: LocalSiteGitRuntime, root: string): Promise<string | undefined> {
  return await gitOutputOrUndefined(runtime, root, ['remote', 'get-url', 'origin'])
}

/** Refuses a root in which a Git process may still be at work. */
export async function assertGitEnded(state: LocalSitesState, root: string): Promise<void> {
  const key = rootKeyOf(root)
  await state.clearSettledQuarantine(state.uncertainGitRoots, key)
  const failure = state.uncertainGitRoots.get(key)
  if (failure) throw failure
}

/** Closes the root when the operation leaves a Git process behind. */
export async function closingUncertainRoot<Result>(
  state: LocalSitesState,
  root: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  try {
    return await operation()
  } catch (failure) {
    if (failure instanceof LocalSiteGitProcessActiveError) state.uncertainGitRoots.set(rootKeyOf(root), failure)
    throw failure
  }
}
