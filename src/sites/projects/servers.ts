import { readEditorUpdateRecovery } from '../editor/install.ts'
import type { SiteEditorUpdateHost } from '../editor/updates.ts'
import { DependencySyncError, EditorUpdateError } from '../errors.ts'
import { assertLocalSiteGitWorkflow } from '../git/status.ts'
import { rootKeyOf } from '../paths.ts'
import type { LocalSiteProcessManager } from '../runtime/processes.ts'
import { LOCAL_SITE_PAGE_READY_TIMEOUT_MS, type SiteReadinessCheck } from '../runtime/readiness.ts'
import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../site.ts'
import { gitRuntimeOrThrow } from './copies/sections.ts'
import type { LocalSitesState } from './local-sites-state.ts'
import { dependenciesPending } from './packages.ts'
import {
  findServer,
  knownPorts,
  type LocalSiteProbeResult,
  probeSite,
  recordProbe,
  SITE_PAGE_PROBE_TIMEOUT_MS,
} from './probe.ts'
import { readPersistedSites } from './registry.ts'
import { decorate, type LocalSiteView } from './views.ts'

/** Looks for the site's server. Nothing for a site that is not registered. */
export async function openSite(
  state: LocalSitesState,
  id: string,
): Promise<{ status: LocalSiteProbeResult['status']; site: LocalSiteView } | undefined> {
  const isCurrent = state.beginProbe(id)
  const site = await registeredSite(state, id)
  if (!site) return undefined
  await assertGitAllowsStart(state, site)
  const notRunning = () => ({ status: 'not-running' as const, site: decorate(state, site) })
  if ((await isKeptClosed(state, site)) || state.isEditorUpdating(site.root) || !isCurrent()) return notRunning()

  const ports = knownPorts(state, site)
  let found = await findServer(state, site)
  if (found.status === 'not-running') {
    found = await probeSite(state, site, ports, ports, SITE_PAGE_PROBE_TIMEOUT_MS, found.runId)
  }
  const isOfRun = state.processManager()?.isProbeCurrent(id, found.runId) ?? true
  if (!isCurrent() || !isOfRun) return notRunning()
  recordProbe(state, found)
  return { status: found.status, site: decorate(state, found.site) }
}

/** False when there is no such site. True also when the start was cancelled. */
export async function startSite(state: LocalSitesState, id: string, owner: SiteOwnerKey | undefined): Promise<boolean> {
  if (state.editorUpdateSiteIds.has(id)) throw new EditorUpdateError('站点正在更新编辑器，请稍候。')
  if (state.pendingRemovals.has(id)) return false
  const pending = state.pendingStarts.get(id)
  if (pending) return await pending.operation
  state.invalidateProbes(id)
  const token = { cancelled: false }
  const operation = startOwned(state, id, token, owner).finally(() => state.pendingStarts.delete(id))
  state.pendingStarts.set(id, { token, operation })
  return await operation
}

async function startOwned(
  state: LocalSitesState,
  id: string,
  token: { readonly cancelled: boolean },
  owner: SiteOwnerKey | undefined,
): Promise<boolean> {
  const assertOwner = () => {
    if (!isOwner(state, owner)) throw new Error('local site start account changed')
  }
  const isGivenUp = () => token.cancelled || state.pendingRemovals.has(id)
  assertOwner()
  const site = await registeredSite(state, id)
  if (!site) return false
  await assertGitAllowsStart(state, site)
  if (await isKeptClosed(state, site)) {
    throw new DependencySyncError('项目依赖已变化，请先确认同步依赖，再启动站点。')
  }
  if (state.editorUpdater.busy(site.root) || (await readEditorUpdateRecovery(site.root))) {
    throw new EditorUpdateError('站点正在更新或等待恢复，请先处理编辑器更新。')
  }
  if (isGivenUp()) return true

  const found = await findServer(state, site)
  assertOwner()
  if (isGivenUp()) return true
  recordProbe(state, found)
  if (found.status === 'open') return true
  const manager = state.processManager()
  if (!manager) throw new Error('local site process control is unavailable')
  await manager.start(site, readinessOf(state, site), false, assertOwner)
  return true
}

