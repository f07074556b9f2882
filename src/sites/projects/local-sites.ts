import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import type { SiteEditorUpdateInfo } from '../editor/newer-version.ts'
import { type SiteEditorUpdateOffer, type SiteEditorUpdateProgress, SiteEditorUpdater } from '../editor/updates.ts'
import type { SiteIntegrationCheckpoint } from '../git/saves/merge-backup.ts'
import type { LocalSiteGitStatus, SiteGitAction } from '../git/status.ts'
import type { SiteGitWorkState, SiteIntegrationSnapshot } from '../git/work-state.ts'
import { ProjectHolds } from '../holds.ts'
import type { LocalSiteProcessManager } from '../runtime/processes.ts'
import { SiteOwnership, type SiteOwnershipScope } from '../sign-in.ts'
import type { LocalSite, LocalSiteGitRuntime, SiteOwnerKey } from '../site.ts'
import { SitesBase, type Source } from './base.ts'
import { Clones, type LocalSiteCloneOptions, type LocalSiteCloneRequest } from './copies/clone.ts'
import { CloudLinks } from './copies/links.ts'
import { Pulls, type SiteGitPullPhase, type SiteGitPullResult } from './copies/pull.ts'
import { type SiteIntegrationVerification, SiteRepositories } from './copies/repository.ts'
import { GitSections, type SiteGitSaveContext } from './copies/sections.ts'
import { NewProjects } from './creation/new-projects.ts'
import type { ProjectCreationResult } from './creation/steps.ts'
import { ProjectTemplate, type SiteProjectSetup } from './creation/template.ts'
import type { SiteGitSubject } from './git.ts'
import { inspect, type LocalSiteIssue } from './inspection.ts'
import { type SiteInstallResult, SiteInstalls } from './installs.ts'
import { SitePackages, type SiteSetup } from './packages.ts'
import { SiteProbes } from './probe.ts'
import { GitQuarantine } from './quarantine.ts'
import { type LocalSiteAddition, SiteRegistration } from './registration.ts'
import { SiteRegistry } from './registry.ts'
import { SiteServers } from './servers.ts'
import { UnfinishedWork } from './unfinished-work.ts'
import { type LocalSiteView, SiteViews } from './views.ts'

/**
 * All that is done to the sites on this machine. There is one, as nobody else writes their list. The methods are for the
 * rest of the application; code that works on sites itself takes the owner that it needs.
 */
export class LocalSitesService {
  /** The folder of everything that is remembered of sites. */
  readonly home: string
  readonly ownership: SiteOwnership
  readonly holds: ProjectHolds
  readonly registry: SiteRegistry
  readonly quarantine = new GitQuarantine()
  readonly probes: SiteProbes
  readonly views: SiteViews
  readonly packages: SitePackages
  readonly servers: SiteServers
  readonly updater: SiteEditorUpdater
  readonly installs: SiteInstalls
  readonly registration: SiteRegistration
  readonly newProjects: NewProjects
  readonly links: CloudLinks
  readonly sections: GitSections
  readonly repositories: SiteRepositories
  readonly pulls: Pulls
  readonly clones: Clones
  readonly #account: () => SiteOwnerKey | undefined
  readonly #unfinished = new UnfinishedWork()

  /** Nobody is signed in who gives no `account`, and no `ownership`. `isSaving` is for saves that an agent is about to make. */
  constructor(
    storagePath: string,
    fetcher = fetch,
    processManagerSource?: Source<LocalSiteProcessManager>,
    validateProjectDirectory = async (_directory: string) => true,
    gitRuntimeSource?: Source<LocalSiteGitRuntime>,
    projectSetup?: () => SiteProjectSetup | undefined,
    updateOwner: () => SiteOwnerKey | undefined = () => 'local',
    isSaving = (_root: string) => false,
    ownership = new SiteOwnership(
      () => undefined,
      async () => [],
    ),
  ) {
    const { quarantine } = this
    const unfinished = this.#unfinished
    const base = new SitesBase({
      storagePath,
      processes: processManagerSource,
      git: gitRuntimeSource,
      account: updateOwner,
      ownership,
    })
    // Each needs only what stands above it.
    const holds = new ProjectHolds(isSaving)
    const registry = new SiteRegistry({ file: storagePath, holds, ending: unfinished.signal })
    const probes = new SiteProbes({ base, holds, fetcher })
    const views = new SiteViews({ base, holds, registry, probes })
    const packages = new SitePackages({ base, holds, registry, views })
    const servers = new SiteServers({ base, holds, registry, probes, views, packages })
    const template = new ProjectTemplate(projectSetup, unfinished, base.home)
    const project = { base, holds, registry, views, packages, servers, template }
    const links = new CloudLinks({ base, registry, views, unfinished })
    const registration = new SiteRegistration({ ...project, links, quarantine })
    const sections = new GitSections({ base, holds, quarantine, registry, packages, links })
    const repositories = new SiteRepositories({ base, holds, registry, packages, sections })
    const copies = { base, holds, quarantine, registry, packages, sections }
    const pulls = new Pulls({ ...copies, repositories })

    this.home = base.home
    this.ownership = ownership
    this.holds = holds
    this.registry = registry
    this.probes = probes
    this.views = views
    this.packages = packages
    this.servers = servers
    this.updater = new SiteEditorUpdater(servers.forUpdates())
    this.installs = new SiteInstalls({ ...project, registration, unfinished })
    this.registration = registration
    this.newProjects = new NewProjects({
      base,
      views,
      packages,
      servers,
      registration,
      template,
      validateDirectory: validateProjectDirectory,
    })
    this.links = links
    this.sections = sections
    this.repositories = repositories
    this.pulls = pulls
    this.clones = new Clones({ ...copies, views, registration, pulls })
    this.#account = updateOwner
  }

