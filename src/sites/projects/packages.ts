import path from 'node:path'
import { readEditorUpdateRecovery } from '../editor/install.ts'
import { DependencySyncError } from '../errors.ts'
import type { ProjectHolds } from '../holds.ts'
import { localSiteDirectoryName, sameLocalSiteProjectRoot } from '../paths.ts'
import type { SiteInstallKind } from '../runtime/commands.ts'
import { verifyManualDependencies } from '../runtime/manual-install.ts'
import { detectLocalSitePackageManager, type SitePackageManagerKind } from '../runtime/package-manager.ts'
import { SiteDependencyState } from '../runtime/package-records.ts'
import { type DependencySnapshot, dependencyRecovery, inspectDependencySync } from '../runtime/sync-admission.ts'
import type { SiteOwnerKey } from '../site.ts'
import type { SitesBase } from './base.ts'
import { inspect, type LocalSiteInspection, type LocalSiteIssue } from './inspection.ts'
import { newToken, Offers } from './offers.ts'
import type { SiteRegistry } from './registry.ts'
import type { LocalSiteView, SiteViews } from './views.ts'

/** Work on a project's packages that the user may confirm. */
export interface SiteSetupOffer {
  token: string
  root: string
  projectName: string
  kind: 'install-project-dependencies' | 'install-visual-editor' | 'sync-project-dependencies'
  packageManager?: SitePackageManagerKind
  /** It has its packages, and its own script is to make what it lacks. */
  runsScript?: true
  /** The user has installed the packages, and they are only compared with the lock file. */
  verificationOnly?: true
  /** Why this can't be done here; the token is good for nothing then. */
  blockedReason?: string
}

export interface SiteSetup {
  issues: LocalSiteIssue[]
  setup: SiteSetupOffer
}

/** Of a project that only lacks packages. */
export interface SiteInstallOffer {
  owner: SiteOwnerKey
  root: string
  packageManager: SitePackageManagerKind
  installKind: SiteInstallKind
  manifestDigest: string
  /** It has its packages, and lacks what its own script makes. */
  isInstalled?: true
}

/** Of a site whose packages are no longer those that its files ask for. */
export interface SiteDependencyOffer {
  root: string
  owner: SiteOwnerKey
  snapshot: DependencySnapshot
  verificationOnly?: true
}

interface Parts {
  base: SitesBase
  holds: ProjectHolds
  registry: SiteRegistry
  views: SiteViews
}

/** Whether projects have the packages that they ask for, and what the user may have done about it. */
export class SitePackages {
  /** To which files of a project its packages belong. */
  readonly records: SiteDependencyState
  readonly installs = new Offers<SiteInstallOffer>()
  readonly syncs = new Offers<SiteDependencyOffer>()
  readonly #base: SitesBase
  readonly #holds: ProjectHolds
  readonly #registry: SiteRegistry
  readonly #views: SiteViews

  constructor({ base, holds, registry, views }: Parts) {
    this.records = new SiteDependencyState(path.join(base.home, 'site-dependencies'))
    this.#base = base
    this.#holds = holds
    this.#registry = registry
    this.#views = views
  }

  /** Whether the project's packages need work before it may start. Packages that the user has put right are accepted. */
  async arePending(root: string): Promise<boolean> {
    const { records } = this
    if (await dependencyRecovery(root)) return true
    if (!(await records.pending(root))) return false
    const isHeld = async () => !!this.#holds.obstacle('install', root) || !!(await readEditorUpdateRecovery(root))
    if (await isHeld()) return true
    try {
      const snapshot = await inspectDependencySync(root, true)
      if (!(await records.canAdopt(root))) return true
      await verifyManualDependencies(root, snapshot)
      if ((await dependencyRecovery(root)) || (await isHeld())) return true
      await records.installed(root, snapshot.fingerprint)
      return false
    } catch {
      return true
    }
  }

  /** What helps the project to start. Nothing when it may start as it is. */
  async setupFor(root: string): Promise<SiteSetup | undefined> {
    // A record that can't be read is no reason to keep the site closed: a sync writes it anew.
    const isPending = await this.arePending(root).catch(() => true)
    if (isPending) return { issues: [], setup: await this.#offerSync(root) }
    await this.records.removeQuestions(root)
    const inspection = await inspect(root)
    const setup = this.offerInstall(inspection)
    return setup && { issues: inspection.issues, setup }
  }

  async setupForSite(id: string): Promise<(SiteSetup & { site: LocalSiteView }) | undefined> {
    const site = await this.#registry.byId(id)
    const offer = site && (await this.setupFor(site.root))
    return offer && { site: this.#views.of(site), ...offer }
  }

  /** Nothing when no install can mend what was found. */
  offerInstall(inspection: LocalSiteInspection, isInstalled?: true): SiteSetupOffer | undefined {
    const { canonicalRoot: root, projectName, packageManager, installKind, manifestDigest } = inspection
    const owner = this.#base.account()
    if (!root || !projectName || !packageManager || !installKind || !manifestDigest) return undefined
    if (!this.#base.processes() || owner === undefined) return undefined
    const token = this.installs.add({ owner, root, packageManager, installKind, manifestDigest, isInstalled })
    const kind = installKind === 'project' ? 'install-project-dependencies' : 'install-visual-editor'
    return { token, root, projectName, packageManager, kind, ...(isInstalled && { runsScript: true }) }
  }

  /** For a project whose own script has to run before it is a site. Nothing when nobody can be asked. */
  async offerCompletion(inspection: LocalSiteInspection): Promise<SiteSetupOffer | undefined> {
    const { canonicalRoot = '' } = inspection
    // The script runs with npm, whatever the project says of itself.
    const packageManager = await detectLocalSitePackageManager(canonicalRoot).catch(() => 'npm' as const)
    return this.offerInstall({ ...inspection, packageManager, installKind: 'project' }, true)
  }

  /** Nobody may confirm any more what was offered for the project. */
  withdrawOffers(root: string): void {
    const isOfProject = (offer: { root: string }) => sameLocalSiteProjectRoot(root, offer.root)
    this.installs.withdraw(isOfProject)
    this.syncs.withdraw(isOfProject)
  }

  async #offerSync(root: string): Promise<SiteSetupOffer> {
    const owner = this.#base.account()
    if (owner === undefined) throw new DependencySyncError('请先登录，再同步站点依赖。')
    const project = { root, projectName: localSiteDirectoryName(root), kind: 'sync-project-dependencies' as const }
    const offer = async (mode: { verificationOnly?: true }) => {
      const snapshot = await inspectDependencySync(root, mode.verificationOnly)
      const token = this.syncs.add({ owner, root, snapshot, ...mode })
      return { token, ...project, packageManager: snapshot.manager, ...mode }
    }
    try {
      return await offer({})
    } catch (error) {
      const blockedReason =
        error instanceof DependencySyncError
          ? error.message
          : '无法安全读取项目依赖配置，请手动核对 package.json 和锁文件后重试。'
      return await offer({ verificationOnly: true }).catch(() => ({ token: newToken(), ...project, blockedReason }))
    }
  }
}
