import { randomBytes } from 'node:crypto'
import { readEditorUpdateRecovery } from '../editor/install.ts'
import { DependencySyncError } from '../errors.ts'
import { localSiteDirectoryName } from '../paths.ts'
import type { SiteInstallKind } from '../runtime/commands.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import {
  type DependencySnapshot,
  dependencyRecovery,
  inspectDependencySync,
  verifyManualDependencies,
} from '../runtime/package-sync.ts'
import type { SiteOwnerKey } from '../site.ts'
import { inspect, type LocalSiteInspection, type LocalSiteIssue } from './inspection.ts'
import type { LocalSitesState } from './local-sites-state.ts'
import { readPersistedSites } from './registry.ts'
import { decorate, type LocalSiteView } from './views.ts'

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

const SETUP_OFFER_TTL_MS = 10 * 60_000
const MAX_SETUP_OFFERS = 16

/** Whether the project's packages need work before it may start. Packages that the user has put right are accepted. */
export async function dependenciesPending(state: LocalSitesState, root: string): Promise<boolean> {
  if (await dependencyRecovery(root)) return true
  const dependencies = state.dependencyState()
  if (!(await dependencies.pending(root))) return false
  const isHeld = async () => state.isEditorUpdating(root) || !!(await readEditorUpdateRecovery(root))
  if (await isHeld()) return true
  try {
    const snapshot = await inspectDependencySync(root, true)
    if (!(await dependencies.canAdopt(root))) return true
    await verifyManualDependencies(root, snapshot)
    if ((await dependencyRecovery(root)) || (await isHeld())) return true
    await dependencies.installed(root, snapshot.fingerprint)
    return false
  } catch {
    return true
  }
}

/** Nothing when the project may start as it is, or when no install can mend what it lacks. */
export async function setupOfferForRoot(state: LocalSitesState, root: string): Promise<SiteSetup | undefined> {
  const isPending = await dependenciesPending(state, root).catch(() => true)
  if (isPending) return { issues: [], setup: await offerSync(state, root) }
  const inspection = await inspect(root)
  const setup = createSetupOffer(state, inspection)
  return setup && { issues: inspection.issues, setup }
}

export async function setupOfferForSite(
  state: LocalSitesState,
  id: string,
): Promise<(SiteSetup & { site: LocalSiteView }) | undefined> {
  const site = (await readPersistedSites(state)).find((candidate) => candidate.id === id)
  const offer = site && (await setupOfferForRoot(state, site.root))
  return offer && { site: decorate(state, site), ...offer }
}

/** Nothing when no install can mend what was found. */
export function createSetupOffer(state: LocalSitesState, inspection: LocalSiteInspection): SiteSetupOffer | undefined {
  const { canonicalRoot: root, projectName, packageManager, installKind, manifestDigest } = inspection
  const owner = state.updateOwner()
  if (!root || !projectName || !packageManager || !installKind || !manifestDigest) return undefined
  if (!state.processManager() || owner === undefined) return undefined
  const offer = { owner, root, projectName, packageManager, installKind, manifestDigest, createdAt: Date.now() }
  const kind = installKind === 'project' ? 'install-project-dependencies' : 'install-visual-editor'
  return { token: keep(state.setupOffers, offer), root, projectName, packageManager, kind }
}

/** Every offer is good for one use. Nothing when it is gone or too old. */
export function takeOffer<Offer extends { createdAt: number }>(
  offers: Map<string, Offer>,
  token: string,
): Offer | undefined {
  const offer = offers.get(token)
  offers.delete(token)
  return offer && !isExpired(offer) ? offer : undefined
}

async function offerSync(state: LocalSitesState, root: string): Promise<SiteSetupOffer> {
  const owner = state.updateOwner()
  if (owner === undefined) throw new DependencySyncError('请先登录，再同步站点依赖。')
  const project = { root, projectName: localSiteDirectoryName(root), kind: 'sync-project-dependencies' as const }
  const offer = async (mode: { verificationOnly?: true }) => {
    const snapshot = await inspectDependencySync(root, mode.verificationOnly)
    const token = keep(state.dependencyOffers, { root, owner, createdAt: Date.now(), snapshot, ...mode })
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

function keep<Offer extends { createdAt: number }>(offers: Map<string, Offer>, offer: Offer): string {
  for (const [token, known] of offers) if (isExpired(known)) offers.delete(token)
  for (const token of offers.keys()) if (offers.size >= MAX_SETUP_OFFERS) offers.delete(token)
  const token = newToken()
  offers.set(token, offer)
  return token
}

function isExpired({ createdAt }: { createdAt: number }): boolean {
  return Date.now() - createdAt > SETUP_OFFER_TTL_MS
}

function newToken(): string {
  return randomBytes(32).toString('base64url')
}