  siteEntryOwner(): SiteOwnerKey | undefined {
    return this.#account()
  }

  /** Whether anything holds the project, so that nothing else may begin there. */
  isEditorUpdating(root: string, allowSave = false): boolean {
    return this.holds.obstacle(allowSave ? 'judge' : 'use git', root) !== undefined
  }

  /** Whether a publication has to wait, and the next save. */
  isGitSaving(root: string): boolean {
    return this.holds.obstacle('publish', root) !== undefined
  }

  async list(options: { id?: string } = {}): Promise<LocalSiteView[]> {
    return await this.views.list(options)
  }

  /** Registers the project, or says what keeps it from being a site and how that can be mended. */
  async add(root: string): Promise<LocalSiteAddition> {
    return await this.registration.add(root)
  }

  /** Says whether the project could be added. */
  async validate(root: string): Promise<{ issues: LocalSiteIssue[]; site?: LocalSite }> {
    const { issues, site } = await inspect(root)
    return site ? { issues, site } : { issues }
  }

  /** Forgets the site, with its files left alone, and answers the others. */
  async remove(id: string): Promise<LocalSiteView[]> {
    return await this.registration.remove(id)
  }

  /** Looks whether the site can be opened. Nothing for a site that is not registered. */
  async probe(id: string): Promise<{ status: string; site: LocalSiteView } | undefined> {
    return await this.servers.open(id)
  }

  /** False when there is no such site. */
  async start(id: string, owner?: SiteOwnerKey): Promise<boolean> {
    return await this.servers.start(id, owner)
  }

  async restart(id: string, owner?: SiteOwnerKey): Promise<boolean> {
    return await this.servers.restart(id, owner)
  }

  /** Whether there was a server of ours to stop. Nothing for a site that is not registered. */
  async stop(id: string): Promise<boolean | undefined> {
    return await this.servers.stop(id)
  }

  async dependenciesPending(root: string): Promise<boolean> {
    return await this.packages.arePending(root)
  }

  /** Nothing when the project may start as it is. */
  async setupOfferForRoot(root: string): Promise<SiteSetup | undefined> {
    return await this.packages.setupFor(root)
  }

  async setupOfferForSite(id: string): Promise<(SiteSetup & { site: LocalSiteView }) | undefined> {
    return await this.packages.setupForSite(id)
  }

  /** Carries out the offer that the user has confirmed. */
  async installDependencies(token: string): Promise<SiteInstallResult> {
    return await this.installs.carryOut(token)
  }

  /** Takes back an exchange of packages that was interrupted, as the user has asked for. False without such a site. */
  async recoverPackages(id: string): Promise<boolean> {
    return await this.installs.recover(id)
  }

  async offerEditorUpdate(root: string, update: SiteEditorUpdateInfo): Promise<SiteEditorUpdateOffer> {
    return await this.updater.offer(root, update)
  }

  beginEditorUpdate(
    root: string,
    token: string,
    attemptId: string,
    confirmedDeclaration?: string,
  ): SiteEditorUpdateProgress {
    return this.updater.begin(root, token, attemptId, confirmedDeclaration)
  }

  editorUpdateProgress(root: string, token: string, attemptId: string): SiteEditorUpdateProgress {
    return this.updater.progress(root, token, attemptId)
  }

  cancelEditorUpdate(root: string, token: string, attemptId: string): SiteEditorUpdateProgress {
    return this.updater.cancel(root, token, attemptId)
  }

  /** Nothing when the folder may not be used. */
  async chooseProjectDirectory(directory: string): Promise<{ directory: string; token: string } | undefined> {
    return await this.newProjects.creator.chooseDirectory(directory)
  }

  /** Answers soon, while the creation goes on. */
  async beginProject(
    token: string,
    name: string,
    attemptId: string,
    settings: SiteProjectSettings,
    ownerKey: SiteOwnerKey,
  ): Promise<ProjectCreationResult> {
    return await this.newProjects.begin(token, name, attemptId, settings, ownerKey)
  }

  async createProject(token: string, name: string, settings: SiteProjectSettings): Promise<ProjectCreationResult> {
    return await this.newProjects.create(token, name, settings)
  }

  projectProgress(token: string, attemptId?: string): ProjectCreationResult {
    return this.newProjects.creator.status(token, attemptId)
  }

  cancelProject(token: string, attemptId?: string): ProjectCreationResult {
    return this.newProjects.creator.cancel(token, attemptId)
  }