/** Only for servers of ours. False when there is no such site. */
export async function restartSite(
  state: LocalSitesState,
  id: string,
  owner: SiteOwnerKey | undefined,
): Promise<boolean> {
  const site = await registeredSite(state, id)
  if (!site) return false
  await assertGitAllowsStart(state, site)
  if (!isOwner(state, owner) || isChanging(state, id) || (await isKeptClosed(state, site))) {
    throw new DependencySyncError('站点或依赖状态已变化，请重新检查后再重启。')
  }
  const manager = state.processManager()
  if (!manager) throw new DependencySyncError('站点进程服务不可用。')
  if (isChanging(state, id) || state.isEditorUpdating(site.root)) {
    throw new DependencySyncError('站点正在操作，请稍后重试。')
  }
  await whileHeld(state, site.root, async () => {
    const release = claimSite(state, manager, site)
    try {
      const isRunning = await isServedByUs(state, manager, site, {
        external: '站点由其他程序启动，请在原终端重新启动。',
        unsettled: '站点正在启动或停止，请稍后重试。',
      })
      if (!isOwner(state, owner)) throw new DependencySyncError('账户已变化，未重新启动站点。')
      if (isRunning) await manager.stopForEditorUpdate(id)
    } finally {
      release()
    }
  })
  return await startSite(state, id, owner)
}

/** Whether there was a server of ours to stop. Nothing for a site that is not registered. */
export async function stopSite(state: LocalSitesState, id: string): Promise<boolean | undefined> {
  if (state.editorUpdateSiteIds.has(id)) {
    throw new EditorUpdateError('站点正在更新编辑器，请在更新弹窗中取消。')
  }
  const pending = state.pendingStops.get(id)
  if (pending) return await pending
  state.invalidateProbes(id)
  const stop = stopOwned(state, id, state.cancelPendingStart(id)).finally(() => {
    state.invalidateProbes(id)
    state.pendingStops.delete(id)
  })
  state.pendingStops.set(id, stop)
  return await stop
}

async function stopOwned(
  state: LocalSitesState,
  id: string,
  cancelledStart: Promise<boolean> | undefined,
): Promise<boolean | undefined> {
  const site = await registeredSite(state, id)
  const hasStopped = (await state.processManager()?.stop(id)) ?? false
  await cancelledStart?.catch(() => undefined)
  return site && hasStopped
}

/** What editor updates do to sites. It is made together with the state, so it may only use that later. */
export function editorUpdateHost(state: LocalSitesState): SiteEditorUpdateHost {
  return {
    installed: (site, fingerprint) => state.dependencyState().installed(site.root, fingerprint),
    owner: () => state.updateOwner(),
    site: async (root) => (await readPersistedSites(state)).find((site) => site.root === root),
    reserve: (site) => reserveForUpdate(state, site),
    stop: async ({ id }) => await managerForUpdate(state).stopForEditorUpdate(id),
    start: (site) => resumeAfterUpdate(state, site),
    snapshot: (site) => decorate(state, site).runtime,
    run: async (...command) => await managerForUpdate(state).runEditorUpdateCommand(...command),
  }
}

async function reserveForUpdate(state: LocalSitesState, site: LocalSite): Promise<() => void> {
  const { id, root } = site
  const isBusy =
    (await dependenciesPending(state, root)) ||
    isChanging(state, id) ||
    state.dependencySyncRoots.has(rootKeyOf(root)) ||
    state.pendingPulls.size > 0 ||
    state.pendingGitPulls.size > 0 ||
    state.isGitSaving(root)
  if (isBusy) throw new EditorUpdateError('站点正在执行另一项操作，请稍后更新。')
  const release = claimSite(state, managerForUpdate(state, '站点进程服务不可用，请稍后重试。'), site)
  try {
    recordProbe(state, await findServer(state, site))
    return release
  } catch (error) {
    release()
    throw error
  }
}

