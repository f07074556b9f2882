import path from 'node:path'
import { SITE_GIT_CREDENTIAL_ARGS } from '../git/credentials.ts'
import { runLocalSiteGit } from '../git/runner.ts'
import type { LocalSiteGitRuntime } from '../site.ts'

const SIGN_IN_TIMEOUT_MS = 90_000

/** Fails unless the user's login reaches the repository. The credential manager may ask for it in its window. */
export async function assertReachable(
  runtime: LocalSiteGitRuntime,
  { repoUrl, signal }: { repoUrl: string; signal: AbortSignal },
): Promise<void> {
  const command = ['ls-remote', '--quiet', '--', repoUrl, 'HEAD']
  const options = { timeoutMs: SIGN_IN_TIMEOUT_MS, readOnly: true, confirmExit: true, signal }
  // In a project, the address could stand for another one there.
  const folder = path.dirname(runtime.bootstrap.gitExecutable)
  await runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, ...command], folder, options)
}

/** Whether the address is encrypted and has nothing to it but the way to the repository. */
export function isPlainRepositoryUrl({ protocol, username, password, search, hash }: URL): boolean {
  return protocol === 'https:' && !(username || password || search || hash)
}
