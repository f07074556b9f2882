import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import { siteId } from '../../paths.ts'
import { dependencyFingerprint } from '../../runtime/package-inputs.ts'
import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../../site.ts'
import type { SitesBase } from '../base.ts'
import { visualEditorConfigured } from '../inspection.ts'
import type { SitePackages } from '../packages.ts'
import type { SiteRegistration } from '../registration.ts'
import type { SiteServers } from '../servers.ts'
import type { SiteViews } from '../views.ts'
import { LocalSiteProjectCreator } from './creator.ts'
import { failedCreation, OWNER_CHANGED } from './folder.ts'
import type { ProjectCreationOperation, ProjectCreationResult } from './steps.ts'
import type { ProjectTemplate } from './template.ts'

const INSTALL_TIMEOUT_MS = 180_000

interface Parts {
  base: SitesBase
  views: SiteViews
  packages: SitePackages
  servers: SiteServers
  registration: SiteRegistration
  template: ProjectTemplate
  validateDirectory: (directory: string) => Promise<boolean>
}

/** Makes new projects, which are sites that run in the end. */
export class NewProjects {
  readonly creator: LocalSiteProjectCreator
  readonly #base: SitesBase
  readonly #views: SiteViews
  readonly #packages: SitePackages
  readonly #servers: SiteServers
  readonly #registration: SiteRegistration
  readonly #template: ProjectTemplate

  constructor({ base, views, packages, servers, registration, template, validateDirectory }: Parts) {
    this.#base = base
    this.#views = views
    this.#packages = packages
    this.#servers = servers
    this.#registration = registration
    this.#template = template
    this.creator = new LocalSiteProjectCreator(
      (root, operation) => this.#finish(root, operation),
      validateDirectory,
      () => template.setup(),
      async (root, operation) => await base.processesOrThrow().resolveNewProjectEditorVersion(root, operation),
    )
  }

  /** Answers soon, while the creation goes on. */
  async begin(
    token: string,
    name: string,
    attemptId: string,
    settings: SiteProjectSettings,
    account: SiteOwnerKey,
  ): Promise<ProjectCreationResult> {
    if (account !== this.#base.account()) return failedCreation(OWNER_CHANGED)
    return await this.creator.begin(token, name, attemptId, settings, account)
  }

  /** Answers how the creation has ended. */
  async create(token: string, name: string, settings: SiteProjectSettings): Promise<ProjectCreationResult> {
    const result = await this.creator.create(token, name, settings)
    return result.status === 'created' ? { ...result, site: this.#views.of(result.site) } : result
  }

  /** Registers and starts a new project. The starter gets its packages here, a template has them already. */
  async #finish(
    root: string,
    { signal, progress }: ProjectCreationOperation,
  ): Promise<LocalSite & { runtime: LocalSiteRuntime }> {
    const processes = this.#base.processesOrThrow()
    // Nothing of a site that had its folder here before may pass to this one, not even its server.
    await this.#registration.dropMissing(siteId(root))
    if (!this.#template.isExpected) {
      progress('dependencies')
      const onProgress = (text: string) => progress('dependencies', text)
      await processes.installDependencies(root, 'project', { signal, timeoutMs: INSTALL_TIMEOUT_MS, onProgress })
    }
    // Else they would be compared with the files of the former site.
    await this.#packages.records.installed(root, await dependencyFingerprint(root))
    signal.throwIfAborted()
    await this.#template.remember(root)
    const { site } = await this.#registration.add(root)
    if (!site || !(await visualEditorConfigured(root))) throw new Error('new local site did not pass validation')
    signal.throwIfAborted()
    progress('starting')
    await this.#startUnlessAborted(site.id, signal)
    signal.throwIfAborted()
    return this.#views.of(site)
  }

  /** A site that does not start says so itself: its project is there all the same. */
  async #startUnlessAborted(id: string, signal: AbortSignal): Promise<void> {
    let stop: Promise<unknown> | undefined
    const abort = () => {
      stop = this.#servers.stop(id).catch(() => undefined)
    }
    signal.addEventListener('abort', abort)
    try {
      await this.#servers.start(id).catch(() => undefined)
    } finally {
      signal.removeEventListener('abort', abort)
      await stop
    }
  }
}
