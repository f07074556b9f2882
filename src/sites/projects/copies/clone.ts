import { mkdir, realpath, rm } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { moveOver } from 'durable-files'
import { makeOwnedFolder, type OwnedFolder, removeAbandonedFolders } from '../../../common/owned-folder.ts'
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
import { runLocalSiteGit, trustNewRepository } from '../../git/runner.ts'
import { causeUnder } from '../../git/stop-reason.ts'
import { isBelowRepository } from '../../git/trust/repository-settings.ts'
import { syncClone } from '../../git/work-tree/written-files.ts'
import type { ProjectHolds } from '../../holds.ts'
import { keepOwnFilesFromGit } from '../../own-files.ts'
import { siteId } from '../../paths.ts'
import type { SiteOwnershipScope } from '../../sign-in.ts'
import type { SiteGitProvider, SiteOwner } from '../../site.ts'
import type { SitesBase } from '../base.ts'
import { gitRemoteOrigin, isLinked, type LinkedSite } from '../git.ts'
import type { SitePackages } from '../packages.ts'
import { projectFolder, removeEmptied } from '../project-folder.ts'
import type { GitQuarantine } from '../quarantine.ts'
import type { SiteRegistration } from '../registration.ts'
import type { SiteRegistry } from '../registry.ts'
import type { LocalSiteView, SiteViews } from '../views.ts'
import type { Pulls, RemoteGitOptions } from './pull.ts'
import { assertSameRepository, VERIFY_HEAD } from './same-repository.ts'
import type { GitSections } from './sections.ts'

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

interface Parts {
  base: SitesBase
  holds: ProjectHolds
  quarantine: GitQuarantine
  registry: SiteRegistry
  views: SiteViews
  packages: SitePackages
  registration: SiteRegistration
  sections: GitSections
  pulls: Pulls
}

interface Job {
  request: LocalSiteCloneRequest
  owner: SiteOwner
  /** The folder that the user has asked for. */
  target: string
  scope: SiteOwnershipScope
  options: RemoteGitOptions
}

/** Brings sites of the cloud to this machine, or their copies up to date. */
export class Clones {
  readonly #base: SitesBase
  readonly #holds: ProjectHolds
  readonly #quarantine: GitQuarantine
  readonly #registry: SiteRegistry
  readonly #views: SiteViews
  readonly #packages: SitePackages
  readonly #registration: SiteRegistration
  readonly #sections: GitSections
  readonly #pulls: Pulls

  constructor({ base, holds, quarantine, registry, views, packages, registration, sections, pulls }: Parts) {
    this.#base = base
    this.#holds = holds
    this.#quarantine = quarantine
    this.#registry = registry
    this.#views = views
    this.#packages = packages
    this.#registration = registration
    this.#sections = sections
    this.#pulls = pulls
  }

