import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../../../common/message-of.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../../site.ts'
import { visualEditorConfigured } from '../inspection.ts'
import type { LocalSitesState } from '../local-sites-state.ts'
import { addSite } from '../registration.ts'
import { startSite, stopSite } from '../servers.ts'
import { decorate } from '../views.ts'
import { failedCreation, OWNER_CHANGED } from './folder.ts'
import { isDesktopToolkitProject } from './toolkit.ts'

/** Who a new project is made for. */
export interface ProjectCreationIdentity {
  tenantId: string
  ownerKey: SiteOwnerKey
}

export type ProjectCreationStage = 'files' | 'toolkit' | 'dependencies' | 'styles' | 'starting' | 'cancelling'

/** What each step of a creation is given. */
export interface ProjectCreationOperation {
  signal: AbortSignal
  identity?: ProjectCreationIdentity
  progress(stage: ProjectCreationStage, detail?: string): void
}

export interface ProjectCreationProgress {
  status: 'creating'
  stage: ProjectCreationStage
  startedAt: number
  /** As soon as there is a folder. */
  root?: string
  detail?: string
}

export interface FailedProjectCreation {
  status: 'create-failed'
  message: string
  /** Whether another attempt may go on with what is there. */
  retryable: boolean
  reason?: 'cancelled'
  root?: string
}

export type ProjectCreationResult =
  | { status: 'created'; site: LocalSite & { runtime: LocalSiteRuntime } }
  | FailedProjectCreation
  | { status: 'project-pending' }
  | ProjectCreationProgress

/** Fills a new project from a template. Without one, a small starter is written. */
export interface SiteProjectSetup {
  captureIdentity(): ProjectCreationIdentity
  /** Answers the SHA-256 of each file that was written, by its relative path. */
  scaffold(
    root: string,
    name: string,
    operation: ProjectCreationOperation,
    settings: SiteProjectSettings,
  ): Promise<ReadonlyMap<string, string>>
  prepare(root: string, operation: ProjectCreationOperation): Promise<void>
  recover?(root: string, operation: ProjectCreationOperation): Promise<void>
}

export interface ProjectCreationSteps {
  setup: () => SiteProjectSetup | undefined
  starterEditorVersion: (root: string, operation: ProjectCreationOperation) => Promise<string>
  /** Registers and starts the project. */
  finish: (root: string, operation: ProjectCreationOperation) => Promise<LocalSite & { runtime: LocalSiteRuntime }>
}

const INSTALL_TIMEOUT_MS = 180_000

/** Answers soon, while the creation goes on. */
export async function beginProject(
  state: LocalSitesState,
  token: string,
  name: string,
  attemptId: string,
  settings: SiteProjectSettings,
  ownerKey: SiteOwnerKey,
): Promise<ProjectCreationResult> {
  if (ownerKey !== state.updateOwner()) return failedCreation(OWNER_CHANGED)
  return await state.projectCreator.begin(token, name, attemptId, settings, ownerKey)
}

/** Answers how the creation has ended. */
export async function createProject(
  state: LocalSitesState,
  token: string,
  name: string,
  settings: SiteProjectSettings,
): Promise<ProjectCreationResult> {
  const result = await state.projectCreator.create(token, name, settings)
  return result.status === 'created' ? { ...result, site: decorate(state, result.site) } : result
}

/** Registers and starts a new project. The starter gets its packages here, a template has them already. */
export async function finishProject(
  state: LocalSitesState,
  root: string,
  { signal, progress }: ProjectCreationOperation,
): Promise<LocalSite & { runtime: LocalSiteRuntime }> {
  const manager = state.processManager()
  if (!manager) throw new Error('local site process control is unavailable')
  if (!state.hasProjectSetup) {
    progress('dependencies')
    const onProgress = (text: string) => progress('dependencies', text)
    await manager.installDependencies(root, 'project', { signal, timeoutMs: INSTALL_TIMEOUT_MS, onProgress })
  }
  signal.throwIfAborted()
  const { site } = await addSite(state, root)
  if (!site || !(await visualEditorConfigured(root))) throw new Error('new local site did not pass validation')
  signal.throwIfAborted()
  progress('starting')
  await startUnlessAborted(state, site.id, signal)
  signal.throwIfAborted()
  return decorate(state, site)
}

/** Completes what an interrupted creation has left out. Does nothing to other projects. */
export async function recoverProject(state: LocalSitesState, root: string, caller?: AbortSignal): Promise<void> {
  const closing = state.projectRecoveryController.signal
  const signal = AbortSignal.any(caller ? [caller, closing] : [closing])
  try {
    if (!state.hasProjectSetup || !(await isDesktopToolkitProject(root))) return
    const setup = state.resolveProjectSetup()
    if (!setup?.recover) return
    signal.throwIfAborted()
    const recovery = setup.recover(root, { signal, progress: () => undefined })
    state.projectRecoveries.add(recovery)
    await recovery.finally(() => state.projectRecoveries.delete(recovery))
  } catch (cause) {
    signal.throwIfAborted()
    // Only the user can do what it asks for.
    throw new LocalSiteInstallError(messageOf(cause), { cause })
  }
  closing.throwIfAborted()
}

/** Ends whatever could still change a project or the registry, for good. */
export async function closeProjectCreation(state: LocalSitesState): Promise<void> {
  for (const controller of state.dependencySyncControllers) controller.abort()
  await Promise.allSettled(state.dependencySyncJobs)
  await state.editorUpdater.close()
  state.projectRecoveryController.abort()
  await Promise.allSettled(state.legacyLinkJobs)
  await state.projectCreator.close()
  await Promise.allSettled(state.projectRecoveries)
}

/** A site that does not start says so itself: its project is there all the same. */
async function startUnlessAborted(state: LocalSitesState, id: string, signal: AbortSignal): Promise<void> {
  let stop: Promise<unknown> | undefined
  const abort = () => {
    stop = stopSite(state, id).catch(() => undefined)
  }
  signal.addEventListener('abort', abort)
  try {
    await startSite(state, id, state.updateOwner()).catch(() => undefined)
  } finally {
    signal.removeEventListener('abort', abort)
    await stop
  }
}
