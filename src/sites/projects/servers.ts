/*
 * Decides whether the dev server of a site may be looked for, started, restarted, stopped or
 * updated, and leaves the processes to the process manager. A start passes the holds, the account,
 * the registry, Git and the packages, then probes for a page that already answers, and asks for a
 * process only if there is none. A stop reaches a start under way through its abort controller,
 * which the start looks at between its steps. Editor updates come in through a host object: they
 * reserve the site, then stop and resume its server.
 */
import { readEditorUpdateRecovery } from '../editor/install.ts'
import type { SiteEditorUpdateHost } from '../editor/updates.ts'
import { DependencySyncError, EditorUpdateError } from '../errors.ts'
import { assertLocalSiteGitWorkflow } from '../git/status.ts'
import type { ProjectHolds } from '../holds.ts'
import type { LocalSiteProcessManager } from '../runtime/processes.ts'
import { LOCAL_SITE_PAGE_READY_TIMEOUT_MS, type SiteReadinessCheck } from '../runtime/readiness.ts'
import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../site.ts'
import type { SitesBase } from './base.ts'
import type { SitePackages } from './packages.ts'
import { type LocalSiteProbeResult, SITE_PAGE_PROBE_TIMEOUT_MS, type SiteProbes } from './probe.ts'
import type { SiteRegistry } from './registry.ts'
import type { LocalSiteView, SiteViews } from './views.ts'

interface Parts {
  base: SitesBase
  holds: ProjectHolds
  registry: SiteRegistry
  probes: SiteProbes
  views: SiteViews
  packages: SitePackages
}

/** Opens, starts and stops the servers of sites. Which process that is, the process manager knows. */
export class SiteServers {
  readonly #base: SitesBase
  readonly #holds: ProjectHolds
  readonly #registry: SiteRegistry
  readonly #probes: SiteProbes
  readonly #views: SiteViews
  readonly #packages: SitePackages
  /** By site id, for the start that is under way. One that is given up ends without a server. */
  readonly #starts = new Map<string, AbortController>()

  constructor({ base, holds, registry, probes, views, packages }: Parts) {
    this.#base = base
    this.#holds = holds
    this.#registry = registry
    this.#probes = probes
    this.#views = views
    this.#packages = packages
  }

