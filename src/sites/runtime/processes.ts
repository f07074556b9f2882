import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'
import type { DesktopNpmRuntime } from '../../runtimes/npm.ts'
import { EditorUpdateError, LocalSiteInstallError } from '../errors.ts'
import { isAbsoluteHostPath, rootKeyOf } from '../paths.ts'
import type { LocalSite, LocalSiteRuntime } from '../site.ts'
import { LocalSiteCommands, type LocalSiteCommandsOptions, type SiteInstallKind } from './commands.ts'
import { type LocalSiteInstallOptions, LocalSiteInstalls } from './installs.ts'
import { failureMessage, pageError, processFailureMessage } from './output.ts'
import { isServedBy, type OwnedProcess, requestEnd, runtimeUrl, saysPortConflict } from './owned-process.ts'
import { type SitePackageManagerKind, setsNodeOptions, supportsAstroIgnoreLock } from './package-manager.ts'
import type { AllocatePort } from './ports.ts'
import { monotonicNow, type SiteReadinessCheck, type SiteReadinessOptions, untilReady } from './readiness.ts'
import { createSiteRunId } from './run-identity.ts'
import { EXIT_UNCONFIRMED, ServerProcesses, STARTING } from './server-processes.ts'

const DEFAULT_READINESS_TIMEOUT_MS = 120_000
const MAX_START_ATTEMPTS = 3
const UPDATE_EXIT_TIMEOUT_MS = 15_000
const STOPPED: LocalSiteRuntime = Object.freeze({ status: 'stopped', managed: false })

/** What the lookup of the newest editor needs of the creation of a project. */
export interface EditorVersionOperation {
  signal: AbortSignal
  progress(stage: 'dependencies', detail?: string): void
}

export interface LocalSiteProcessManagerOptions extends LocalSiteCommandsOptions, SiteReadinessOptions {
  /** Makes a project's Astro configuration fit for the visual editor. */
  ensureEditorConfig: (root: string) => Promise<unknown>
  latestEditorVersion: (
    root: string,
    npm: DesktopNpmRuntime,
    subprocess: SubprocessService,
    operation: EditorVersionOperation,
  ) => Promise<string>
  /** For all launches of a start together. */
  readinessTimeoutMs?: number
  allocatePort?: AllocatePort
}

interface PendingStart {
  rootKey: string
  runId: string
  isCancelled: boolean
}

/**
 * Owns the dev servers of local sites, and decides for each project whether it starts, installs packages or is held by
 * an update. It ends only what it has started, never a server for the port it listens on.
 */
export class LocalSiteProcessManager {
  readonly #options: LocalSiteProcessManagerOptions
  readonly #platform: NodeJS.Platform
  readonly #now: () => number
  readonly #commands: LocalSiteCommands
  readonly #installs: LocalSiteInstalls
  readonly #servers: ServerProcesses
  readonly #starts = new Map<string, { start: PendingStart; operation: Promise<LocalSiteRuntime> }>()
  /** Root keys of projects that an editor update, a dependency sync or a restart holds for itself. */
  readonly #reservations = new Set<string>()
  #isClosed = false

  constructor(options: LocalSiteProcessManagerOptions) {
    this.#options = options
    this.#platform = options.platform ?? process.platform
    this.#now = options.now ?? monotonicNow
    this.#commands = new LocalSiteCommands(options)
    this.#installs = new LocalSiteInstalls(this.#commands, options)
    this.#servers = new ServerProcesses(options.allocatePort)
  }

  snapshot(siteId: string): LocalSiteRuntime {
    return this.#servers.get(siteId)?.runtime ?? this.#servers.observations.get(siteId) ?? STOPPED
  }

  decorate<Site extends LocalSite>(site: Site): Site & { runtime: LocalSiteRuntime } {
    return { ...site, runtime: this.snapshot(site.id) }
  }

  /** For probes of the site's page. It must never be stored or sent anywhere. */
  getRunId(siteId: string): string | undefined {
    return this.#servers.get(siteId)?.runId ?? this.#starts.get(siteId)?.start.runId
  }

