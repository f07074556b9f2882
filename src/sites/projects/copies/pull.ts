import {
  DependencySyncError,
  EditorUpdateError,
  LocalSiteGitAuthenticationError,
  LocalSiteGitPermissionError,
  LocalSiteGitProcessActiveError,
  LocalSiteGitRepositoryNotFoundError,
  SiteNeedsIntegrationError,
} from '../../errors.ts'
import { duringChange } from '../../git/change-folder.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from '../../git/credentials.ts'
import { LONGEST_PAUSE_MS, type LocalSiteGitRunOptions, runLocalSiteGit } from '../../git/runner.ts'
import { assertLocalSiteGitWorkflow, type LocalSiteGitStatus } from '../../git/status.ts'
import { readGitDir } from '../../git/unfinished-operation.ts'
import { refillEmptied } from '../../git/work-tree/emptied-folder.ts'
import { fastForward } from '../../git/work-tree/fast-forward.ts'
import type { ProjectHolds } from '../../holds.ts'
import { rootKeyOf } from '../../paths.ts'
import type { SiteOwnershipScope } from '../../sign-in.ts'
import type { SitesBase } from '../base.ts'
import { gitReader } from '../git.ts'
import type { SitePackages } from '../packages.ts'
import type { GitQuarantine } from '../quarantine.ts'
import type { SiteRegistry } from '../registry.ts'
import type { SiteRepositories } from './repository.ts'
import type { GitSections } from './sections.ts'

export type SiteGitPullPhase = 'checking' | 'updating' | 'verifying'

export interface SiteGitPullResult {
  repo: LocalSiteGitStatus
  /** Whether anything came. */
  changed: boolean
  dependenciesPending?: true
}

export interface RemoteGitOptions extends Pick<LocalSiteGitRunOptions, 'confirmExit' | 'idleTimeoutMs'> {
  /** Asks for a sign-in again where the repository has refused the user. */
  retryAuthentication?: boolean
}

interface Parts {
  base: SitesBase
  holds: ProjectHolds
  quarantine: GitQuarantine
  registry: SiteRegistry
  packages: SitePackages
  sections: GitSections
  repositories: SiteRepositories
}

/** Brings copies up to date with the cloud. */
export class Pulls {
  readonly #base: SitesBase
  readonly #holds: ProjectHolds
  readonly #quarantine: GitQuarantine
  readonly #registry: SiteRegistry
  readonly #packages: SitePackages
  readonly #sections: GitSections
  readonly #repositories: SiteRepositories
  /** By the key of a root, while the panel's pull is under way. */
  readonly #phases = new Map<string, { phase: SiteGitPullPhase; scope: SiteOwnershipScope }>()
  /** Addresses that have refused the user, who is not asked to sign in there again. */
  readonly #refused = new Set<string>()

  constructor({ base, holds, quarantine, registry, packages, sections, repositories }: Parts) {
    this.#base = base
    this.#holds = holds
    this.#quarantine = quarantine
    this.#registry = registry
    this.#packages = packages
    this.#sections = sections
    this.#repositories = repositories
  }

