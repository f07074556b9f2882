import { SITE_GIT_CREDENTIAL_ARGS } from '../git/credentials.ts'
import { gitOutputOrUndefined, type LocalSiteGitRunOptions, runLocalSiteGit } from '../git/runner.ts'
import type { RunGit } from '../git/unfinished-operation.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteGitRuntime } from '../site.ts'

/** A registered copy. */
export interface SiteGitSubject {
  root: string
  git: LocalSiteGitLink
}

export type LinkedSite = LocalSite & { git: LocalSiteGitLink }

export function isLinked(site: LocalSite | undefined): site is LinkedSite {
  return site?.git !== undefined
}

/** Reads from the repository what decisions rest on, so all of it. */
export function gitReader(
  runtime: LocalSiteGitRuntime,
  root: string,
  options: Pick<LocalSiteGitRunOptions, 'signal' | 'timeoutMs' | 'confirmExit'> = {},
): RunGit {
  return (args, more) =>
    runLocalSiteGit(runtime, ['-C', root, ...args], root, {
      ...options,
      ...more,
      interactive: false,
      requireCompleteOutput: true,
    })
}

/** Changes the repository step by step. Before each one `assertMayWrite` says whether that may still be done. */
export function gitWriter(
  runtime: LocalSiteGitRuntime,
  root: string,
  signal: AbortSignal,
  assertMayWrite: () => Promise<void>,
): (args: string[], options?: LocalSiteGitRunOptions) => Promise<string> {
  return async (args, options) => {
    signal.throwIfAborted()
    await assertMayWrite()
    return await runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, '-C', root, ...args], root, {
      interactive: false,
      ...options,
      signal,
      confirmExit: true,
      requireCompleteOutput: true,
    })
  }
}

/** Nothing for a folder without a repository or an address. */
export async function gitRemoteOrigin(runtime: LocalSiteGitRuntime, root: string): Promise<string | undefined> {
  return await gitOutputOrUndefined(runtime, root, ['remote', 'get-url', 'origin'])
}
