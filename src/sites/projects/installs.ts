import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { readEditorUpdateRecovery } from '../editor/install.ts'
import { EDITOR_PACKAGE } from '../editor/version.ts'
import { DependencySyncError } from '../errors.ts'
import { settlePackages } from '../runtime/half-install.ts'
import { DependencyLock } from '../runtime/lock-file.ts'
import { DEPENDENCY_GROUPS, dependencyFingerprint, readText, recordOf } from '../runtime/package-inputs.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import {
  dependencyRecovery,
  inspectDependencySync,
  syncSiteDependencies,
  verifyManualDependencies,
} from '../runtime/package-sync.ts'
import type { SiteOwnerKey } from '../site.ts'
import { recoverProject } from './creation/steps.ts'
import { inspect, visualEditorConfigured } from './inspection.ts'
import type { LocalSitesState } from './local-sites-state.ts'
import { dependenciesPending, type SiteDependencyOffer, type SiteInstallOffer, takeOffer } from './packages.ts'
import { persist, readPersistedSites } from './registry.ts'
import { assertGitAllowsStart, claimSite, isChanging, isServedByUs, whileHeld } from './servers.ts'
import { decorate, type LocalSiteView } from './views.ts'

const INSTALL_TIMEOUT_MS = 10 * 60_000
const OWNER_WATCH_MS = 100
const BUSY = '站点正在执行另一项操作，请稍后重试。'

export interface SiteInstallResult {
  site: LocalSiteView
  /** The project's Astro configuration has yet to be made fit for the visual editor. */
  configurationRequired: boolean
}

/** Carries out the offer that the user has confirmed. */
export async function installDependencies(state: LocalSitesState, token: string): Promise<SiteInstallResult> {
  if (state.dependencyOffers.has(token)) {
    const offer = takeOffer(state.dependencyOffers, token)
    if (!offer) throw new DependencySyncError('依赖同步确认已过期，请重新检查。')
    return await whileSignedIn(state, offer.owner, async (work) => {
      if (state.isEditorUpdating(offer.root)) throw new DependencySyncError(BUSY)
      return await whileHeld(state, offer.root, () => synchronise(state, offer, work))
    })
  }
  const offer = takeOffer(state.setupOffers, token)
  if (!offer) throw new Error('local site setup offer is invalid or expired')
  return await whileSignedIn(state, offer.owner, async (work) => {
    if (await isClosedToInstalls(state, offer.root)) {
      throw new DependencySyncError('站点正在更新或依赖已变化，请重新检查后同步。')
    }
    if (state.isEditorUpdating(offer.root)) throw new DependencySyncError(BUSY)
    return await whileHeld(state, offer.root, () => install(state, offer, work))
  })
}

interface Work {
  signal: AbortSignal
  /** Throws when the work was cancelled, or somebody else is signed in. */
  assertCurrent: () => void
}

/** The work is cancelled as soon as somebody else is signed in, and with the application. */
async function whileSignedIn<Result>(
  state: LocalSitesState,
  owner: SiteOwnerKey,
  operation: (work: Work) => Promise<Result>,
): Promise<Result> {
  const cancellation = new AbortController()
  const { signal } = cancellation
  const check = () => {
    if (state.updateOwner() !== owner) cancellation.abort(new Error('local site setup account changed'))
  }
  const assertCurrent = () => {
    check()
    signal.throwIfAborted()
  }
  const timer = setInterval(check, OWNER_WATCH_MS).unref()
  const job = (async () => {
    assertCurrent()
    return await operation({ signal, assertCurrent })
  })()
  state.dependencySyncControllers.add(cancellation)
  state.dependencySyncJobs.add(job)
  try {
    return await job
  } finally {
    clearInterval(timer)
    state.dependencySyncControllers.delete(cancellation)
    state.dependencySyncJobs.delete(job)
  }
}

/** Only a site can be synchronised. In any other project an install that has failed may have left a new lock file. */
async function isClosedToInstalls(state: LocalSitesState, root: string): Promise<boolean> {
  if (state.isEditorUpdating(root) || (await readEditorUpdateRecovery(root))) return true
  const isSite = (await readPersistedSites(state)).some((site) => site.root === root)
  return isSite ? await dependenciesPending(state, root) : !!(await dependencyRecovery(root))
}

