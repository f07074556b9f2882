/** How the last save of a site stands, or the merge that it has led to. */
export type SiteSave = { kind: 'save'; task: SaveTask } | { kind: 'merge'; task: MergeTask }

export interface SaveTask {
  id: string
  state: 'running' | 'saved' | 'failed' | 'cancelled'
  phase: string
  /** In the host's words, as is that of a merge. */
  message?: string
  diagnosticAvailable?: boolean
  integration?: { token: string; sessionId?: string }
  /** An agent can merge what stands in the way. */
  integrationAvailable?: boolean
  /** The conversation of one that has begun to, and may wait for an answer. */
  mergeSessionId?: string
  /** What stands in the way is gone after a pull, or can be merged then. */
  pullAvailable?: boolean
}

export interface MergeTask {
  id: string
  sessionId: string
  phase: string
  message: string
  /** The save that the merge made possible. */
  saveTask?: SaveTask
  /** All is merged, but has to be saved once more. */
  saveAgain?: boolean
}

const MERGING = ['running', 'cancelling', 'verifying', 'resuming']

export function isUnderWay({ kind, task }: SiteSave): boolean {
  return kind === 'save' ? task.state === 'running' : MERGING.includes(task.phase)
}

/** Whether an agent has ended before all was merged. It may have asked its user something. */
export function isLeftToUser({ kind, task }: SiteSave): boolean {
  return kind === 'save' ? task.mergeSessionId !== undefined : task.phase === 'needs-attention'
}

/** Whether all is merged, so that only the save is left to do. */
export function isMerged(save: SiteSave | undefined): boolean {
  return save?.kind === 'merge' && save.task.saveAgain === true
}

export function isDone({ kind, task }: SiteSave): boolean {
  return kind === 'save' ? task.state === 'saved' : task.phase === 'completed'
}