  /** Looks for the site's server. Nothing for a site that is not registered. */
  async open(id: string): Promise<{ status: LocalSiteProbeResult['status']; site: LocalSiteView } | undefined> {
    // Begun before the first wait, so that the later checks can tell whether this look still
    // counts.
    const isCurrent = this.#probes.begin(id)
    const site = await this.#registry.byId(id)
    if (!site) return undefined
    await this.assertGitAllowsStart(site)
    // A function, so that the view is made when it is returned and not before the waits.
    const notRunning = () => ({ status: 'not-running' as const, site: this.#views.of(site) })
    if (await this.#isKeptClosed(site)) return notRunning()
    if (this.#holds.obstacle('open', site.root) || !isCurrent()) return notRunning()

    let found = await this.#probes.find(site)
    // The second look goes to the known ports with a timeout of its own. It keeps the run id of
    // the first, so that the check below covers both.
    if (found.status === 'not-running') {
      const patiently = { timeoutMs: SITE_PAGE_PROBE_TIMEOUT_MS, runId: found.runId }
      found = await this.#probes.look(site, this.#probes.knownPorts(site), patiently)
    }
    // A server may have ended or been replaced during the probe, and what was found of it must not
    // be recorded. Without a process manager there is no run to compare.
    const isOfRun = this.#base.processes()?.isProbeCurrent(id, found.runId) ?? true
    if (!isCurrent() || !isOfRun) return notRunning()
    this.#probes.record(found)
    return { status: found.status, site: this.#views.of(found.site) }
  }

  /** False when there is no such site. True also when the start was given up. */
  async start(id: string, account = this.#base.account()): Promise<boolean> {
    // Asked by id, under which claims are taken. A claimed site throws, while one being removed
    // counts as gone already.
    const obstacle = this.#holds.obstacle('start', id)
    if (obstacle === 'claim') throw new EditorUpdateError('站点正在更新编辑器，请稍候。')
    if (obstacle === 'removal') return false
    return await this.#holds.share('start', id, async () => {
      const cancellation = new AbortController()
      // Set before the work begins, so that a stop can reach the start from its first wait on.
      this.#starts.set(id, cancellation)
      try {
        return await this.#start(id, account, cancellation.signal)
      } finally {
        this.#starts.delete(id)
      }
    })
  }

  /** Only for servers of ours. False when there is no such site. */
  async restart(id: string, account = this.#base.account()): Promise<boolean> {
    const site = await this.#registry.byId(id)
    if (!site) return false
    const { root } = site
    await this.assertGitAllowsStart(site)
    // Asked by root and by id, since holds are taken under either: a claim under the id, an update
    // or package work under the root.
    const isChanged = !this.#base.isSignedIn(account) || this.#holds.obstacle('restart', root, id)
    if (isChanged || (await this.#packages.arePending(root))) {
      throw new DependencySyncError('站点或依赖状态已变化，请重新检查后再重启。')
    }
    const processes = this.#base.processes()
    if (!processes) throw new DependencySyncError('站点进程服务不可用。')
    // Asked again, because another operation may have begun while the packages were checked.
    if (this.#holds.obstacle('restart', root, id)) throw new DependencySyncError('站点正在操作，请稍后重试。')
    // Only the stopping happens under the hold and the claim. Both have to end before the start
    // below, which refuses a claimed site.
    await this.#holds.during('packages', root, async () => {
      const release = this.claim(site, processes)
      try {
        const isRunning = await this.isServedByUs(site, processes, {
          external: '站点由其他程序启动，请在原终端重新启动。',
          unsettled: '站点正在启动或停止，请稍后重试。',
        })
        // The probe took time. If the account has changed since, the server is left running.
        if (!this.#base.isSignedIn(account)) throw new DependencySyncError('账户已变化，未重新启动站点。')
        if (isRunning) await processes.stopForEditorUpdate(id)
      } finally {
        release()
      }
    })
    return await this.start(id, account)
  }

  /** Whether there was a server of ours to stop. Nothing for a site that is not registered. */
  async stop(id: string): Promise<boolean | undefined> {
    if (this.#holds.obstacle('stop', id)) throw new EditorUpdateError('站点正在更新编辑器，请在更新弹窗中取消。')
    return await this.#holds.share('stop', id, async () => {
      // The start is given up before the first wait, so that one still at its checks does not
      // launch a server after the stop. Its outcome is then awaited, so nothing is under way when
      // the stop answers, and its error is left to whoever called the start.
      const start = this.giveUpStart(id)
      const site = await this.#registry.byId(id)
      const hasStopped = (await this.#base.processes()?.stop(id)) ?? false
      await start?.catch(() => undefined)
      return site && hasStopped
    })
  }

  /** The start that was given up, which has yet to settle. */
  giveUpStart(id: string): Promise<unknown> | undefined {
    this.#starts.get(id)?.abort()
    return this.#holds.underWay('start', id)
  }

  /** Keeps starts, stops and removals away from the site until the answer is called. */
  claim(site: LocalSite, processes: LocalSiteProcessManager): () => void {
    // Comes first, so that no hold is left behind if the process manager refuses.
    const releaseProcess = processes.reserveEditorUpdate(site.root)
    const release = this.#holds.take('claim', site.id)
    return () => {
      release()
      releaseProcess()
    }
  }

  /** For a claimed site. Refuses one that somebody else runs, or that is on its way. */
  async isServedByUs(
    site: LocalSite,
    processes: LocalSiteProcessManager,
    refusals: { external: string; unsettled: string },
  ): Promise<boolean> {
    const found = await this.#probes.find(site)
    // Recorded before the snapshot is read, so that a server found just now counts in it.
    this.#probes.record(found)
    const { status, managed } = processes.snapshot(site.id)
    // With status `stopped`, an open page and `managed` false, somebody else serves the site and
    // it is refused. With `running` and `managed` true the answer is true, and with `stopped` and
    // no page it is false.
    const isServed = status === 'running' || found.status === 'open'
    if (status === 'external-running' || (isServed && !managed)) throw new DependencySyncError(refusals.external)
    if (status === 'starting' || status === 'stopping') throw new DependencySyncError(refusals.unsettled)
    return status === 'running'
  }

  async assertGitAllowsStart({ root, git }: LocalSite): Promise<void> {
    if (git) await assertLocalSiteGitWorkflow(this.#base.git(), root, 'start')
  }

  /** What editor updates do to sites. */
  forUpdates(): SiteEditorUpdateHost {
    const { ownership, account } = this.#base
    return {
      installed: (site, fingerprint) => this.#packages.records.installed(site.root, fingerprint),
      owner: account,
      watchOwner: (listener) => ownership.watch.listen(() => listener()),
      hold: (root) => this.#holds.take('update', root),
      site: (root) => this.#registry.byRoot(root),
      reserve: (site) => this.#reserveForUpdate(site),
      // The process manager is looked up at each call, so a host that is kept for long gets a
      // refusal once there is none.
      stop: async ({ id }) => await this.#processesForUpdate().stopForEditorUpdate(id),
      start: (site) => this.#resumeAfterUpdate(site),
      snapshot: (site) => this.#views.of(site).runtime,
      run: async (...command) => await this.#processesForUpdate().runEditorUpdateCommand(...command),
    }
  }

  async #start(id: string, account: SiteOwnerKey | undefined, givenUp: AbortSignal): Promise<boolean> {
    const assertAccount = () => {
      if (!this.#base.isSignedIn(account)) throw new Error('local site start account changed')
    }
    // A removal may begin after `start` has checked the holds, and ends the start just as a stop
    // does.
    const isGivenUp = () => givenUp.aborted || this.#holds.has('removal', id)
    assertAccount()
    const site = await this.#registry.byId(id)
    if (!site) return false
    await this.assertGitAllowsStart(site)
    if (await this.#isKeptClosed(site)) {
      throw new DependencySyncError('项目依赖已变化，请先确认同步依赖，再启动站点。')
    }
    if (this.#holds.has('update', site.root) || (await readEditorUpdateRecovery(site.root))) {
      throw new EditorUpdateError('站点正在更新或等待恢复，请先处理编辑器更新。')
    }
    // True, because false is kept for a site that does not exist.
    if (isGivenUp()) return true

    const found = await this.#probes.find(site)
    // Both checks come before the record, so a probe made for another account or a given-up start
    // leaves no trace.
    assertAccount()
    if (isGivenUp()) return true
    this.#probes.record(found)
    // Any open page of the site will do, whoever runs its server.
    if (found.status === 'open') return true
    await this.#base.processesOrThrow().start(site, this.#readinessOf(site), false, assertAccount)
    return true
  }

  async #isKeptClosed({ root }: LocalSite): Promise<boolean> {
    return !!this.#holds.obstacle('start', root) || (await this.#packages.arePending(root))
  }

  #readinessOf(site: LocalSite): SiteReadinessCheck {
    return async (port, runId, signal) => {
      const timeoutMs = LOCAL_SITE_PAGE_READY_TIMEOUT_MS
      // Looks only at the port of the run being started, so that another server of the site cannot
      // pass for it.
      const found = await this.#probes.look(site, [port], { timeoutMs, runId, signal })
      return found.status === 'open' ? found.site : undefined
    }
  }

  async #reserveForUpdate(site: LocalSite): Promise<() => void> {
    const { id, root } = site
    // The holds are asked after the wait, and the claim follows without another one, so nothing
    // can begin in between.
    if ((await this.#packages.arePending(root)) || this.#holds.obstacle('update the editor', root, id)) {
      throw new EditorUpdateError('站点正在执行另一项操作，请稍后更新。')
    }
    const release = this.claim(site, this.#processesForUpdate('站点进程服务不可用，请稍后重试。'))
    try {
      this.#probes.record(await this.#probes.find(site))
      return release
    } catch (error) {
      // The caller never gets the release if the probe fails, so the claim has to end here.
      release()
      throw error
    }
  }

  /** The updated editor has to show itself on the site's page. */
  async #resumeAfterUpdate(site: LocalSite): Promise<LocalSiteRuntime> {
    if (await this.#packages.arePending(site.root)) {
      throw new DependencySyncError('依赖尚未完成同步，未重启站点。')
    }
    const account = this.#base.account()
    const assertAccount = () => {
      if (!this.#base.isSignedIn(account)) throw new EditorUpdateError('账户已变化，未重启站点。')
    }
    assertAccount()
    const processes = this.#processesForUpdate('客户端正在关闭，未重启站点。')
    const runtime = await processes.resumeAfterEditorUpdate(site, this.#readinessOf(site), assertAccount)
    if (runtime.status !== 'running') return runtime
    // A runtime may come without a port, and the registered one is used then.
    const { port = site.port } = runtime
    const { status } = await this.#probes.look(site, [port], { timeoutMs: SITE_PAGE_PROBE_TIMEOUT_MS })
    if (status === 'open') return runtime
    // A server that fails the look is stopped before the error, so that none stays running behind
    // a failed update.
    await processes.stop(site.id)
    throw new EditorUpdateError('更新后站点健康检查未通过，请检查启动错误。')
  }

  #processesForUpdate(refusal = '站点进程服务不可用。'): LocalSiteProcessManager {
    const processes = this.#base.processes()
    if (!processes) throw new EditorUpdateError(refusal)
    return processes
  }
}