/** The updated editor has to show itself on the site's page. */
async function resumeAfterUpdate(state: LocalSitesState, site: LocalSite): Promise<LocalSiteRuntime> {
  if (await dependenciesPending(state, site.root)) {
    throw new DependencySyncError('依赖尚未完成同步，未重启站点。')
  }
  const owner = state.updateOwner()
  const assertOwner = () => {
    if (!isOwner(state, owner)) throw new EditorUpdateError('账户已变化，未重启站点。')
  }
  assertOwner()
  const manager = managerForUpdate(state, '客户端正在关闭，未重启站点。')
  const runtime = await manager.resumeAfterEditorUpdate(site, readinessOf(state, site), assertOwner)
  if (runtime.status !== 'running') return runtime
  const { port = site.port } = runtime
  const runId = manager.getRunId(site.id)
  const { status } = await probeSite(state, site, [port], [port], SITE_PAGE_PROBE_TIMEOUT_MS, runId)
  if (status === 'open') return runtime
  await manager.stop(site.id)
  throw new EditorUpdateError('更新后站点健康检查未通过，请检查启动错误。')
}

function managerForUpdate(state: LocalSitesState, refusal = '站点进程服务不可用。'): LocalSiteProcessManager {
  const manager = state.processManager()
  if (!manager) throw new EditorUpdateError(refusal)
  return manager
}

/** Keeps everything else away from the project. */
export async function whileHeld<Result>(
  state: LocalSitesState,
  root: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const key = rootKeyOf(root)
  state.dependencySyncRoots.add(key)
  try {
    return await operation()
  } finally {
    state.dependencySyncRoots.delete(key)
  }
}

/** Keeps starts, stops and removals away from the site until the answer is called. */
export function claimSite(state: LocalSitesState, manager: LocalSiteProcessManager, site: LocalSite): () => void {
  const release = manager.reserveEditorUpdate(site.root)
  state.editorUpdateSiteIds.add(site.id)
  state.invalidateProbes(site.id)
  return () => {
    state.editorUpdateSiteIds.delete(site.id)
    release()
  }
}

/** For a claimed site. Refuses one that somebody else runs, or that is on its way. */
export async function isServedByUs(
  state: LocalSitesState,
  manager: LocalSiteProcessManager,
  site: LocalSite,
  refusals: { external: string; unsettled: string },
): Promise<boolean> {
  const found = await findServer(state, site)
  recordProbe(state, found)
  const { status, managed } = manager.snapshot(site.id)
  const isServed = status === 'running' || found.status === 'open'
  if (status === 'external-running' || (isServed && !managed)) throw new DependencySyncError(refusals.external)
  if (status === 'starting' || status === 'stopping') throw new DependencySyncError(refusals.unsettled)
  return status === 'running'
}

/** Whether the site is being started, stopped or removed. */
export function isChanging(state: LocalSitesState, id: string): boolean {
  return state.pendingStarts.has(id) || state.pendingStops.has(id) || state.pendingRemovals.has(id)
}

export async function assertGitAllowsStart(state: LocalSitesState, { root, git }: LocalSite): Promise<void> {
  if (git) await assertLocalSiteGitWorkflow(gitRuntimeOrThrow(state), root, 'start')
}

async function isKeptClosed(state: LocalSitesState, { root }: LocalSite): Promise<boolean> {
  return state.isEditorUpdating(root) || (await dependenciesPending(state, root))
}

function isOwner(state: LocalSitesState, owner: SiteOwnerKey | undefined): boolean {
  return owner !== undefined && owner === state.updateOwner()
}

async function registeredSite(state: LocalSitesState, id: string): Promise<LocalSite | undefined> {
  return (await readPersistedSites(state)).find((site) => site.id === id)
}

function readinessOf(state: LocalSitesState, site: LocalSite): SiteReadinessCheck {
  return async (port, runId, signal) => {
    const found = await probeSite(state, site, [port], [port], LOCAL_SITE_PAGE_READY_TIMEOUT_MS, runId, signal)
    return found.status === 'open' ? found.site : undefined
  }
}
