import path from 'node:path'
import { SiteEditorUpdater } from '../editor/updates.ts'
import type { LocalSiteGitProcessActiveError } from '../errors.ts'
import { rootKeyOf } from '../paths.ts'
import { SiteDependencyState } from '../runtime/package-sync.ts'
import type { LocalSiteProcessManager } from '../runtime/processes.ts'
import { SiteOwnership, type SiteOwnershipScope } from '../sign-in.ts'
import type { LocalSiteGitRuntime, SiteOwnerKey } from '../site.ts'
import type { SiteGitPullPhase, SiteGitPullResult } from './copies/clone.ts'
import { LocalSiteProjectCreator } from './creation/creator.ts'
import { finishProject, type SiteProjectSetup } from './creation/steps.ts'
import type { SiteDependencyOffer, SiteInstallOffer } from './packages.ts'
import { editorUpdateHost } from './servers.ts'
import type { LocalSiteView } from './views.ts'

/** Many services of the host come and go, so they are asked for at every use. */
type Source<Value> = Value | (() => Value | undefined)

/**
 * What all operations on local sites share. Tables by root have its `rootKeyOf` as their key. Whoever tests a table and
 * then marks something in it does both without waiting in between: nothing else keeps two operations apart.
 */
export class LocalSitesState {
  readonly storagePath: string
  readonly fetcher: typeof fetch
  readonly validateProjectDirectory: (directory: string) => Promise<boolean>
  /** Nothing while nobody is signed in. */
  readonly updateOwner: () => SiteOwnerKey | undefined
  /** Whether a session is about to save the project. */
  readonly isSaving: (root: string) => boolean
  readonly ownership: SiteOwnership
  readonly hasProjectSetup: boolean
  private readonly processManagerSource: Source<LocalSiteProcessManager> | undefined
  private readonly gitRuntimeSource: Source<LocalSiteGitRuntime> | undefined
  private readonly projectSetup: (() => SiteProjectSetup | undefined) | undefined
  private cachedProjectSetup: SiteProjectSetup | undefined
  private cachedDependencyState: SiteDependencyState | undefined

  /** The last change of the registry that was asked for. */
  mutations: Promise<unknown> = Promise.resolve()
  /** By site id. */
  readonly pendingRemovals = new Map<string, Promise<LocalSiteView[]>>()
  readonly removingRoots = new Set<string>()
  /** Counts the beginnings and ends of removals, so that nobody registers what was removed meanwhile. */
  registrationGeneration = 0
  readonly removedRootGenerations = new Map<string, number>()

  /** By site id. A start that is cancelled ends without a server. */
  readonly pendingStarts = new Map<string, { token: { cancelled: boolean }; operation: Promise<boolean> }>()
  /** By site id. */
  readonly pendingStops = new Map<string, Promise<boolean | undefined>>()
  /** By site id. What a probe has found counts only while the generation is the same. */
  readonly probeGenerations = new Map<string, number>()
  /** Ids of sites that an editor update, a dependency sync or a restart holds. */
  readonly editorUpdateSiteIds = new Set<string>()
  readonly editorUpdater: SiteEditorUpdater

  /** By token, as are the next. */
  readonly setupOffers = new Map<string, SiteInstallOffer>()
  readonly dependencyOffers = new Map<string, SiteDependencyOffer>()
  /** Roots that an install, a sync or a restart holds. */
  readonly dependencySyncRoots = new Set<string>()
  readonly dependencySyncControllers = new Set<AbortController>()
  /** Awaited at the end. */
  readonly dependencySyncJobs = new Set<Promise<unknown>>()

  /** By what is cloned for whom. */
  readonly pendingClones = new Map<string, Promise<LocalSiteView>>()
  /** By the root that is cloned into. */
  readonly pendingCloneTargets = new Map<string, Promise<LocalSiteView>>()
  /** Like the next, but with the keys of `pendingClones`. */
  readonly uncertainClones = new Map<string, LocalSiteGitProcessActiveError>()
  /** Roots in which Git may still be at work. */
  readonly uncertainGitRoots = new Map<string, LocalSiteGitProcessActiveError>()
  readonly pendingPulls = new Map<string, Promise<void>>()
  readonly pendingGitPulls = new Map<string, Promise<SiteGitPullResult>>()
  readonly gitPullPhases = new Map<string, { phase: SiteGitPullPhase; scope: SiteOwnershipScope }>()
  /** Roots that are being saved, merged or uploaded for the first time. */
  readonly pendingSavePreparations = new Set<string>()
  /** Addresses that have refused the user, who is not asked to sign in there again. */
  readonly deniedGitRemotes = new Set<string>()

