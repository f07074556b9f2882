import type { AutomationRun, AutomationRunPage } from './automation-history.ts'
import type { AutomationDefinition, AutomationDraft } from './automation-schedule.ts'

/** Whether tasks can run now, and for whom; the account gate's snapshot. */
export interface AutomationExecutionState {
  status: 'loading' | 'error' | 'login-required' | 'ready'
  revision: string
  identity?: { accountId: string; tenantId: string }
  lastConfirmed?: { accountId: string; tenantId: string }
  error?: string
}

export interface AutomationPreview {
  definition: AutomationDraft
  /** Three instants. */
  nextRuns: string[]
  /** Another task that does the same in the same place at the same times. */
  duplicateId: string | null
}

/** The recurring tasks of this host. Built with (ctx, live setting, history file, gate?: { snapshot() }). */
export interface DesktopAutomationService {
  remoteList(): Promise<{ definitions: AutomationDefinition[]; execution: AutomationExecutionState; timezone: string }>
  list(includeArchived?: boolean): AutomationDefinition[]
  pluginTargets(): Promise<{ provider: string; id: string; title: string }[]>
  executionState(): AutomationExecutionState | undefined
  /** Drafts are checked here, whoever made them. */
  preview(draft: unknown): AutomationPreview
  create(draft: unknown, options?: { allowDuplicate?: boolean; templateTaskId?: string }): Promise<AutomationDefinition>
  update(id: string, patch: Partial<AutomationDraft>, expectedRevision?: number): Promise<AutomationDefinition>
  archive(id: string, missingOk?: boolean): Promise<void>
  archiveTemplateRoutines(botId: string): Promise<void>
  /** Settles when the run has ended. */
  runNow(id: string): Promise<AutomationRun>
  cancelRun(id: string, runId: string): Promise<void>
  runsPage(id: string, cursor?: string, limit?: number): Promise<AutomationRunPage>
  runs(id: string): Promise<AutomationRun[]>
  withSessionDeletion(sessionId: string, remove: (owner?: unknown) => Promise<void>): Promise<void>
  startScheduling(): void
  close(): Promise<void>
}