  /**
   * Settles when the site is ready, or stopped because the start was cancelled. `authorize` throws when the caller may
   * not start it any more. Only the holder of the project's reservation is an `editorUpdateOwner`.
   */
  async start(
    site: LocalSite,
    isReady: SiteReadinessCheck,
    editorUpdateOwner = false,
    authorize?: () => void,
  ): Promise<LocalSiteRuntime> {
    this.#assertUsable(site.root)
    const rootKey = rootKeyOf(site.root)
    if (this.#installs.has(rootKey) || (this.#reservations.has(rootKey) && !editorUpdateOwner)) {
      throw new Error('cannot start a local site while its dependencies are being installed')
    }
    const pending = this.#starts.get(site.id)
    if (pending) return await pending.operation
    const owned = this.#servers.get(site.id)
    if (owned) {
      if (owned.runtime.status !== 'failed' && !owned.stopRequested) return owned.runtime
      throw new Error(owned.runtime.message ?? 'local site process has not finished stopping')
    }
    const start = { rootKey, runId: createSiteRunId(), isCancelled: false }
    this.#servers.observations.set(site.id, STARTING)
    const operation = this.#launchUntilReady(site, start, isReady, authorize).finally(() =>
      this.#starts.delete(site.id),
    )
    this.#starts.set(site.id, { start, operation })
    return await operation
  }

  async resumeAfterEditorUpdate(
    site: LocalSite,
    isReady: SiteReadinessCheck,
    authorize?: () => void,
  ): Promise<LocalSiteRuntime> {
    if (!this.#reservations.has(rootKeyOf(site.root))) {
      throw new EditorUpdateError('编辑器更新不再持有站点操作权。')
    }
    return await this.start(site, isReady, true, authorize)
  }

  /** Answers whether there was a process of ours to stop. */
  async stop(siteId: string): Promise<boolean> {
    const pending = this.#starts.get(siteId)
    if (pending) pending.start.isCancelled = true
    const owned = this.#servers.get(siteId)
    if (!owned) {
      if (!pending) return false
      this.#servers.observations.delete(siteId)
      await pending.operation.catch(() => undefined)
      return false
    }
    owned.runtime = { status: 'stopping', managed: true, port: owned.port, url: runtimeUrl(owned.port) }
    requestEnd(owned)
    if (!(await this.#servers.confirmExit(owned))) throw new Error(EXIT_UNCONFIRMED)
    return true
  }

  /** Ends everything, for good. */
  async stopAll(): Promise<void> {
    this.#isClosed = true
    const starts = [...this.#starts.values()]
    for (const { start } of starts) start.isCancelled = true
    await Promise.all([
      this.#servers.endAll(),
      Promise.allSettled(starts.map(({ operation }) => operation)),
      this.#installs.cancelAll(),
    ])
    if (this.#servers.hasAny()) throw new Error(EXIT_UNCONFIRMED)
  }

  /** Holds a project for an editor update, a dependency sync or a restart, until the answer is called. */
  reserveEditorUpdate(root: string): () => void {
    const rootKey = rootKeyOf(root)
    const isTaken = this.#reservations.has(rootKey) || this.#installs.has(rootKey) || this.#isStarting(rootKey)
    if (this.#isClosed || isTaken) throw new EditorUpdateError('站点正在执行另一项操作，请稍后更新。')
    this.#reservations.add(rootKey)
    let isHeld = true
    return () => {
      if (isHeld) this.#reservations.delete(rootKey)
      isHeld = false
    }
  }

  /** For the holder of the project's reservation. */
  async stopForEditorUpdate(siteId: string): Promise<void> {
    const owned = this.#servers.get(siteId)
    if (!owned) throw new EditorUpdateError('无法确认站点进程归属，更新未执行。')
    requestEnd(owned)
    if (!(await this.#servers.confirmExit(owned, UPDATE_EXIT_TIMEOUT_MS))) {
      throw new EditorUpdateError('站点进程尚未完全退出，请停止后再更新。')
    }
  }

  /** Whether a probe that was made with this run id still says something about the site. */
  isProbeCurrent(siteId: string, runId: string | undefined): boolean {
    const start = this.#starts.get(siteId)?.start
    if (this.#isClosed || start?.isCancelled) return false
    const owned = this.#servers.get(siteId)
    if (!owned) return !start && runId === undefined
    return !owned.stopRequested && owned.runtime.status !== 'failed' && owned.runId === runId
  }

  /** Takes over what a probe has found, with the site as it was found. */
  observeProbe(
    siteId: string,
    status: 'open' | 'not-running' | 'plugin-inactive',
    site: LocalSite,
    runId: string | undefined,
  ): void {
    if (!this.isProbeCurrent(siteId, runId)) return
    const owned = this.#servers.get(siteId)
    const { port, url } = site
    if (owned) {
      if (status === 'open' && isServedBy(owned, site)) owned.runtime = { status: 'running', managed: true, port, url }
    } else if (status === 'open') {
      this.#servers.observations.set(siteId, { status: 'external-running', managed: false, port, url })
    } else {
      this.#servers.observations.delete(siteId)
    }
  }

  /** For a site that is no longer registered. */
  forget(siteId: string): void {
    if (this.#servers.get(siteId) || this.#starts.has(siteId)) {
      throw new Error('cannot forget a local site while its process is active')
    }
    this.#servers.observations.delete(siteId)
  }

  async installDependencies(root: string, kind: SiteInstallKind, options?: LocalSiteInstallOptions): Promise<void> {
    this.#assertUsable(root)
    if (!['project', 'visual-editor'].includes(kind)) {
      throw new Error('local site dependency install kind is unsupported')
    }
    options?.signal.throwIfAborted()
    const rootKey = rootKeyOf(root)
    if (this.#reservations.has(rootKey)) throw new EditorUpdateError('此站点正在更新编辑器，请稍候。')
    if (this.#isStarting(rootKey) || this.#servers.runsIn(rootKey)) {
      throw new Error('cannot install dependencies while this local site is starting or running')
    }
    await this.#installs.install(root, kind, options)
  }

  /** For the holder of the project's reservation. `args` is the whole command without its program. */
  async runEditorUpdateCommand(
    manager: SitePackageManagerKind,
    cwd: string,
    args: readonly string[],
    signal: AbortSignal,
  ): Promise<void> {
    if (this.#isClosed) throw new EditorUpdateError('客户端正在关闭，更新已停止。')
    await this.#installs.runUpdateCommand(manager, cwd, args, signal)
  }

  async resolveNewProjectEditorVersion(root: string, operation: EditorVersionOperation): Promise<string> {
    const { npmRuntime, subprocess, latestEditorVersion } = this.#options
    if (this.#isClosed || !npmRuntime) {
      throw new LocalSiteInstallError('客户端内置的建站运行环境不可用，无法查询最新编辑器。')
    }
    return await latestEditorVersion(root, npmRuntime, subprocess, operation)
  }

  #assertUsable(root: string): void {
    if (this.#isClosed) throw new Error('local site process manager is closed')
    if (!isAbsoluteHostPath(root, this.#platform)) throw new Error('local site project root must be absolute')
  }

  #isStarting(rootKey: string): boolean {
    return this.#starts.values().some(({ start }) => start.rootKey === rootKey)
  }

  #isGivenUp(start: PendingStart): boolean {
    return start.isCancelled || this.#isClosed
  }

  async #launchUntilReady(
    site: LocalSite,
    start: PendingStart,
    isReady: SiteReadinessCheck,
    authorize: (() => void) | undefined,
  ): Promise<LocalSiteRuntime> {
    try {
      const packageManager = await this.#commands.resolvePackageManager(site.root)
      const ignoreAstroLock = await supportsAstroIgnoreLock(site.root)
      const findNode = () => this.#commands.findNode(packageManager).catch(() => undefined)
      let node = (await setsNodeOptions(site.root)) ? await findNode() : undefined
      const command = (port: number, runId: string) =>
        this.#commands.devServer({ root: site.root, port, runId, packageManager, ignoreAstroLock, node })
      const coldDeadline = this.#now() + (this.#options.readinessTimeoutMs ?? DEFAULT_READINESS_TIMEOUT_MS)
      const rejectedPorts = new Set<number>()
      for (let attempt = 1; !this.#isGivenUp(start); attempt++) {
        const owned = await this.#servers.launch(site, rejectedPorts, (port) => {
          if (this.#isGivenUp(start)) return undefined
          authorize?.()
          start.runId = createSiteRunId()
          return { runId: start.runId, handle: this.#options.subprocess.spawn(command(port, start.runId)) }
        })
        if (!owned) break
        const isOfLaunch = (found: LocalSite) => isServedBy(owned, found)
        const readiness = await untilReady({ launch: owned, coldDeadline, isReady, isOfLaunch }, this.#options)
        if (readiness.site && !owned.stopRequested) return await this.#accept(owned, readiness.site, authorize)

        const isCollision = readiness.isCollision || saysPortConflict(owned)
        // Whoever holds the project may have stopped it.
        const hasGone = this.#servers.get(site.id) !== owned && 'local site process exited before becoming ready'
        const failure = owned.exitMessage ?? (hasGone || readiness.failure)
        await this.#servers.giveUp(owned)
        if (this.#isGivenUp(start)) break
        if (!isCollision || attempt === MAX_START_ATTEMPTS || this.#now() >= coldDeadline) {
          // A page that breaks midway comes without the editor, which is not what is wrong with it.
          const broken = failure === readiness.failure && pageError(owned.handle)
          const base = isCollision
            ? 'local site port was taken during startup'
            : [broken, failure].filter(Boolean).join('\n\n')
          const message = processFailureMessage(owned.handle, base)
          this.#servers.observations.set(site.id, { status: 'failed', managed: false, message })
          throw new Error(message)
        }
        rejectedPorts.add(owned.port)
        // It may have been ours nevertheless: settings of npm and pnpm keep our start-up script from it, too.
        node ??= await findNode()
        this.#servers.observations.set(site.id, STARTING)
      }
    } catch (error) {
      if (!this.#isGivenUp(start)) {
        if (this.#servers.observations.get(site.id)?.status !== 'failed') {
          this.#servers.observations.set(site.id, { status: 'failed', managed: false, message: failureMessage(error) })
        }
        throw error
      }
    }
    this.#servers.observations.delete(site.id)
    return STOPPED
  }

  async #accept(
    owned: OwnedProcess,
    { port, url }: LocalSite,
    authorize: (() => void) | undefined,
  ): Promise<LocalSiteRuntime> {
    try {
      authorize?.()
    } catch (error) {
      await this.#servers.giveUp(owned)
      throw error
    }
    owned.runtime = { status: 'running', managed: true, port, url }
    return owned.runtime
  }
}
