/*
 * Carries out confirmed offers to install or sync a project's packages, and takes back an
 * interrupted exchange. An offer is taken by its token and then runs under two guards: one ends
 * the work when the account changes or the application stops, the other holds the project so that
 * no second work on its packages runs beside it. An install inspects the project before and after,
 * then records the packages and registers the site. A sync needs a registered site, claims its
 * server, validates the result and records it. Checks are repeated after waits, because the
 * project, the account or the repository may have changed meanwhile.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { readEditorUpdateRecovery } from '../editor/install.ts'
import { recoverInterrupted } from '../editor/interrupted.ts'
import { EDITOR_PACKAGE } from '../editor/version.ts'
import { DependencySyncError, LocalSiteInstallError } from '../errors.ts'
import type { ProjectHolds } from '../holds.ts'
import { settlePackages } from '../runtime/half-install.ts'
import { DependencyLock } from '../runtime/lock-file.ts'
import { verifyManualDependencies } from '../runtime/manual-install.ts'
import { DEPENDENCY_GROUPS, dependencyFingerprint, readText, recordOf } from '../runtime/package-inputs.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import { syncSiteDependencies } from '../runtime/package-sync.ts'
import { dependencyRecovery, inspectDependencySync } from '../runtime/sync-admission.ts'
import type { SiteOwnerKey } from '../site.ts'
import type { SitesBase } from './base.ts'
import type { ProjectTemplate } from './creation/template.ts'
import { inspect, visualEditorConfigured } from './inspection.ts'
import type { SiteDependencyOffer, SiteInstallOffer, SitePackages } from './packages.ts'
import type { SiteRegistration } from './registration.ts'
import type { SiteRegistry } from './registry.ts'
import type { SiteServers } from './servers.ts'
import type { UnfinishedWork } from './unfinished-work.ts'
import type { LocalSiteView, SiteViews } from './views.ts'

/**
 * 600,000 ms. It limits the install of a project; a sync isn't given this value.
 */
const INSTALL_TIMEOUT_MS = 10 * 60_000
/**
 * Handed to isServedByUs, as a server that somebody else runs can't be stopped from here.
 */
const SERVED_BY_OTHERS = {
  external: '站点由其他程序启动，请先在原终端停止，再同步依赖。',
  unsettled: '请等站点进程操作完成后再同步依赖。',
}

export interface SiteInstallResult {
  site: LocalSiteView
  /** The project's Astro configuration has yet to be made fit for the visual editor. */
  configurationRequired: boolean
}

/**
 * Passed by name, so the order in which the parts are given doesn't matter.
 */
interface Parts {
  base: SitesBase
  holds: ProjectHolds
  registry: SiteRegistry
  views: SiteViews
  packages: SitePackages
  servers: SiteServers
  template: ProjectTemplate
  registration: SiteRegistration
  unfinished: UnfinishedWork
}

interface Work {
  /** Aborts when the work was given up, or somebody else is signed in. */
  signal: AbortSignal
  /** Looks for itself, for what can't be undone. */
  assertAccount: () => void
}

/** Installs and syncs the packages of projects, each after the user has confirmed an offer. */
export class SiteInstalls {
  readonly #base: SitesBase
  readonly #holds: ProjectHolds
  readonly #registry: SiteRegistry
  readonly #views: SiteViews
  readonly #packages: SitePackages
  readonly #servers: SiteServers
  readonly #template: ProjectTemplate
  readonly #registration: SiteRegistration
  readonly #unfinished: UnfinishedWork

  constructor({ base, holds, registry, views, packages, servers, template, registration, unfinished }: Parts) {
    this.#base = base
    this.#holds = holds
    this.#registry = registry
    this.#views = views
    this.#packages = packages
    this.#servers = servers
    this.#template = template
    this.#registration = registration
    this.#unfinished = unfinished
  }

