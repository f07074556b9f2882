import { askHost, HostRefusal } from '../pages/ask-host.ts'

export const AUTOMATIONS_ROUTE = '/desktop/automations'

export interface Task {
  id: string
  title: string
  description?: string
  instruction: string
  enabled: boolean
  /** An instant; nothing while the task is paused. */
  nextRunAt: string | null
}

export interface TaskRun {
  id: string
  startedAt: string
  completedAt: string | null
  status: 'running' | 'completed' | 'failed' | 'cancelled'
  error: string | null
  sessionId: string | null
}

interface TaskList {
  definitions: Task[]
  /** Whether tasks can run at all. */
  execution: { status: 'loading' | 'error' | 'login-required' | 'ready'; error?: string }
}

/** Newest first. Tasks run only for somebody. */
export async function listTasks(signal?: AbortSignal): Promise<Task[]> {
  const { definitions, execution } = await askHost<TaskList>(AUTOMATIONS_ROUTE, { signal })
  if (execution.status === 'login-required') throw new HostRefusal(execution.error ?? '', true)
  return definitions
}

/** One page of a task's history, newest first; `nextCursor` leads to the next one. */
export function listRuns(
  id: string,
  cursor?: string,
  signal?: AbortSignal,
): Promise<{ runs: TaskRun[]; nextCursor: string | null }> {
  return askHost(addressOf('runs', { id, cursor }), { signal })
}

/** `body` is a draft, or what changes of the task; the others need none. */
export function askTasks<Answer>(
  action: 'preview' | 'create' | 'update' | 'archive' | 'run' | 'cancel-run',
  { id, runId, body = {} }: { id?: string; runId?: string; body?: object },
): Promise<Answer> {
  return askHost(addressOf(action, { id, runId }), { body })
}

function addressOf(action: string, parameters: Record<string, string | undefined>): string {
  const given = Object.entries(parameters).filter((entry): entry is [string, string] => entry[1] !== undefined)
  return `${AUTOMATIONS_ROUTE}?${new URLSearchParams([['action', action], ...given])}`
}