/** Installs what a project lacks, and registers it. */
async function install(
  state: LocalSitesState,
  offer: SiteInstallOffer,
  { signal, assertCurrent }: Work,
): Promise<SiteInstallResult> {
  const { root, packageManager, installKind } = offer
  const found = await inspect(root)
  const isOffered =
    found.canonicalRoot === root &&
    found.packageManager === packageManager &&
    found.installKind === installKind &&
    found.manifestDigest === offer.manifestDigest
  if (!isOffered) throw new Error('local site setup offer no longer matches the project')
  const manager = state.processManager()
  if (!manager) throw new Error('local site process control is unavailable')
  assertCurrent()
  await manager.installDependencies(root, installKind, { signal, timeoutMs: INSTALL_TIMEOUT_MS })

  assertCurrent()
  const { site } = await inspect(root)
  if (!site) throw new Error('local site dependencies did not pass validation after installation')
  if (!(await installedLockMatches(root, packageManager))) {
    throw new Error('installed visual editor does not match the project lockfile')
  }
  assertCurrent()
  await recoverProject(state, root, signal)
  assertCurrent()
  await state.dependencyState().installed(root, await dependencyFingerprint(root))
  const stored = await persist(state, site, assertCurrent)
  return { site: decorate(state, stored), configurationRequired: !(await visualEditorConfigured(root)) }
}

/** Brings the packages of a site in line with its lock file, or checks that the user has done so. */
async function synchronise(
  state: LocalSitesState,
  { root, snapshot, verificationOnly }: SiteDependencyOffer,
  { signal, assertCurrent }: Work,
): Promise<SiteInstallResult> {
  const site = (await readPersistedSites(state)).find((candidate) => candidate.root === root)
  if (!site) throw new DependencySyncError('站点已移除，请重新添加后同步。')
  await assertGitAllowsStart(state, site)
  if ((await readEditorUpdateRecovery(root)) || isChanging(state, site.id)) {
    throw new DependencySyncError('站点正在操作或等待恢复，请稍后重试。')
  }
  const manager = state.processManager()
  if (!manager) throw new DependencySyncError('站点进程服务不可用，请稍后重试。')
  if ((await dependencyFingerprint(root)) !== snapshot.fingerprint) {
    throw new DependencySyncError('项目文件已变化，请重新检查依赖。')
  }
  assertCurrent()
  const release = claimSite(state, manager, site)
  try {
    const isRunning = await isServedByUs(state, manager, site, {
      external: '站点由其他程序启动，请先在原终端停止，再同步依赖。',
      unsettled: '请等站点进程操作完成后再同步依赖。',
    })
    assertCurrent()
    if (isRunning && !verificationOnly) await manager.stopForEditorUpdate(site.id)
    await assertGitAllowsStart(state, site)
    assertCurrent()

    let lacksEditor = false
    const validate = async () => {
      const found = await inspect(root)
      // The next start offers to add it.
      lacksEditor = found.issues.join() === 'missing-visual-editor-dependency'
      if (lacksEditor || (found.site && (await installedLockMatches(root, snapshot.manager)))) return
      throw new DependencySyncError('依赖安装结果未通过站点和锁文件校验，请检查后重试。')
    }
    if (verificationOnly) {
      await verifyManualDependencies(root, await inspectDependencySync(root, true))
      await settlePackages(root)
      await validate()
    } else {
      const run = manager.runEditorUpdateCommand.bind(manager)
      await syncSiteDependencies(root, snapshot, { signal, assertCurrent, run, validate })
    }
    assertCurrent()
    await state.dependencyState().installed(root, snapshot.fingerprint)
    const configurationRequired = !lacksEditor && !(await visualEditorConfigured(root))
    return { site: decorate(state, site), configurationRequired }
  } finally {
    release()
  }
}

/** Whether the installed visual editor is the one that the project has locked. */
async function installedLockMatches(root: string, manager: SitePackageManagerKind): Promise<boolean> {
  const manifest = await readFile(path.join(root, 'node_modules', EDITOR_PACKAGE, 'package.json'), 'utf8')
  const { version } = JSON.parse(manifest)
  const text =
    manager === 'pnpm'
      ? await readText(root, 'pnpm-lock.yaml')
      : ((await readText(root, 'npm-shrinkwrap.json')) ?? (await readText(root, 'package-lock.json')))
  if (!text) return false
  const lock = new DependencyLock(manager, text)
  // Where the older npm has it.
  const older = recordOf(recordOf(lock.content.dependencies)[EDITOR_PACKAGE]).version
  return typeof version === 'string' && (lock.version(EDITOR_PACKAGE, DEPENDENCY_GROUPS) ?? older) === version
}