  /** Carries out the offer that the user has confirmed. */
  async carryOut(token: string): Promise<SiteInstallResult> {
    // The kind of offer follows from where the token is found. Syncs are asked first, and a token
    // they know but no longer give out has expired, so it isn't tried as an install.
    const { syncs, installs } = this.#packages
    if (syncs.has(token)) {
      const offer = syncs.take(token)
      if (!offer) throw new DependencySyncError('依赖同步确认已过期，请重新检查。')
      return await this.#whileSignedIn(offer, (work) => this.#hold(offer.root, () => this.#synchronise(offer, work)))
    }
    const offer = installs.take(token)
    if (!offer) throw new Error('local site setup offer is invalid or expired')
    return await this.#whileSignedIn(offer, async (work) => {
      // Looked at before the hold is taken, to refuse a project that needs a recovery or a sync
      // first. The look takes time, so #hold asks about obstacles once more.
      if (await this.#isClosed(offer.root)) {
        throw new DependencySyncError('站点正在更新或依赖已变化，请重新检查后同步。')
      }
      // An obstacle found by #hold is already of the right class and passes through unchanged, as
      // do other errors.
      return await this.#hold(offer.root, () => this.#install(offer, work)).catch((cause) => {
        // The user is told only causes of this class.
        throw cause instanceof LocalSiteInstallError ? new DependencySyncError(cause.message, { cause }) : cause
      })
    })
  }

  /** Takes back an exchange of packages that was interrupted, as the user has asked for. False without such a site. */
  async recover(id: string): Promise<boolean> {
    const site = await this.#registry.byId(id)
    // Asked before the site is checked, so without a process service even an unknown id ends in an
    // error and not in false.
    const processes = this.#base.processesOrThrow()
    if (!site) return false
    await this.#hold(site.root, async () => {
      // The claim is taken before asking who serves the site and is kept until the recovery has
      // ended, also when it fails.
      const release = this.#servers.claim(site, processes)
      try {
        const isRunning = await this.#servers.isServedByUs(site, processes, SERVED_BY_OTHERS)
        // Our own server must be stopped before the packages under it are put back.
        if (isRunning) await processes.stopForEditorUpdate(id)
        await recoverInterrupted(site.root)
      } finally {
        release()
      }
    })
    return true
  }

  /** The work ends as soon as somebody else is signed in, and with the application. */
  async #whileSignedIn<Result>(
    { owner }: { owner: SiteOwnerKey },
    operation: (work: Work) => Promise<Result>,
  ): Promise<Result> {
    // Once aborted it stays so: if the owner signs in again, the work does not resume.
    const change = new AbortController()
    const check = () => {
      if (!this.#base.isSignedIn(owner)) change.abort(new Error('local site setup account changed'))
    }
    const signal = AbortSignal.any([change.signal, this.#unfinished.signal])
    // Checks the account itself instead of waiting for the watch to report a change. The signal is
    // then tested, so the end of the application is noticed here too.
    const assertAccount = () => {
      check()
      signal.throwIfAborted()
    }
    // Listening starts before the work does, so a change between the two isn't missed.
    const endWatch = this.#base.ownership.watch.listen(check)
    // Being async, it turns a throw of the first assertAccount into a rejection. Thrown directly,
    // it would skip the finally below and leave the listener in place.
    const work = async () => {
      assertAccount()
      return await operation({ signal, assertAccount })
    }
    return await this.#unfinished.awaited(work()).finally(endWatch)
  }

  async #hold<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
    // Nothing is awaited between the question and the call of during, so no other code can run in
    // between.
    if (this.#holds.obstacle('install', root)) throw new DependencySyncError('站点正在执行另一项操作，请稍后重试。')
    return await this.#holds.during('packages', root, work)
  }

  /** Only a site can be synchronised. In any other project an install that has failed may have left a new lock file. */
  async #isClosed(root: string): Promise<boolean> {
    // An unfinished editor update closes any project, registered or not. What is asked after that
    // depends on whether the project is a site.
    if (this.#holds.obstacle('install', root) || (await readEditorUpdateRecovery(root))) return true
    const isSite = (await this.#registry.byRoot(root)) !== undefined
    return isSite ? await this.#packages.arePending(root) : !!(await dependencyRecovery(root))
  }

  /** Installs what a project lacks, and registers it. */
  async #install(offer: SiteInstallOffer, { signal, assertAccount }: Work): Promise<SiteInstallResult> {
    const { root, packageManager, installKind, isInstalled } = offer
    // Time has passed since the offer was confirmed, so the project is inspected again instead of
    // relying on what the offer says.
    const found = await inspect(root)
    // If everything was installed already, the project only has to be a site still. Otherwise
    // manager and kind must be the same: an offer for pnpm lapses when the project now names npm.
    // The digest must match in both cases.
    const isOffered =
      found.canonicalRoot === root &&
      (isInstalled ? found.site : found.packageManager === packageManager && found.installKind === installKind) &&
      found.manifestDigest === offer.manifestDigest
    if (!isOffered) throw new Error('local site setup offer no longer matches the project')
    const processes = this.#base.processesOrThrow()
    assertAccount()
    // Skipped for a project that lacks nothing, which is then only checked and registered.
    if (!isInstalled) await processes.installDependencies(root, installKind, { signal, timeoutMs: INSTALL_TIMEOUT_MS })

    signal.throwIfAborted()
    // An install that ends without an error proves little, so the project must now pass as a site.
    // This newer result is also the one that gets registered.
    const { site } = await inspect(root)
    if (!site) throw new Error('local site dependencies did not pass validation after installation')
    if (!(await installedLockMatches(root, packageManager))) {
      throw new Error('installed visual editor does not match the project lockfile')
    }
    await this.#template.recover(root, signal)
    // Taken after the install, which may have changed the lock file. It comes before
    // assertAccount, so that nothing is awaited between that check and the start of the recording.
    const fingerprint = await dependencyFingerprint(root)
    assertAccount()
    await this.#packages.records.installed(root, fingerprint)
    // Registration comes last, so a project whose install failed doesn't become a site. It gets
    // assertAccount to look again for itself.
    const stored = await this.#registration.register(site, assertAccount)
    return { site: this.#views.of(stored), configurationRequired: !(await visualEditorConfigured(root)) }
  }

  /** Brings the packages of a site in line with its lock file, or checks that the user has done so. */
  async #synchronise(
    { root, snapshot, verificationOnly }: SiteDependencyOffer,
    { signal, assertAccount }: Work,
  ): Promise<SiteInstallResult> {
    // The site may have been removed since the offer was made.
    const site = await this.#registry.byRoot(root)
    if (!site) throw new DependencySyncError('站点已移除，请重新添加后同步。')
    await this.#servers.assertGitAllowsStart(site)
    // Asked by the site's id, whereas #hold asked by the root: starting and stopping are held
    // under the id.
    if ((await readEditorUpdateRecovery(root)) || this.#holds.obstacle('sync', site.id)) {
      throw new DependencySyncError('站点正在操作或等待恢复，请稍后重试。')
    }
    const processes = this.#base.processes()
    if (!processes) throw new DependencySyncError('站点进程服务不可用，请稍后重试。')
    // The user confirmed a certain state of the project. If its fingerprint is another one now,
    // the offer no longer describes what would be installed.
    if ((await dependencyFingerprint(root)) !== snapshot.fingerprint) {
      throw new DependencySyncError('项目文件已变化，请重新检查依赖。')
    }
    signal.throwIfAborted()
    const release = this.#servers.claim(site, processes)
    try {
      const isRunning = await this.#servers.isServedByUs(site, processes, SERVED_BY_OTHERS)
      assertAccount()
      // The server may go on running during a mere check, as syncSiteDependencies isn't called
      // then.
      if (isRunning && !verificationOnly) await processes.stopForEditorUpdate(site.id)
      // Asked a second time, because the repository may have changed while the server was being
      // stopped.
      await this.#servers.assertGitAllowsStart(site)
      signal.throwIfAborted()

      // Set by validate and read after it, to decide about the configuration.
      let lacksEditor = false
      const validate = async () => {
        // Must be the sole issue: with a second one the joined text differs and the sync fails.
        // Without an editor the lock file isn't compared, as there is no installed version to
        // read.
        const found = await inspect(root)
        // The next start offers to add it.
        lacksEditor = found.issues.join() === 'missing-visual-editor-dependency'
        if (lacksEditor || (found.site && (await installedLockMatches(root, snapshot.manager)))) return
        throw new DependencySyncError('依赖安装结果未通过站点和锁文件校验，请检查后重试。')
      }
      if (verificationOnly) {
        await verifyManualDependencies(root, await inspectDependencySync(root, true))
        // Before validate, because inspect finds no packages in a folder that counts as half
        // installed.
        await settlePackages(root)
        await validate()
      } else {
        // Bound, since the method is handed over as a plain function and would lose its this.
        const run = processes.runEditorUpdateCommand.bind(processes)
        await syncSiteDependencies(root, snapshot, { signal, assertCurrent: assertAccount, run, validate })
      }
      assertAccount()
      // Records the fingerprint that was confirmed and not a new one, so a file changed during the
      // sync doesn't pass as synchronised.
      await this.#packages.records.installed(root, snapshot.fingerprint)
      // Without the editor there is nothing to configure yet, so none is asked for.
      const configurationRequired = !lacksEditor && !(await visualEditorConfigured(root))
      return { site: this.#views.of(site), configurationRequired }
    } finally {
      release()
    }
  }
}

/** Whether the installed visual editor is the one that the project has locked. */
async function installedLockMatches(root: string, manager: SitePackageManagerKind): Promise<boolean> {
  // If the editor isn't installed in the project's own node_modules, this rejects instead of
  // answering false.
  const manifest = await readFile(path.join(root, 'node_modules', EDITOR_PACKAGE, 'package.json'), 'utf8')
  const { version } = JSON.parse(manifest)
  // For npm the shrinkwrap file goes before package-lock.json, as npm itself has it.
  const text =
    manager === 'pnpm'
      ? await readText(root, 'pnpm-lock.yaml')
      : ((await readText(root, 'npm-shrinkwrap.json')) ?? (await readText(root, 'package-lock.json')))
  // Without a lock file nothing confirms the installed version, so it doesn't match.
  if (!text) return false
  const lock = new DependencyLock(manager, text)
  // Where the older npm has it.
  const older = recordOf(recordOf(lock.content.dependencies)[EDITOR_PACKAGE]).version
  // The versions must be the same text; a range isn't enough. Without the check for a string, a
  // manifest with no version and a lock file with no entry would both be undefined and pass as
  // equal.
  return typeof version === 'string' && (lock.version(EDITOR_PACKAGE, DEPENDENCY_GROUPS) ?? older) === version
}
