import {
  DependencySyncError,
  EditorUpdateError,
  LocalSiteGitAuthenticationError,
  LocalSiteGitPermissionError,
  LocalSiteGitProcessActiveError,
  LocalSiteGitRepositoryNotFoundError,
  SiteNeedsIntegrationError,
} from '../../errors.ts'
import { lineOf } from '../../git/answers.ts'
import { duringChange } from '../../git/change-folder.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from '../../git/credentials.ts'
import { type LocalSiteGitRunOptions, runLocalSiteGit } from '../../git/runner.ts'
import { assertLocalSiteGitWorkflow, type LocalSiteGitStatus } from '../../git/status.ts'
import { readGitDir } from '../../git/unfinished-operation.ts'
import { syncChanged } from '../../git/written-files.ts'
import { rootKeyOf } from '../../paths.ts'
import type { SiteOwnershipScope } from '../../sign-in.ts'
import {
  assertGitEnded,
  closingUncertainRoot,
  findSite,
  gitReader,
  gitRuntimeOrThrow,
  gitWorkState,
  resolveGitSubject,
} from '../git.ts'
import type { LocalSitesState } from '../local-sites-state.ts'
import { dependenciesPending } from '../packages.ts'
import { persist, readPersistedSites } from '../registry.ts'
import { gitStatus, integrationSnapshot } from './repository.ts'
import { withGitAccess } from './sections.ts'

export type SiteGitPullPhase = 'checking' | 'updating' | 'verifying'

export interface SiteGitPullResult {
  repo: LocalSiteGitStatus
  /** Whether anything came. */
  changed: boolean
  dependenciesPending?: true
}

/** Brings a registered copy up to date. Whoever asks while that is under way gets the same answer. */
export async function gitPull(state: LocalSitesState, root: string): Promise<SiteGitPullResult> {
  return await withGitAccess(state, root, async (scope) => {
    if (state.editorUpdater.busy(root)) throw new EditorUpdateError('站点正在更新编辑器，请稍候。')
    const key = rootKeyOf(root)
    const running = state.pendingGitPulls.get(key)
    if (running) return await running
    const enter = (phase: SiteGitPullPhase) => state.gitPullPhases.set(key, { phase, scope })
    enter('checking')
    const operation = pullWithStatus(state, root, scope, enter).finally(() => {
      state.gitPullPhases.delete(key)
      state.pendingGitPulls.delete(key)
    })
    state.pendingGitPulls.set(key, operation)
    return await operation
  })
}

/** Nothing when no such pull is under way. */
export async function gitPullProgress(state: LocalSitesState, root: string): Promise<SiteGitPullPhase | undefined> {
  return await state.ownership.run(() => {
    const progress = state.gitPullPhases.get(rootKeyOf(root))
    progress?.scope.assertCurrent()
    return progress?.phase
  })
}

export interface RemoteGitOptions extends Pick<LocalSiteGitRunOptions, 'confirmExit' | 'idleTimeoutMs'> {
  /** Asks for a sign-in again where the repository has refused the user. */
  retryAuthentication?: boolean
}

/** Takes what is new in the cloud, if that needs no merge. Only within `withGitAccess`. */
export async function pullWith(
  state: LocalSitesState,
  root: string,
  remoteUrl: string,
  options: RemoteGitOptions = {},
): Promise<void> {
  const key = rootKeyOf(root)
  await assertGitEnded(state, root)
  if (state.isGitSaving(root) || state.editorUpdater.busy(root) || state.dependencySyncRoots.has(key)) {
    throw new DependencySyncError('站点正在保存云端、同步依赖或更新编辑器，请完成后重试。')
  }
  const running = state.pendingPulls.get(key)
  if (running) return await running
  const operation = closingUncertainRoot(state, root, () => pullNotingPackages(state, root, remoteUrl, options))
  const pull = operation.finally(() => state.pendingPulls.delete(key))
  state.pendingPulls.set(key, pull)
  await pull
}

