export interface AutomationRun {
  id: string
  automationId: string
  /** The task's title when the run began. */
  title?: string
  sessionId: string | null
  startedAt: string
  completedAt: string | null
  status: 'running' | 'completed' | 'failed' | 'cancelled'
  /** Why it failed or was cancelled. */
  error: string | null
  /** The planned time; nothing for a run that was started by hand. */
  scheduledAt: string | null
}

export interface AutomationRunPage {
  /** Newest first. */
  runs: AutomationRun[]
  /** Leads to the next page. */
  nextCursor: string | null
}
