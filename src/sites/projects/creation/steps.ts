import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../../site.ts'
import type { SiteProjectSetup } from './template.ts'

/** Who a new project is made for. */
export interface ProjectCreationIdentity {
  tenantId: string
  ownerKey: SiteOwnerKey
}

type ProjectCreationStage = 'files' | 'toolkit' | 'dependencies' | 'styles' | 'starting' | 'cancelling'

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

export interface ProjectCreationSteps {
  setup: () => SiteProjectSetup | undefined
  starterEditorVersion: (root: string, operation: ProjectCreationOperation) => Promise<string>
  /** Registers and starts the project. */
  finish: (root: string, operation: ProjectCreationOperation) => Promise<LocalSite & { runtime: LocalSiteRuntime }>
}