/** Git with an address in the cloud. Nobody who was refused there is asked to sign in again and again. */
export async function runRemoteGit(
  state: LocalSitesState,
  args: string[],
  cwd: string,
  remoteUrl: string,
  { retryAuthentication = false, ...options }: RemoteGitOptions,
): Promise<string> {
  const { deniedGitRemotes, ownership } = state
  const interactive = retryAuthentication || !deniedGitRemotes.has(remoteUrl)
  const command = [...SITE_GIT_CREDENTIAL_ARGS, ...args]
  try {
    const output = await runLocalSiteGit(gitRuntimeOrThrow(state), command, cwd, { ...options, interactive })
    deniedGitRemotes.delete(remoteUrl)
    return output
  } catch (failure) {
    if (failure instanceof LocalSiteGitProcessActiveError) throw failure
    // Git fails in many ways when the sign-in ends, and none of them says so.
    ownership.currentOperation()?.assertCurrent()
    if (failure instanceof LocalSiteGitPermissionError || failure instanceof LocalSiteGitRepositoryNotFoundError) {
      deniedGitRemotes.add(remoteUrl)
    }
    if (interactive || !(failure instanceof LocalSiteGitAuthenticationError)) throw failure
    throw new LocalSiteGitAuthenticationError(failure.message, true)
  }
}

async function pullWithStatus(
  state: LocalSitesState,
  root: string,
  scope: SiteOwnershipScope,
  enter: (phase: SiteGitPullPhase) => void,
): Promise<SiteGitPullResult> {
  const { git } = await resolveGitSubject(state, root)
  const before = await gitStatus(state, root)
  enter('updating')
  await pullWith(state, root, git.remoteUrl)
  enter('verifying')
  const repo = await gitStatus(state, root)
  const site = (await readPersistedSites(state)).find((candidate) => candidate.root === root)
  if (site?.git) {
    const fetched = { ...site, git: { ...site.git, lastFetchAt: repo.checkedAt } }
    await persist(state, fetched, () => scope.assertCurrent())
  }
  const isPending = await dependenciesPending(state, root)
  return { repo, changed: before.head !== repo.head, ...(isPending && { dependenciesPending: true }) }
}

/** What the installed packages belong to is noted before the files change, and that they may no longer do so after. */
async function pullNotingPackages(
  state: LocalSitesState,
  root: string,
  remoteUrl: string,
  options: RemoteGitOptions,
): Promise<void> {
  const { id = '' } = (await findSite(state, root)) ?? {}
  if ([state.pendingStarts, state.pendingStops, state.pendingRemovals].some((pending) => pending.has(id))) {
    throw new DependencySyncError('站点正在执行另一项操作，请稍后拉取。')
  }
  const dependencies = state.dependencyState()
  await dependencies.pending(root)
  try {
    await pullOnce(state, root, remoteUrl, options)
  } catch (failure) {
    if (!(failure instanceof LocalSiteGitProcessActiveError)) await dependencies.pending(root).catch(() => undefined)
    throw failure
  }
  await dependencies.pending(root)
}

async function pullOnce(
  state: LocalSitesState,
  root: string,
  remoteUrl: string,
  options: RemoteGitOptions,
): Promise<void> {
  const { operation, dirtyFiles, conflicts } = await gitWorkState(state, root, false)
  if (operation?.kind === 'merge' || operation?.kind === 'rebase') throw new SiteNeedsIntegrationError('unfinished')
  if (dirtyFiles.length && !operation && !conflicts.length) {
    const { behind } = await integrationSnapshot(state, root, true, false)
    if (behind > 0) throw new SiteNeedsIntegrationError('local-and-remote')
    return
  }
  await assertLocalSiteGitWorkflow(gitRuntimeOrThrow(state), root, 'pull')
  const { git } = await resolveGitSubject(state, root)
  const run = gitReader(gitRuntimeOrThrow(state), root)
  const gitDir = await readGitDir(run)
  const head = lineOf(await run(['rev-parse', '--verify', 'HEAD']))
  const pull = ['-C', root, 'pull', '--ff-only', '--recurse-submodules=no', 'origin', git.branch]
  try {
    await duringChange(gitDir, async () => {
      await runRemoteGit(state, pull, root, remoteUrl, options)
      await syncChanged(root, run, head)
    })
  } catch (failure) {
    const isDiverged = /not possible to fast-forward|divergent branches/i.test((failure as Error).message)
    throw isDiverged ? new SiteNeedsIntegrationError('diverged') : failure
  }
}
