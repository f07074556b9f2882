import { mkdir, realpath, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { moveOver } from '../../../common/move-over.ts'
import { makeOwnedFolder, type OwnedFolder, removeAbandonedFolders } from '../../../common/owned-folder.ts'
import { isAbsent } from '../../../common/regular-file.ts'
import {
  LocalSiteCloneConflictError,
  LocalSiteCloneRecoveryError,
  LocalSiteGitProcessActiveError,
  LocalSiteRemovalError,
  SiteOwnershipError,
} from '../../errors.ts'
import { isSafeSiteDirectoryName } from '../../folder-names.ts'
import { isPresent } from '../../git/folder-identity.ts'
import { refuse } from '../../git/refuse.ts'
import { gitOutputOrUndefined, runLocalSiteGit } from '../../git/runner.ts'
import { syncClone } from '../../git/written-files.ts'
import { rootKeyOf, sameLocalSiteProjectRoot, siteId } from '../../paths.ts'
import type { SiteGitProvider, SiteOwner } from '../../site.ts'
import { findSite, gitReader, gitRemoteOrigin, gitRuntimeOrThrow, isLinked, type LinkedSite } from '../git.ts'
import type { LocalSitesState } from '../local-sites-state.ts'
import { removeOwned } from '../registration.ts'
import { persist, readPersistedSites } from '../registry.ts'
import { decorate, type LocalSiteView } from '../views.ts'
import { pullWith, type RemoteGitOptions, runRemoteGit } from './pull.ts'
import { withGitAccess } from './sections.ts'

export { gitPull, gitPullProgress, type SiteGitPullPhase, type SiteGitPullResult } from './pull.ts'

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

/** Brings a site of the cloud to this machine, or its copy up to date. */
export async function clone(
  state: LocalSitesState,
  request: LocalSiteCloneRequest,
  { cloudSiteId, retryAuthentication }: LocalSiteCloneOptions = {},
): Promise<LocalSiteView> {
  const { ownership } = state
  return await ownership.run(async (scope) => {
    const { siteId, provider, branch = 'master' } = await ownership.cloud(cloudSiteId, request.remoteUrl)
    if (provider !== request.provider || branch !== request.branch) {
      throw new SiteOwnershipError('站点仓库配置已变化，请刷新列表后重试。')
    }
    const { username, password } = URL.parse(request.remoteUrl) ?? {}
    // Git and the list of sites would keep them for everybody to read.
    if (username || password) refuse('仓库地址必须是未包含凭据的 HTTPS 地址。')
    if (!isSafeSiteDirectoryName(request.siteSlug)) throw new Error('local site clone directory name is invalid')
    const { parentDir = path.join(path.dirname(state.storagePath), 'sites') } = request
    return await cloneInTurn({
      ...{ state, request, owner: ownership.owner(siteId), target: path.join(parentDir, request.siteSlug) },
      assertCurrent: () => scope.assertCurrent(),
      options: { retryAuthentication, confirmExit: true },
    })
  })
}

interface CloneJob {
  state: LocalSitesState
  request: LocalSiteCloneRequest
  owner: SiteOwner
  /** The folder that the user has asked for. */
  target: string
  assertCurrent: () => void
  options: RemoteGitOptions
}

/** Whoever asks for the same again gets the same copy; who wants the same folder for another site has to wait. */
async function cloneInTurn(job: CloneJob): Promise<LocalSiteView> {
  const { state, request, owner, target, assertCurrent } = job
  const { pendingClones, pendingCloneTargets, uncertainClones, uncertainGitRoots } = state
  const key = JSON.stringify([owner.accountId, owner.tenantId, owner.siteId, request.remoteUrl])
  const parent = path.dirname(target)
  const targetKey = rootKeyOf(path.join(await realpath(parent).catch(() => parent), request.siteSlug))
  await state.clearSettledQuarantine(uncertainClones, key)
  await state.clearSettledQuarantine(uncertainGitRoots, targetKey)
  const uncertain = uncertainClones.get(key) ?? uncertainGitRoots.get(targetKey)
  if (uncertain) throw uncertain
  const running = pendingClones.get(key)
  if (running) return await running
  if (state.removingRoots.has(targetKey)) {
    throw new LocalSiteRemovalError('项目正在移除本地登记，请完成后再拉取。')
  }

  const former = pendingCloneTargets.get(targetKey)
  const work = async () => {
    try {
      await former?.catch((failure) => {
        if (failure instanceof LocalSiteGitProcessActiveError) throw failure
      })
      assertCurrent()
      return await cloneOnce(job)
    } catch (failure) {
      if (failure instanceof LocalSiteGitProcessActiveError) {
        uncertainClones.set(key, failure)
        uncertainGitRoots.set(rootKeyOf(failure.root), failure)
      }
      throw failure
    } finally {
      pendingClones.delete(key)
      if (pendingCloneTargets.get(targetKey) === operation) pendingCloneTargets.delete(targetKey)
    }
  }
  const operation = work()
  pendingClones.set(key, operation)
  pendingCloneTargets.set(targetKey, operation)
  return await operation
}

async function cloneOnce(job: CloneJob): Promise<LocalSiteView> {
  const { state, target, assertCurrent } = job
  gitRuntimeOrThrow(state)
  const known = await findElsewhere(job)
  if (known && (await kindOf(known.root)) === 'directory') {
    await refresh(job, known.root)
    return decorate(state, await persist(state, fetchedNow(known), assertCurrent))
  }
  const found = await kindOf(target)
  if (found === 'other') {
    throw new LocalSiteCloneConflictError(`local site clone target is not a directory: ${target}`)
  }
  const isNew = found === 'absent'
  const root = isNew ? await download(job) : await refreshFolder(job)
  const site = await persist(state, fetchedNow(newSite(job, root)), assertCurrent).catch((failure) => {
    throw isNew && !(failure instanceof SiteOwnershipError) ? notRegistered(root, failure) : failure
  })
  // The new copy takes the place of one that is gone. While something holds that one, it stays in the list as gone.
  if (known && known.id !== site.id) await removeOwned(state, known.id, 'missing-clone').catch(() => undefined)
  return decorate(state, site)
}

/** The user's own copy in another folder. */
async function findElsewhere({ state, request, owner, target }: CloneJob): Promise<LinkedSite | undefined> {
  return (await readPersistedSites(state))
    .filter(isLinked)
    .find(
      ({ root, git }) => root !== target && git.remoteUrl === request.remoteUrl && isDeepStrictEqual(git.owner, owner),
    )
}

/** Brings a folder that is there up to date, if it holds the site's repository. Answers its root. */
async function refreshFolder(job: CloneJob): Promise<string> {
  const { state, request, owner, target, assertCurrent } = job
  const known = await findSite(state, target)
  const knownOwner = known?.git?.owner
  if (known && knownOwner) {
    if (!isDeepStrictEqual(knownOwner, owner)) {
      const message = `existing clone target belongs to another account, tenant or site: ${target}`
      throw new LocalSiteCloneConflictError(message, 'other-owner')
    }
    await state.ownership.authorize(known)
  }
  const origin = await gitRemoteOrigin(gitRuntimeOrThrow(state), target)
  if (!origin) throw new LocalSiteCloneConflictError(`local site clone target is not a git repository: ${target}`)
  if (origin !== request.remoteUrl) {
    throw new LocalSiteCloneConflictError(`local site clone target tracks ${origin}, not ${request.remoteUrl}`)
  }
  const root = known?.root ?? target
  if (!knownOwner) {
    await assertSameRepository(job)
    const site = newSite(job, root)
    await persist(state, { ...site, ...known, name: site.name, git: site.git }, assertCurrent)
  }
  await refresh(job, root)
  return root
}

/** Refuses a folder that only seems to be the copy that the user has asked for. */
async function assertSameRepository({ state, request, target }: CloneJob): Promise<void> {
  const runtime = gitRuntimeOrThrow(state)
  const find = (...args: string[]) => gitOutputOrUndefined(runtime, target, args)
  const folder = await realpath(target)
  const topLevel = await find('rev-parse', '--show-toplevel')
  const isRoot = topLevel !== undefined && sameLocalSiteProjectRoot(await realpath(topLevel), folder)
  if (!isRoot || !sameLocalSiteProjectRoot(folder, target)) {
    throw new LocalSiteCloneConflictError('请选择仓库的真实根目录；子目录或链接目录不能直接关联云端项目。')
  }
  const pushUrl = await find('remote', 'get-url', '--push', '--all', 'origin')
  const branch = await find('symbolic-ref', '--quiet', '--short', 'HEAD')
  if (pushUrl !== request.remoteUrl || branch !== request.branch) {
    throw new LocalSiteCloneConflictError('保留目录的推送地址或分支与云端项目不一致，请核对后重新拉取。')
  }
  await gitReader(runtime, target)(VERIFY_HEAD)
}

async function refresh({ state, request, options }: CloneJob, root: string): Promise<void> {
  await withGitAccess(state, root, () => pullWith(state, root, request.remoteUrl, options))
}

const CLONE_IDLE_TIMEOUT_MS = 30_000
/** Fails where nothing was ever committed. */
const VERIFY_HEAD = ['rev-parse', '--verify', 'HEAD']

/**
 * Answers the root, which may be another spelling of the target. The site only comes there when it is complete: Git may
 * go on for a while when the application dies, and must not be in the way of the next attempt.
 */
async function download({ state, request, target, options }: CloneJob): Promise<string> {
  const { branch, remoteUrl, siteSlug } = request
  await mkdir(path.dirname(target), { recursive: true })
  // Behind a link the site could never start: its packages are only managed at the root's real path.
  const parent = await realpath(path.dirname(target))
  const root = path.join(parent, siteSlug)
  const appeared = new LocalSiteCloneConflictError(`clone target appeared before creation: ${target}`)
  if (await isPresent(root)) throw appeared
  const prefix = path.join(parent, '.vlq-clone-')
  await removeAbandonedFolders(prefix).catch(() => undefined)
  const folder = await makeOwnedFolder(prefix)
  const copy = path.join(folder.path, siteSlug)
  const dependencies = state.dependencyState()
  try {
    // Seen empty first, the project is known to need packages afterwards.
    await dependencies.pending(root)
    const command = ['clone', '--progress', '--branch', branch, remoteUrl, copy]
    await runRemoteGit(state, command, parent, remoteUrl, { ...options, idleTimeoutMs: CLONE_IDLE_TIMEOUT_MS })
    const runtime = gitRuntimeOrThrow(state)
    for (const args of [VERIFY_HEAD, ['config', 'credential.helper', 'manager']]) {
      await runLocalSiteGit(runtime, ['-C', copy, ...args], copy, { confirmExit: true })
    }
    await syncClone(copy)
    await moveOver(copy, root).catch(async (failure) => {
      throw (await isPresent(root)) ? appeared : failure
    })
  } catch (failure) {
    // Git may still be writing there.
    if (failure instanceof LocalSiteGitProcessActiveError) throw failure
    await removeOwn(folder).catch((cause) => {
      const message = `未能清理本次未完成的下载目录：${folder.path}。文件已保留，请检查目录后重试或选择其他文件夹。`
      throw new LocalSiteCloneRecoveryError(message, { cause })
    })
    throw failure
  }
  await removeOwn(folder).catch(() => undefined)
  await dependencies.pending(root).catch((cause) => {
    throw notRegistered(root, cause)
  })
  return root
}

async function removeOwn(folder: OwnedFolder): Promise<void> {
  folder.release()
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 })
}

function notRegistered(root: string, cause: unknown): LocalSiteCloneRecoveryError {
  const message = `代码已下载到 ${root}，但本地状态登记失败。文件已保留，请检查目录后关联本机副本。`
  return new LocalSiteCloneRecoveryError(message, { cause })
}

const DEFAULT_PORT = 4321

function newSite({ request, owner }: CloneJob, root: string): LinkedSite {
  const { name, remoteUrl, branch, provider } = request
  return {
    ...{ id: siteId(root), name, root, url: `http://127.0.0.1:${DEFAULT_PORT}/`, port: DEFAULT_PORT },
    addedAt: new Date().toISOString(),
    git: { owner, remoteUrl, branch, provider },
  }
}

function fetchedNow(site: LinkedSite): LinkedSite {
  return { ...site, git: { ...site.git, lastFetchAt: Date.now() } }
}

async function kindOf(place: string): Promise<'absent' | 'directory' | 'other'> {
  try {
    return (await stat(place)).isDirectory() ? 'directory' : 'other'
  } catch (failure) {
    if (isAbsent(failure)) return 'absent'
    throw failure
  }
}
