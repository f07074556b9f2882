import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../local-site.ts'
import type { LocalSitesState } from './local-sites-state.ts'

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

export type ProjectCreationResult =
  | { status: 'created'; site: LocalSite & { runtime: LocalSiteRuntime } }
  | { status: 'create-failed'; message: string; retryable: boolean; reason?: 'cancelled'; root?: string }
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
  ): Promise<Map<string, string>>
  prepare(root: string, operation: ProjectCreationOperation): Promise<void>
  recover?(root: string, operation: ProjectCreationOperation): Promise<void>
}

/** Makes new projects in folders that the user has chosen. */
export class LocalSiteProjectCreator {
  constructor(
    _finish: (root: string, operation: ProjectCreationOperation) => Promise<LocalSite & { runtime: LocalSiteRuntime }>,
    _validateDirectory: (directory: string) => Promise<boolean>,
    _setup: () => SiteProjectSetup | undefined,
    _starterEditorVersion: (root: string, operation: ProjectCreationOperation) => Promise<string>,
  ) {}

  /** Nothing when the folder may not be used. */
  async chooseDirectory(_directory: string): Promise<{ directory: string; token: string } | undefined> {
    throw new Error('creation of sites is not built yet')
  }

  status(_token: string, _attemptId?: string): ProjectCreationResult {
    throw new Error('creation of sites is not built yet')
  }

  cancel(_token: string, _attemptId?: string): ProjectCreationResult {
    throw new Error('creation of sites is not built yet')
  }
}

/** Answers soon, while the creation goes on. */
export async function beginProject(
  _state: LocalSitesState,
  _token: string,
  _name: string,
  _attemptId: string,
  _settings: SiteProjectSettings,
  _ownerKey: SiteOwnerKey,
): Promise<ProjectCreationResult> {
  throw new Error('creation of sites is not built yet')
}

export async function createProject(
  _state: LocalSitesState,
  _token: string,
  _name: string,
  _settings: SiteProjectSettings,
): Promise<ProjectCreationResult> {
  throw new Error('creation of sites is not built yet')
}

/** Registers, installs and starts a new project. */
export async function finishProject(
  _state: LocalSitesState,
  _root: string,
  _operation: ProjectCreationOperation,
): Promise<LocalSite & { runtime: LocalSiteRuntime }> {
  throw new Error('creation of sites is not built yet')
}

/** Completes what an interrupted creation has left out. Does nothing to other projects. */
export async function recoverProject(state: LocalSitesState, _root: string, _signal?: AbortSignal): Promise<void> {
  if (!state.hasProjectSetup) return
  throw new Error('creation of sites is not built yet')
}

/** Ends whatever could still change a project or the registry, for good. */
export async function closeProjectCreation(_state: LocalSitesState): Promise<void> {
  throw new Error('creation of sites is not built yet')
}
