import { askHost, HostRefusal } from '../pages/ask-host.ts'

export const AUTOMATIONS_ROUTE = '/desktop/automations'

/** What a user says of a task. */
export interface TaskDraft {
  title: string
  description?: string
  instruction: string
  target: TaskTarget
  schedule: TaskSchedule
  notification: 'all' | 'important' | 'fail' | 'none'
  enabled: boolean
  creationMode: 'manual' | 'session'
}

export type TaskTarget =
  | { mode: 'new_chat'; workspacePath: string; model?: { provider: string; model: string } }
  | { mode: 'current_chat'; workspacePath: string; sessionId: string; sessionTitle: string }
  | { mode: 'plugin'; workspacePath: string; provider: string; targetId: string; targetTitle: string }

export interface TaskSchedule {
  kind: 'hourly' | 'daily' | 'weekdays' | 'weekly' | 'custom'
  interval: number
  customUnit?: 'days' | 'weeks' | 'months'
  /** 1 is Monday. */
  weekdays: number[]
  dayOfMonth: number
  /** "HH:mm"; "hourly" takes only the minute. */
  time: string
  timezone: string
  anchorAt: string
}

export interface Task extends TaskDraft {
  id: string
  /** An instant; nothing while the task is paused. */
  nextRunAt: string | null
  /** Why tasks can't run at the moment, in the host's words. */
  held?: string
  /** Why it didn't run when it was due. This time may be lost, as nobody runs one twice. */
  obstacle?: 'disk-full' | 'failed'
  /** Its newest run. */
  latest?: TaskRun
}

export interface TaskRun {
  id: string
  automationId: string
  startedAt: string
  completedAt: string | null
  status: 'running' | 'completed' | 'failed' | 'cancelled'
  error: string | null
  sessionId: string | null
}

export interface TaskPreview {
  nextRuns: string[]
  /** A task that does the same already. */
  duplicateId: string | null
}

interface TaskList {
  definitions: Task[]
  /** Whether tasks can run at all. */
  execution: { status: 'loading' | 'error' | 'login-required' | 'ready'; error?: string }
  /** By task. */
  obstacles?: Record<string, Task['obstacle']>
  /** The newest run of each task that has one. */
  latest?: TaskRun[]
}

interface RunPage {
  runs: TaskRun[]
  nextCursor: string | null
}

/** Within this time the host has said no. */
const START_MS = 1000

/** Newest first. Tasks run only for somebody. */
export async function listTasks(signal?: AbortSignal): Promise<Task[]> {
  const { definitions, execution, obstacles, latest = [] } = await askHost<TaskList>(AUTOMATIONS_ROUTE, { signal })
  if (execution.status === 'login-required') throw new HostRefusal(execution.error ?? '', true)
  const held = execution.status === 'error' ? execution.error : undefined
  const runs = new Map(latest.map((run) => [run.automationId, run]))
  return definitions.map((task) => ({ ...task, held, obstacle: obstacles?.[task.id], latest: runs.get(task.id) }))
}

/** The newest runs of a task: so many pages of its history, or all of it. */
export async function listRuns(id: string, pages: number, signal?: AbortSignal) {
  const runs: TaskRun[] = []
  let cursor: string | null | undefined
  for (let page = 0; page < pages && cursor !== null; page += 1) {
    const answer: RunPage = await askHost(addressOf('runs', { id, cursor }), { signal })
    runs.push(...answer.runs)
    cursor = answer.nextCursor
  }
  return { runs, hasMore: cursor !== null }
}

/** The agents of plugins that can take on tasks. */
export async function listAgents(): Promise<{ provider: string; id: string; title: string }[]> {
  return (await askHost<{ targets: [] }>(addressOf('targets', {}))).targets
}

/** The host answers when the run has ended, and a page can't wait for many answers at once. */
export async function startRun(id: string): Promise<void> {
  const signal = AbortSignal.timeout(START_MS)
  try {
    await askTasks('run', { id, signal })
  } catch (error) {
    if (!signal.aborted) throw error
  }
}

/** `body` is a draft, or what changes of the task; the others need none. */
export function askTasks<Answer>(
  action: 'preview' | 'create' | 'creation-prompt' | 'update' | 'archive' | 'run' | 'cancel-run',
  { id, runId, body = {}, signal }: { id?: string; runId?: string; body?: object; signal?: AbortSignal },
): Promise<Answer> {
  return askHost(addressOf(action, { id, runId }), { body, signal })
}

function addressOf(action: string, parameters: Record<string, string | undefined>): string {
  const given = Object.entries(parameters).filter((entry): entry is [string, string] => entry[1] !== undefined)
  return `${AUTOMATIONS_ROUTE}?${new URLSearchParams([['action', action], ...given])}`
}