  async clone(
    request: LocalSiteCloneRequest,
    { cloudSiteId, retryAuthentication }: LocalSiteCloneOptions = {},
  ): Promise<LocalSiteView> {
    const { ownership, home } = this.#base
    return await ownership.run(async (scope) => {
      const { siteId, provider, branch = 'master' } = await ownership.cloud(cloudSiteId, request.remoteUrl)
      if (provider !== request.provider || branch !== request.branch) {
        throw new SiteOwnershipError('站点仓库配置已变化，请刷新列表后重试。')
      }
      const { username, password } = URL.parse(request.remoteUrl) ?? {}
      // Git and the list of sites would keep them for everybody to read.
      if (username || password) refuse('仓库地址必须是未包含凭据的 HTTPS 地址。')
      if (!isSafeSiteDirectoryName(request.siteSlug)) throw new Error('local site clone directory name is invalid')
      const { parentDir = path.join(home, 'sites') } = request
      return await this.#inTurn({
        request,
        owner: ownership.owner(siteId),
        target: path.join(parentDir, request.siteSlug),
        scope,
        options: { retryAuthentication, confirmExit: true },
      })
    })
  }

  /** Whoever asks for the same again gets the same copy; who wants the same folder for another site has to wait. */
  async #inTurn(job: Job): Promise<LocalSiteView> {
    const { request, owner, target, scope } = job
    const wish = JSON.stringify([owner.accountId, owner.tenantId, owner.siteId, request.remoteUrl])
    const parent = path.dirname(target)
    const place = path.join(await realpath(parent).catch(() => parent), request.siteSlug)
    await this.#quarantine.assertEnded(wish, place)
    const isRunning = this.#holds.has('clone', wish)
    if (!isRunning && this.#holds.obstacle('clone', place)) {
      throw new LocalSiteRemovalError('项目正在移除本地登记，请完成后再拉取。')
    }
    return await this.#holds.share('clone', wish, () => {
      const former = this.#holds.underWay('clone', place)
      return this.#holds.during('clone', place, async () => {
        try {
          await former?.catch((failure) => {
            if (failure instanceof LocalSiteGitProcessActiveError) throw failure
          })
          return await this.#clone(job)
        } catch (failure) {
          if (failure instanceof LocalSiteGitProcessActiveError) {
            this.#quarantine.close(wish, failure)
            this.#quarantine.close(failure.root, failure)
          }
          throw causeUnder(scope, failure)
        }
      })
    })
  }

  async #clone(job: Job): Promise<LocalSiteView> {
    const { target, scope } = job
    const authorize = () => scope.assertCurrent()
    // Nothing may be touched without it.
    this.#base.git()
    const known = await this.#findElsewhere(job)
    if (known && (await projectFolder(known.root)) === 'folder') {
      await this.#refresh(job, known.root)
      return this.#views.of(await this.#registry.persist(fetchedNow(known), authorize))
    }
    const found = await projectFolder(target)
    if (found === 'other') {
      throw new LocalSiteCloneConflictError(`local site clone target is not a directory: ${target}`)
    }
    const isNew = found === 'absent' || (found === 'emptied' && (await this.#isOwn(job)))
    const root = isNew ? await this.#download(job) : await this.#refreshFolder(job)
    const site = await this.#registry.persist(fetchedNow(newSite(job, root)), authorize).catch((failure) => {
      throw isNew && !(failure instanceof SiteOwnershipError) ? notRegistered(root, failure) : failure
    })
    if (known) await this.#registration.dropFormer(known, site)
    return this.#views.of(site)
  }

  /** The user's own copy in another folder. */
  async #findElsewhere({ request, owner, target }: Job): Promise<LinkedSite | undefined> {
    return (await this.#registry.read())
      .filter(isLinked)
      .find(
        ({ root, git }) =>
          root !== target && git.remoteUrl === request.remoteUrl && isDeepStrictEqual(git.owner, owner),
      )
  }

  /** Whether the folder is a registered copy. Any other that is empty stays. */
  async #isOwn({ owner, target }: Job): Promise<boolean> {
    const site = await this.#registry.find(target)
    return site !== undefined && isDeepStrictEqual(site.git?.owner ?? owner, owner)
  }

  /** Brings a folder that is there up to date, if it holds the site's repository. Answers its root. */
  async #refreshFolder(job: Job): Promise<string> {
    const { request, owner, target, scope } = job
    const known = await this.#registry.find(target)
    const knownOwner = known?.git?.owner
    if (known && knownOwner) {
      if (!isDeepStrictEqual(knownOwner, owner)) {
        const message = `existing clone target belongs to another account, tenant or site: ${target}`
        throw new LocalSiteCloneConflictError(message, 'other-owner')
      }
      await this.#base.ownership.authorize(known)
    }
    const origin = (await isBelowRepository(target)) ? undefined : await gitRemoteOrigin(this.#base.git(), target)
    // A copy that has lost its repository says so below, with the way out.
    if (!origin && !knownOwner) {
      throw new LocalSiteCloneConflictError(`local site clone target is not a git repository: ${target}`)
    }
    if (origin && origin !== request.remoteUrl) {
      throw new LocalSiteCloneConflictError(`local site clone target tracks ${origin}, not ${request.remoteUrl}`)
    }
    const root = known?.root ?? target
    if (!knownOwner) {
      await assertSameRepository(this.#base.git(), target, request)
      const site = newSite(job, root)
      await this.#registry.persist({ ...site, ...known, name: site.name, git: site.git }, () => scope.assertCurrent())
    }
    await this.#refresh(job, root)
    return root
  }

  async #refresh({ request, options }: Job, root: string): Promise<void> {
    await this.#sections.linked(root, () => this.#pulls.refresh(root, request.remoteUrl, options))
  }

  /**
   * Answers the root, which may be another spelling of the target. The site only comes there when it is complete: Git
   * may go on for a while when the application dies, and must not be in the way of the next attempt.
   */
  async #download({ request, target, options }: Job): Promise<string> {
    const { branch, remoteUrl, siteSlug } = request
    await mkdir(path.dirname(target), { recursive: true })
    // Behind a link the site could never start: its packages are only managed at the root's real path.
    const parent = await realpath(path.dirname(target))
    const root = path.join(parent, siteSlug)
    // All that is known of its server is that the folder has gone.
    const id = siteId(root)
    await this.#base.processes()?.stop(id)
    this.#base.processes()?.forget(id)
    // Of a former copy this may be left. Where another program sits in it, the folder counts as taken.
    await removeEmptied(root).catch(() => undefined)
    const appeared = new LocalSiteCloneConflictError(`clone target appeared before creation: ${target}`)
    if (await isPresent(root)) throw appeared
    const prefix = path.join(parent, '.vlq-clone-')
    await removeAbandonedFolders(prefix).catch(() => undefined)
    const folder = await makeOwnedFolder(prefix)
    const copy = path.join(folder.path, siteSlug)
    const { records } = this.#packages
    try {
      // Seen empty first, the project is known to need packages afterwards.
      await records.pending(root)
      const command = ['clone', '--progress', '--branch', branch, remoteUrl, copy]
      const patience = { ...options, idleTimeoutMs: CLONE_IDLE_TIMEOUT_MS }
      await this.#pulls.runRemoteGit(command, parent, remoteUrl, patience)
      const git = this.#base.git()
      await trustNewRepository(git, copy)
      for (const args of [VERIFY_HEAD, ['config', 'credential.helper', 'manager']]) {
        await runLocalSiteGit(git, ['-C', copy, ...args], copy, { confirmExit: true })
      }
      // An agent may commit all that is there long before anything else looks at the repository.
      await keepOwnFilesFromGit(path.join(copy, '.git'))
      await syncClone(copy)
      await moveOver(copy, root).catch(async (failure) => {
        throw (await isPresent(root)) ? appeared : failure
      })
      // Without a note of it, the user is asked.
      await trustNewRepository(git, root).catch(() => undefined)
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
    await records.pending(root).catch((cause) => {
      throw notRegistered(root, cause)
    })
    return root
  }
}

const CLONE_IDLE_TIMEOUT_MS = 30_000

async function removeOwn(folder: OwnedFolder): Promise<void> {
  folder.release()
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 })
}

function notRegistered(root: string, cause: unknown): LocalSiteCloneRecoveryError {
  const message = `代码已下载到 ${root}，但本地状态登记失败。文件已保留，请检查目录后关联本机副本。`
  return new LocalSiteCloneRecoveryError(message, { cause })
}

const DEFAULT_PORT = 4321

function newSite({ request, owner }: Job, root: string): LinkedSite {
  const { name, remoteUrl, branch, provider } = request
  return {
    id: siteId(root),
    name,
    root,
    url: `http://127.0.0.1:${DEFAULT_PORT}/`,
    port: DEFAULT_PORT,
    addedAt: new Date().toISOString(),
    git: { owner, remoteUrl, branch, provider },
  }
}

function fetchedNow(site: LinkedSite): LinkedSite {
  return { ...site, git: { ...site.git, lastFetchAt: Date.now() } }
}
