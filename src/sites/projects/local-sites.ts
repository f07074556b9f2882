import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import type { SiteEditorUpdateInfo } from '../editor/newer-version.ts'
import type { SiteEditorUpdateOffer, SiteEditorUpdateProgress } from '../editor/updates.ts'
import type { SiteIntegrationCheckpoint } from '../git/merge-backup.ts'
import type { LocalSiteGitStatus, SiteGitAction } from '../git/status.ts'
import type { SiteGitWorkState, SiteIntegrationSnapshot } from '../git/work-state.ts'
import type { SiteOwnership, SiteOwnershipScope } from '../sign-in.ts'
import type { LocalSite, SiteOwnerKey } from '../site.ts'
import {
  clone,
  gitPull,
  gitPullProgress,
  type LocalSiteCloneOptions,
  type LocalSiteCloneRequest,
  type SiteGitPullPhase,
  type SiteGitPullResult,
} from './copies/clone.ts'
import { autoLinkLegacySites, linkCloudSite } from './copies/links.ts'
import {
  assertGitWorkflow,
  beginAgentChange,
  checkpointIntegration,
  gitStatus,
  gitWorkState,
  integrationSnapshot,
  resolveGitSubject,
  type SiteGitSubject,
  type SiteIntegrationVerification,
  verifyIntegration,
} from './copies/repository.ts'
import {
  cloudSetupProject,
  completeCloudSetup,
  type SiteGitSaveContext,
  withCloudSetup,
  withGitAccess,
  withGitIntegration,
  withGitSave,
  withGitSaveContext,
  withPublishAccess,
  withRepositoryGitAccess,
} from './copies/sections.ts'
import { beginProject, closeProjectCreation, createProject, type ProjectCreationResult } from './creation/steps.ts'
import { inspect, type LocalSiteIssue } from './inspection.ts'
import { installDependencies, type SiteInstallResult } from './installs.ts'
import { LocalSitesState } from './local-sites-state.ts'
import { dependenciesPending, type SiteSetup, setupOfferForRoot, setupOfferForSite } from './packages.ts'
import { addSite, type LocalSiteAddition, removeSite } from './registration.ts'
import { openSite, restartSite, startSite, stopSite } from './servers.ts'
import { type LocalSiteView, listSites } from './views.ts'

/** All that is done to the sites on this machine. There is one, as nobody else writes their registry. */
export class LocalSitesService {
  private readonly state: LocalSitesState

  constructor(...parts: ConstructorParameters<typeof LocalSitesState>) {
    this.state = new LocalSitesState(...parts)
  }

  get ownership(): SiteOwnership {
    return this.state.ownership
  }

  siteEntryOwner(): SiteOwnerKey | undefined {
    return this.state.updateOwner()
  }

  /** Whether anything holds the project, so that nothing else may begin there. */
  isEditorUpdating(root: string, allowSave = false): boolean {
    return this.state.isEditorUpdating(root, allowSave)
  }

  isGitSaving(root: string): boolean {
    return this.state.isGitSaving(root)
  }

  async list(options: { id?: string } = {}): Promise<LocalSiteView[]> {
    return await listSites(this.state, options)
  }

  /** Registers the project, or says what keeps it from being a site and how that can be mended. */
  async add(root: string): Promise<LocalSiteAddition> {
    return await addSite(this.state, root)
  }

  /** Says whether the project could be added. */
  async validate(root: string): Promise<{ issues: LocalSiteIssue[]; site?: LocalSite }> {
    const { issues, site } = await inspect(root)
    return site ? { issues, site } : { issues }
  }

  /** Forgets the site, with its files left alone, and answers the others. */
  async remove(id: string): Promise<LocalSiteView[]> {
    return await removeSite(this.state, id)
  }

  /** Looks whether the site can be opened. Nothing for a site that is not registered. */
  async probe(id: string): Promise<{ status: string; site: LocalSiteView } | undefined> {
    return await openSite(this.state, id)
  }