  /** Ends whatever could still change a project or the registry, for good. */
  async closeProjectCreation(): Promise<void> {
    await Promise.all([this.updater.close(), this.newProjects.creator.close(), this.#unfinished.end()])
  }

  /** Brings a site of the cloud to this machine, or its copy up to date. */
  async clone(request: LocalSiteCloneRequest, options: LocalSiteCloneOptions = {}): Promise<LocalSiteView> {
    return await this.clones.clone(request, options)
  }

  async gitPull(root: string): Promise<SiteGitPullResult> {
    return await this.pulls.pull(root)
  }

  async gitPullProgress(root: string): Promise<SiteGitPullPhase | undefined> {
    return await this.pulls.progress(root)
  }

  /** Links a copy that is there already, as the user has asked for. */
  async linkCloudSite(root: string, cloudSiteId: string): Promise<LocalSiteView> {
    return await this.links.link(root, cloudSiteId)
  }

  /** Links older copies where there is no doubt. */
  async autoLinkLegacySites(): Promise<void> {
    await this.links.linkOlderCopies()
  }

  /** For a linked copy whose repository is as it is registered. */
  async withGitAccess<Result>(
    root: string,
    operation: (scope: SiteOwnershipScope) => Promise<Result>,
    allowRebase = false,
    signal?: AbortSignal,
  ): Promise<Result> {
    return await this.sections.linked(root, operation, { allowRebase, signal })
  }

  /** For any repository, registered or not. */
  async withRepositoryGitAccess<Result>(
    root: string,
    command: 'fetch' | 'pull' | 'push',
    operation: (scope: SiteOwnershipScope, git: LocalSiteGitRuntime) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    return await this.sections.anyRepository(root, command, operation, signal)
  }

  /** For a copy whose cloud site is the user's. */
  async withPublishAccess<Result>(
    root: string,
    operation: (scope: SiteOwnershipScope, site: CloudSite, branch: string) => Promise<Result>,
  ): Promise<Result> {
    return await this.sections.publish(root, operation)
  }

  /** Keeps everything else away from the project, like the next three. */
  async withGitSave<Result>(root: string, operation: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    return await this.sections.save(root, operation, signal)
  }

  async withGitSaveContext<Result>(
    root: string,
    operation: (context: SiteGitSaveContext) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result> {
    return await this.sections.saveWithContext(root, operation, signal)
  }

  async withGitIntegration<Result>(
    root: string,
    operation: (scope: SiteOwnershipScope) => Promise<Result>,
  ): Promise<Result> {
    return await this.sections.merge(root, operation)
  }

  /** For the first upload of a project, which has no link yet. */
  async withCloudSetup<Result>(root: string, operation: () => Promise<Result>): Promise<Result> {
    return await this.sections.firstUpload(root, operation)
  }

  /** Links the project to where it was uploaded. `assertUploaded` fails unless it is there. */
  async completeCloudSetup(root: string, site: CloudSite, assertUploaded: () => Promise<void>): Promise<void> {
    await this.sections.linkUploaded(root, site, assertUploaded)
  }

  /** Links a project whose cloud site nobody could tell when it was added, as without a network. Answers whether it did. */
  async recognise(root: string): Promise<boolean> {
    return await this.registration.recognise(root)
  }

  async cloudSetupProject(root: string): Promise<LocalSite> {
    return await this.registry.findOrThrow(root)
  }

  async resolveGitSubject(root: string): Promise<SiteGitSubject> {
    return await this.registry.subject(root)
  }

  async gitStatus(root: string, options: { refresh?: boolean } = {}): Promise<LocalSiteGitStatus> {
    return await this.repositories.status(root, options)
  }

  async gitWorkState(root: string, includeContent = true): Promise<SiteGitWorkState> {
    return await this.repositories.workState(root, includeContent)
  }

  async integrationSnapshot(root: string, refresh = false, includeContent = true): Promise<SiteIntegrationSnapshot> {
    return await this.repositories.integrationSnapshot(root, refresh, includeContent)
  }

  /** Fails unless the merge is complete and nothing of `before` was lost. */
  async verifyIntegration(root: string, before: SiteIntegrationSnapshot): Promise<SiteIntegrationVerification> {
    return await this.repositories.verifyIntegration(root, before)
  }

  /** Keeps the user's work safe before a merge, within `withGitIntegration`. */
  async checkpointIntegration(
    root: string,
    id: string,
    assertLinked: () => Promise<void>,
    signal: AbortSignal,
    confirm: () => Promise<void>,
  ): Promise<SiteIntegrationCheckpoint> {
    return await this.repositories.checkpoint(root, id, { assertLinked, signal, confirm })
  }

  /** Clears away what an agent's own Git leaves when it is killed. The answer ends that. */
  async beginAgentChange(root: string): Promise<() => void> {
    return await this.repositories.beginAgentChange(root)
  }

  /** Fails when the state of the repository does not allow the action. */
  async assertGitWorkflow(root: string, action: SiteGitAction): Promise<void> {
    await this.repositories.assertAllows(root, action)
  }
}
