import type { SiteOwnerKey } from '../local-site.ts'
import type { SiteInstallKind } from '../runtime/local-site-commands.ts'
import type { SitePackageManagerKind } from '../runtime/local-site-package-manager.ts'
import type { DependencySnapshot } from '../runtime/site-dependency-sync.ts'
import type { LocalSiteInspection, LocalSiteIssue } from './local-site-inspection.ts'
import type { LocalSiteView } from './local-site-view.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** Work on a project's packages that the user may confirm. */
export interface SiteSetupOffer {
  token: string
  root: string
  projectName: string
  kind: 'install-project-dependencies' | 'install-visual-editor' | 'sync-project-dependencies'
  packageManager?: SitePackageManagerKind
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
  projectName: string
  packageManager: SitePackageManagerKind
  installKind: SiteInstallKind
  manifestDigest: string
  createdAt: number
}

/** Of a site whose packages are no longer those that its files ask for. */
export interface SiteDependencyOffer {
  root: string
  owner: SiteOwnerKey
  createdAt: number
  snapshot: DependencySnapshot
  verificationOnly?: true
}

export interface SiteInstallResult {
  site: LocalSiteView
  /** The project's Astro configuration has yet to be made fit for the visual editor. */
  configurationRequired: boolean
}

/** Whether the project's packages need work before it may start. */
export async function dependenciesPending(_state: LocalSitesState, _root: string): Promise<boolean> {
  throw new Error('dependency checks of sites are not built yet')
}

/** Nothing when the project may start as it is. */
export async function setupOfferForRoot(_state: LocalSitesState, _root: string): Promise<SiteSetup | undefined> {
  throw new Error('setup offers of sites are not built yet')
}

export async function setupOfferForSite(
  _state: LocalSitesState,
  _id: string,
): Promise<(SiteSetup & { site: LocalSiteView }) | undefined> {
  throw new Error('setup offers of sites are not built yet')
}

/** Nothing when no install can mend what was found. */
export function createSetupOffer(state: LocalSitesState, _inspection: LocalSiteInspection): SiteSetupOffer | undefined {
  if (!state.processManager()) return undefined
  throw new Error('setup offers of sites are not built yet')
}

/** Carries out the offer that the user has confirmed. */
export async function installDependencies(_state: LocalSitesState, _token: string): Promise<SiteInstallResult> {
  throw new Error('dependency installs of sites are not built yet')
}