  /** False when there is no such site. */
  async start(id: string, owner = this.siteEntryOwner()): Promise<boolean> {
    return await startSite(this.state, id, owner)
  }

  async restart(id: string, owner = this.siteEntryOwner()): Promise<boolean> {
    return await restartSite(this.state, id, owner)
  }

  /** Whether there was a server of ours to stop. Nothing for a site that is not registered. */
  async stop(id: string): Promise<boolean | undefined> {
    return await stopSite(this.state, id)
  }

  async dependenciesPending(root: string): Promise<boolean> {
    return await dependenciesPending(this.state, root)
  }

  /** Nothing when the project may start as it is. */
  async setupOfferForRoot(root: string): Promise<SiteSetup | undefined> {
    return await setupOfferForRoot(this.state, root)
  }

  async setupOfferForSite(id: string): Promise<(SiteSetup & { site: LocalSiteView }) | undefined> {
    return await setupOfferForSite(this.state, id)
  }

  /** Carries out the offer that the user has confirmed. */
  async installDependencies(token: string): Promise<SiteInstallResult> {
    return await installDependencies(this.state, token)
  }

  async offerEditorUpdate(root: string, update: SiteEditorUpdateInfo): Promise<SiteEditorUpdateOffer> {
    return await this.state.editorUpdater.offer(root, update)
  }

  beginEditorUpdate(
    root: string,
    token: string,
    attemptId: string,
    confirmedDeclaration?: string,
  ): SiteEditorUpdateProgress {
    return this.state.editorUpdater.begin(root, token, attemptId, confirmedDeclaration)
  }

  editorUpdateProgress(root: string, token: string, attemptId: string): SiteEditorUpdateProgress {
    return this.state.editorUpdater.progress(root, token, attemptId)
  }

  cancelEditorUpdate(root: string, token: string, attemptId: string): SiteEditorUpdateProgress {
    return this.state.editorUpdater.cancel(root, token, attemptId)
  }

  /** Nothing when the folder may not be used. */
  async chooseProjectDirectory(directory: string): Promise<{ directory: string; token: string } | undefined> {
    return await this.state.projectCreator.chooseDirectory(directory)
  }

  /** Answers soon, while the creation goes on. */
  async beginProject(
    token: string,
    name: string,
    attemptId: string,
    settings: SiteProjectSettings,
    ownerKey: SiteOwnerKey,
  ): Promise<ProjectCreationResult> {
    return await beginProject(this.state, token, name, attemptId, settings, ownerKey)
  }

  async createProject(token: string, name: string, settings: SiteProjectSettings): Promise<ProjectCreationResult> {
    return await createProject(this.state, token, name, settings)
  }

  projectProgress(token: string, attemptId?: string): ProjectCreationResult {
    return this.state.projectCreator.status(token, attemptId)
  }

  cancelProject(token: string, attemptId?: string): ProjectCreationResult {
    return this.state.projectCreator.cancel(token, attemptId)
  }

  /** Ends whatever could still change a project or the registry, for good. */
  async closeProjectCreation(): Promise<void> {
    await closeProjectCreation(this.state)
  }

  /** Brings a site of the cloud to this machine, or its copy up to date. */
  async clone(request: LocalSiteCloneRequest, options: LocalSiteCloneOptions = {}): Promise<LocalSiteView> {
    return await clone(this.state, request, options)
  }

  async gitPull(root: string): Promise<SiteGitPullResult> {
    return await gitPull(this.state, root)
  }

  async gitPullProgress(root: string): Promise<SiteGitPullPhase | undefined> {
    return await gitPullProgress(this.state, root)
  }

  /** Links a copy that is there already, as the user has asked for. */
  async linkCloudSite(root: string, cloudSiteId: string): Promise<LocalSiteView> {
    return await linkCloudSite(this.state, root, cloudSiteId)
  }