  /** For the panel of the editor. Whoever asks while that is under way gets the same answer. */
  async pull(root: string): Promise<SiteGitPullResult> {
    return await this.#sections.linked(root, async (scope) => {
      if (this.#holds.has('update', root)) throw new EditorUpdateError('站点正在更新编辑器，请稍候。')
      return await this.#holds.share('panel-pull', root, () => this.#pullWithStatus(root, scope))
    })
  }

  /** Nothing when no such pull is under way. */
  async progress(root: string): Promise<SiteGitPullPhase | undefined> {
    return await this.#base.ownership.run(() => {
      const progress = this.#phases.get(rootKeyOf(root))
      progress?.scope.assertCurrent()
      return progress?.phase
    })
  }

  /** Takes what is new in the cloud, if that needs no merge. Only within the section of a linked copy. */
  async refresh(root: string, remoteUrl: string, options: RemoteGitOptions = {}): Promise<void> {
    await this.#quarantine.assertEnded(root)
    this.#assertFree(root)
    await this.#holds.share('pull', root, () =>
      this.#quarantine.during(root, async () => {
        const site = await this.#registry.find(root)
        if (site) this.#assertFree(site.id)
        const pull = () => this.#fastForward(root, remoteUrl, options)
        await this.#notingPackages(root, () => this.#sections.cleanUps.around(root, pull))
      }),
    )
  }

  /** Git with an address in the cloud. Nobody who was refused there is asked to sign in again and again. */
  async runRemoteGit(
    args: string[],
    cwd: string,
    remoteUrl: string,
    { retryAuthentication = false, ...options }: RemoteGitOptions,
  ): Promise<string> {
    const interactive = retryAuthentication || !this.#refused.has(remoteUrl)
    const command = [...SITE_GIT_CREDENTIAL_ARGS, ...args]
    try {
      const output = await runLocalSiteGit(this.#base.git(), command, cwd, { ...options, interactive })
      this.#refused.delete(remoteUrl)
      return output
    } catch (failure) {
      if (failure instanceof LocalSiteGitProcessActiveError) throw failure
      // The end of a sign-in looks like a refusal, which would be remembered.
      this.#base.ownership.currentOperation()?.assertCurrent()
      if (failure instanceof LocalSiteGitPermissionError || failure instanceof LocalSiteGitRepositoryNotFoundError) {
        this.#refused.add(remoteUrl)
      }
      if (interactive || !(failure instanceof LocalSiteGitAuthenticationError)) throw failure
      throw new LocalSiteGitAuthenticationError(failure.message, true)
    }
  }

  #assertFree(place: string): void {
    const obstacle = this.#holds.obstacle('pull', place)
    if (!obstacle) return
    const isOfSite = obstacle === 'removal' || obstacle === 'start' || obstacle === 'stop'
    throw new DependencySyncError(
      isOfSite ? '站点正在执行另一项操作，请稍后拉取。' : '站点正在保存云端、同步依赖或更新编辑器，请完成后重试。',
    )
  }

  async #pullWithStatus(root: string, scope: SiteOwnershipScope): Promise<SiteGitPullResult> {
    const key = rootKeyOf(root)
    const enter = (phase: SiteGitPullPhase) => this.#phases.set(key, { phase, scope })
    enter('checking')
    try {
      const { git } = await this.#registry.subject(root)
      const before = await this.#repositories.status(root)
      enter('updating')
      await this.refresh(root, git.remoteUrl)
      enter('verifying')
      const repo = await this.#repositories.status(root)
      const site = await this.#registry.byRoot(root)
      if (site?.git) {
        const fetched = { ...site, git: { ...site.git, lastFetchAt: repo.checkedAt } }
        await this.#registry.persist(fetched, () => scope.assertCurrent())
      }
      const isPending = await this.#packages.arePending(root).catch(() => false)
      return { repo, changed: before.head !== repo.head, ...(isPending && { dependenciesPending: true }) }
    } finally {
      this.#phases.delete(key)
    }
  }

  /**
   * What the installed packages belong to is noted before the files change, and that they may no longer do so after. Where
   * that can't be told, the cloud's news comes all the same.
   */
  async #notingPackages(root: string, pull: () => Promise<void>): Promise<void> {
    const note = () => this.#packages.records.pending(root).catch(() => undefined)
    await note()
    try {
      await pull()
    } catch (failure) {
      if (!(failure instanceof LocalSiteGitProcessActiveError)) await note()
      throw failure
    }
    await note()
  }

  async #fastForward(root: string, remoteUrl: string, options: RemoteGitOptions): Promise<void> {
    const { operation, dirtyFiles, conflicts } = await this.#repositories.workState(root, false)
    if (operation?.kind === 'merge' || operation?.kind === 'rebase') throw new SiteNeedsIntegrationError('unfinished')
    const run = gitReader(this.#base.git(), root, { confirmExit: true })
    if (dirtyFiles.length && !operation && !conflicts.length) {
      if (await refillEmptied(root, run)) return await this.#fastForward(root, remoteUrl, options)
      const { behind } = await this.#repositories.integrationSnapshot(root, true, false)
      if (behind > 0) throw new SiteNeedsIntegrationError('local-and-remote')
      return
    }
    await assertLocalSiteGitWorkflow(this.#base.git(), root, 'pull')
    const { git } = await this.#registry.subject(root)
    const ref = `refs/heads/${git.branch}`
    const fetch = ['-C', root, 'fetch', '--progress', '--recurse-submodules=no', 'origin', ref]
    const gitDir = await readGitDir(run)
    await duringChange(gitDir, async () => {
      await this.runRemoteGit(fetch, root, remoteUrl, {
        idleTimeoutMs: LONGEST_PAUSE_MS,
        ...options,
        confirmExit: true,
      })
      await fastForward({ root, gitDir, run }, 'FETCH_HEAD')
    })
  }
}
