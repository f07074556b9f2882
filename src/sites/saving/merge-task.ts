import { LocalSiteGitWorkflowError } from '../errors.ts'
import type { SiteIntegrationSnapshot } from '../git/work-state.ts'
import type { SiteOwnershipScope } from '../sign-in.ts'
import { assertAgreed, type OpenOffer, type SiteIntegrationOffer } from './merge-offers.ts'
import type { SiteSaveTask } from './saves.ts'

/** How far an agent has come with merging this copy and the cloud. */
export interface SiteIntegrationTask {
  id: string
  root: string
  sessionId: string
  phase:
    | 'running'
    | 'cancelling'
    | 'verifying'
    | 'resuming'
    | 'completed'
    | 'needs-attention'
    | 'failed'
    | 'cancelled'
    | 'timed-out'
  /** For the user. */
  message: string
  repo: SiteIntegrationSnapshot
  /** What had to stop for it. */
  action?: SiteIntegrationOffer['action']
  /** What was changed on this machine before, as it was. */
  backupDirectory?: string
  dependenciesPending?: boolean
  /** Whether there is a new commit. */
  changed?: boolean
  /** The save that went on afterwards. */
  saveTask?: SiteSaveTask
  /** All is merged, but the save that it was for did not go on by itself. */
  saveAgain?: true
}

/** The same with what the user does not see of it. */
export interface MergeTask {
  record: SiteIntegrationTask
  /** Whose site it is. */
  owner: SiteOwnershipScope
  abort: AbortController
  /** Of the sign-in, too. */
  signal: AbortSignal
  /** Why it was aborted. */
  stopped?: 'cancelled' | 'timed-out'
  offer?: OpenOffer
  timer?: NodeJS.Timeout
  backupDigest?: string
  /** What the agent was given. */
  before?: SiteIntegrationSnapshot
  /** Ends the agent's change of the repository. */
  endChange?: () => void
  /** What was merged and is to be saved. */
  merged?: SiteIntegrationSnapshot
}

const ACTIVE: SiteIntegrationTask['phase'][] = ['running', 'cancelling', 'verifying', 'resuming']

export function isActive({ record }: MergeTask): boolean {
  return ACTIVE.includes(record.phase)
}

export function cancel(task: MergeTask): void {
  if (!isActive(task)) return
  tell(task, 'cancelling', '正在停止 AI；保留文件和 Git 操作，等待工具退出后重新检查。')
  stop(task, 'cancelled')
}

export const STOPPED = 'AI 已停止，文件已保留；请重新检查仓库状态。'

/** The first reason counts. */
export function stop(task: MergeTask, reason: 'cancelled' | 'timed-out'): void {
  task.stopped ??= reason
  task.abort.abort(new LocalSiteGitWorkflowError(STOPPED))
}

export function tell({ record }: MergeTask, phase: SiteIntegrationTask['phase'], message: string): void {
  Object.assign(record, { phase, message })
}

/** Fails when the task may not go on. */
export async function assertTask(task: MergeTask): Promise<void> {
  if (task.offer?.isDeclined) stop(task, 'cancelled')
  task.signal.throwIfAborted()
  if (task.offer) await assertAgreed(task.offer)
  // That takes a moment, in which the user may stop it.
  task.signal.throwIfAborted()
}