  /** Links older copies where there is no doubt. */
  async autoLinkLegacySites(): Promise<void> {
    await autoLinkLegacySites(this.state)
  }

  /** For a linked copy whose repository is as it is registered. */
  async withGitAccess<Result>(
    root: string,
    operation: (scope: SiteOwnershipScope) => Promise<Result>,
    allowRebase = false,
    signal?: AbortSignal,
  ): Promise<Result> {
    return await withGitAccess(this.state, root, operation, allowRebase, signal)
  }

  /** For any repository, registered or not. */
  async withRepositoryGitAccess<Result>(
    root: string,
    command: 'fetch' | 'pull' | 'push',
    operation: (scope: SiteOwnershipScope) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    return await withRepositoryGitAccess(this.state, root, command, operation, signal)
  }

  /** For a copy whose cloud site is the user's. */
  async withPublishAccess<Result>(
    root: string,
    operation: (scope: SiteOwnershipScope, site: CloudSite, branch: string) => Promise<Result>,
  ): Promise<Result> {
    return await withPublishAccess(this.state, root, operation)
  }

  /** Keeps everything else away from the project, like the next three. */
  async withGitSave<Result>(root: string, operation: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    return await withGitSave(this.state, root, operation, signal)
  }

  async withGitSaveContext<Result>(
    root: string,
    operation: (context: SiteGitSaveContext) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result> {
    return await withGitSaveContext(this.state, root, operation, signal)
  }

  async withGitIntegration<Result>(
    root: string,
    operation: (scope: SiteOwnershipScope) => Promise<Result>,
  ): Promise<Result> {
    return await withGitIntegration(this.state, root, operation)
  }

  /** For the first upload of a project, which has no link yet. */
  async withCloudSetup<Result>(root: string, operation: () => Promise<Result>): Promise<Result> {
    return await withCloudSetup(this.state, root, operation)
  }

  /** Links the project to where it was uploaded. `assertUploaded` fails unless it is there. */
  async completeCloudSetup(root: string, site: CloudSite, assertUploaded: () => Promise<void>): Promise<void> {
    await completeCloudSetup(this.state, root, site, assertUploaded)
  }

  async cloudSetupProject(root: string): Promise<LocalSite> {
    return await cloudSetupProject(this.state, root)
  }

  async resolveGitSubject(root: string): Promise<SiteGitSubject> {
    return await resolveGitSubject(this.state, root)
  }

  async gitStatus(root: string, options: { refresh?: boolean } = {}): Promise<LocalSiteGitStatus> {
    return await gitStatus(this.state, root, options)
  }

  async gitWorkState(root: string, includeContent = true): Promise<SiteGitWorkState> {
    return await gitWorkState(this.state, root, includeContent)
  }

  async integrationSnapshot(root: string, refresh = false, includeContent = true): Promise<SiteIntegrationSnapshot> {
    return await integrationSnapshot(this.state, root, refresh, includeContent)
  }

  /** Fails unless the merge is complete and nothing of `before` was lost. */
  async verifyIntegration(root: string, before: SiteIntegrationSnapshot): Promise<SiteIntegrationVerification> {
    return await verifyIntegration(this.state, root, before)
  }

  /** Keeps the user's work safe before a merge, within `withGitIntegration`. */
  async checkpointIntegration(
    root: string,
    id: string,
    assertCurrent: () => Promise<void>,
    signal: AbortSignal,
    confirm: () => Promise<void>,
  ): Promise<SiteIntegrationCheckpoint> {
    return await checkpointIntegration(this.state, root, id, assertCurrent, signal, confirm)
  }

  /** Clears away what an agent's own Git leaves when it is killed. The answer ends that. */
  async beginAgentChange(root: string): Promise<() => void> {
    return await beginAgentChange(this.state, root)
  }

  /** Fails when the state of the repository does not allow the action. */
  async assertGitWorkflow(root: string, action: SiteGitAction): Promise<void> {
    await assertGitWorkflow(this.state, root, action)
  }
}