  legacyLinkAttempt: { scope: SiteOwnershipScope; job: Promise<void>; completedAt?: number } | undefined
  /** Awaited at the end. */
  readonly legacyLinkJobs = new Set<Promise<void>>()
  /** By site id. */
  readonly legacyLinkChecks = new Map<string, { scope: SiteOwnershipScope; checking: boolean }>()

  readonly projectCreator: LocalSiteProjectCreator
  /** Aborted at the end; nothing is registered any more then. */
  readonly projectRecoveryController = new AbortController()
  /** Awaited at the end. */
  readonly projectRecoveries = new Set<Promise<void>>()

  constructor(
    storagePath: string,
    fetcher = fetch,
    processManagerSource?: Source<LocalSiteProcessManager>,
    validateProjectDirectory = async (_directory: string) => true,
    gitRuntimeSource?: Source<LocalSiteGitRuntime>,
    projectSetup?: () => SiteProjectSetup | undefined,
    updateOwner: () => SiteOwnerKey | undefined = () => 'local',
    isSaving = (_root: string) => false,
    ownership = new SiteOwnership(
      () => undefined,
      async () => [],
    ),
  ) {
    this.storagePath = storagePath
    this.fetcher = fetcher
    this.processManagerSource = processManagerSource
    this.validateProjectDirectory = validateProjectDirectory
    this.gitRuntimeSource = gitRuntimeSource
    this.projectSetup = projectSetup
    this.hasProjectSetup = projectSetup !== undefined
    this.updateOwner = updateOwner
    this.isSaving = isSaving
    this.ownership = ownership
    this.editorUpdater = new SiteEditorUpdater(editorUpdateHost(this))
    this.projectCreator = new LocalSiteProjectCreator(
      (root, operation) => finishProject(this, root, operation),
      validateProjectDirectory,
      () => this.resolveProjectSetup(),
      async (root, operation) => {
        const manager = this.processManager()
        if (!manager) throw new Error('local site process control is unavailable')
        return await manager.resolveNewProjectEditorVersion(root, operation)
      },
    )
  }

  processManager(): LocalSiteProcessManager | undefined {
    const source = this.processManagerSource
    return typeof source === 'function' ? source() : source
  }

  /** What it starts ends with the ownership scope that it is called in. */
  gitRuntime(): LocalSiteGitRuntime | undefined {
    const source = this.gitRuntimeSource
    const runtime = typeof source === 'function' ? source() : source
    return runtime && this.ownership.runtime(runtime)
  }

  dependencyState(): SiteDependencyState {
    const directory = path.join(path.dirname(this.storagePath), 'site-dependencies')
    this.cachedDependencyState ??= new SiteDependencyState(directory)
    return this.cachedDependencyState
  }

  /** Asks again until there is one. */
  resolveProjectSetup(): SiteProjectSetup | undefined {
    this.cachedProjectSetup ??= this.projectSetup?.()
    return this.cachedProjectSetup
  }

  isGitSaving(root: string): boolean {
    return this.pendingSavePreparations.has(rootKeyOf(root)) || this.isSaving(root)
  }

  /** Whether anything holds the project, so that nothing else may begin there. A save may be left out. */
  isEditorUpdating(root: string, allowSave = false): boolean {
    const key = rootKeyOf(root)
    return (
      this.removingRoots.has(key) ||
      (!allowSave && this.isGitSaving(root)) ||
      this.editorUpdater.busy(root) ||
      this.dependencySyncRoots.has(key) ||
      this.pendingPulls.has(key) ||
      this.pendingGitPulls.has(key)
    )
  }

  /** Opens again what was closed by a Git process that has ended since. One failure may have closed several places. */
  async clearSettledQuarantine(
    quarantine: ReadonlyMap<string, LocalSiteGitProcessActiveError>,
    key: string,
  ): Promise<void> {
    const failure = quarantine.get(key)
    if (!(await failure?.recovered())) return
    for (const table of [this.uncertainGitRoots, this.uncertainClones]) {
      for (const [closed, reason] of table) if (reason === failure) table.delete(closed)
    }
  }

  /** What probes that are under way find counts no more. */
  invalidateProbes(siteId: string): void {
    this.probeGenerations.set(siteId, (this.probeGenerations.get(siteId) ?? 0) + 1)
  }

  /** The answer says whether what a probe that begins now finds still counts. */
  beginProbe(siteId: string): () => boolean {
    const generation = this.probeGenerations.get(siteId)
    return () =>
      !this.pendingStops.has(siteId) &&
      !this.pendingRemovals.has(siteId) &&
      this.probeGenerations.get(siteId) === generation
  }

  /** The start that was cancelled, which has yet to settle. */
  cancelPendingStart(siteId: string): Promise<boolean> | undefined {
    const pending = this.pendingStarts.get(siteId)
    if (pending) pending.token.cancelled = true
    return pending?.operation
  }
}
