import { readEditorUpdateRecovery } from '../editor/install.ts'
import { recoveryFor } from '../editor/interrupted.ts'
import type { ProjectHolds } from '../holds.ts'
import { DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER } from '../package-markers.ts'
import type { SiteOwnershipScope } from '../sign-in.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteRuntime } from '../site.ts'
import type { SitesBase } from './base.ts'
import { FolderLooks, type FolderNames } from './folder-looks.ts'
import type { SiteProbes } from './probe.ts'
import { isEmptied } from './project-folder.ts'
import { type SiteRegistry, validPort } from './registry.ts'

/** A site as callers see it. */
export interface LocalSiteView extends LocalSite {
  runtime: LocalSiteRuntime
  git?: LocalSiteGitLink & {
    access: 'unlinked' | 'current' | 'other-owner'
    /** Whether the owner of an older copy is being looked for, or has to be told by the user. */
    linkCheck?: 'checking' | 'confirmation-required'
  }
  /** The project has a repository, but no link. */
  gitDetected?: true
  /** The folder is gone, or all of the project that was in it. */
  directoryExists?: false
  /** What the user may have done about packages whose exchange was interrupted. */
  recovery?: 'restore' | 'clear'
}

interface Parts {
  base: SitesBase
  holds: ProjectHolds
  registry: SiteRegistry
  probes: SiteProbes
}

/** What callers see of the sites. */
export class SiteViews {
  readonly #base: SitesBase
  readonly #holds: ProjectHolds
  readonly #registry: SiteRegistry
  readonly #probes: SiteProbes
  readonly #folders = new FolderLooks()
  /** By site id: copies whose owner is looked for, and for whom. */
  #linkChecks = new Map<string, { scope: SiteOwnershipScope; isChecking: boolean }>()

  constructor({ base, holds, registry, probes }: Parts) {
    this.#base = base
    this.#holds = holds
    this.#registry = registry
    this.#probes = probes
  }

  async list({ id }: { id?: string } = {}): Promise<LocalSiteView[]> {
    const sites = (await this.#registry.read()).filter((site) => id === undefined || site.id === id)
    await Promise.all(sites.map((site) => this.#recheckExternalServer(site)))
    const folders = await this.#folders.look(sites.map(({ root }) => root))
    return await Promise.all(sites.map((site) => this.#withFolderFacts(site, folders.get(site.root))))
  }

  of({ git, ...site }: LocalSite): LocalSiteView {
    const runtime = this.#base.processes()?.snapshot(site.id) ?? { status: 'stopped', managed: false }
    if (!git) return { ...site, runtime }
    const check = git.owner ? undefined : this.#linkChecks.get(site.id)
    const linkCheck = check && isScopeCurrent(check.scope) && (check.isChecking ? 'checking' : 'confirmation-required')
    const access = this.#base.ownership.access({ ...site, git })
    return { ...site, git: { ...git, access, ...(linkCheck && { linkCheck }) }, runtime }
  }

  /**
   * Shows that the owners of these copies are being looked for, in place of all former ones. Once the answer is called,
   * those that are still without one have to be linked by the user.
   */
  showLinkChecks(scope: SiteOwnershipScope, ids: string[]): () => void {
    const checks = new Map(ids.map((id) => [id, { scope, isChecking: true }]))
    this.#linkChecks = checks
    return () => {
      for (const check of checks.values()) check.isChecking = false
    }
  }

  /** A server that somebody else has started also ends without a word. */
  async #recheckExternalServer(site: LocalSite): Promise<void> {
    const { status, port } = this.#base.processes()?.snapshot(site.id) ?? {}
    if (status !== 'external-running' || port === undefined || !validPort(port)) return
    const isCurrent = this.#probes.begin(site.id)
    const found = await this.#probes.look(site, [port])
    if (isCurrent()) this.#probes.record(found)
  }

  async #withFolderFacts(site: LocalSite, found: FolderNames | undefined): Promise<LocalSiteView> {
    const { root } = site
    const names = found === 'gone' ? [] : found
    const has = (name: string) => names?.includes(name) ?? false
    const isUpdating = this.#holds.has('update', root)
    const isAtWork = isUpdating || this.#holds.has('packages', root)
    const isInterrupted = has(EDITOR_UPDATE_MARKER) || has(DEPENDENCY_SYNC_MARKER)
    const way = isInterrupted && !isAtWork ? await recoveryFor(root) : undefined
    const view: LocalSiteView = {
      ...this.of(site),
      ...(!site.git && has('.git') && { gitDetected: true }),
      ...(way && { recovery: way }),
      ...(names && isEmptied(names) && { directoryExists: false }),
    }
    const recovery = has(EDITOR_UPDATE_MARKER) && !isUpdating && (await readEditorUpdateRecovery(root))
    if (!recovery) return view
    const { blockedReason, backupDirectory } = recovery
    const message = backupDirectory ? `${blockedReason} 备份目录：${backupDirectory}` : blockedReason
    return { ...view, runtime: { status: 'failed', managed: false, message } }
  }
}

export function isScopeCurrent({ session, signal }: SiteOwnershipScope): boolean {
  return !signal.aborted && session.isCurrent()
}
