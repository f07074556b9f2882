import { setImmediate } from 'node:timers/promises'
import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { Job } from '@kestrove-ai/kvr-jobs'
import type { Context } from '@kestrove-ai/ravlin'

const STOP_MS = 10_000

/** One kind of work that goes on in a session. */
export interface SessionActivity {
  kind: 'turn' | 'subagent' | 'job'
  items?: { id: string; label: string }[]
}

export function activityOf(ctx: Context, sessionId: string): SessionActivity[] {
  const { agent, subagents, jobs } = workersOf(ctx, sessionId)
  const activity: SessionActivity[] = []
  if (agent) activity.push({ kind: 'turn' })
  const labelled = subagents.map(({ id, session }) => ({ id, label: session.info.title ?? id }))
  if (labelled.length) activity.push({ kind: 'subagent', items: labelled })
  if (jobs.length) activity.push({ kind: 'job', items: jobs.map(({ id, title }) => ({ id, label: title })) })
  return activity
}

/** Ends all of it. What waits for a turn goes on waiting. */
export async function stopActivity(ctx: Context, sessionId: string): Promise<void> {
  const late = AbortSignal.timeout(STOP_MS)
  const isLate = new Promise((resolve) => late.addEventListener('abort', resolve))
  // A subagent that has ended tells its parent, which then has something to stop again.
  while (activityOf(ctx, sessionId).length) {
    if (late.aborted) throw new Error('Some of the work in this conversation does not stop.' satisfies Sentence)
    const { agent, subagents, jobs } = workersOf(ctx, sessionId)
    const agents = [...(agent ? [agent] : []), ...subagents]
    for (const one of agents) one.cancel({ kind: 'user' }, { keepInbox: true })
    for (const { id, owner } of jobs) ctx.jobs.kill(id, owner)
    const ends = [
      // A turn that fails has ended too.
      ...agents.map((one) => one.whenIdle().catch(() => undefined)),
      ...jobs.map(({ id, owner }) => ctx.jobs.waitForEnd(id, owner, late)),
    ]
    await Promise.race([Promise.all(ends), isLate])
    await setImmediate()
  }
}

function workersOf(ctx: Context, sessionId: string): { agent?: Agent; subagents: Agent[]; jobs: Job[] } {
  const family = (ctx.get('agents')?.list() ?? []).filter(
    ({ id, session }) => id === sessionId || session.header.parentSession === sessionId,
  )
  const working = family.filter(({ status }) => status === 'running')
  const jobs = family.flatMap(({ id }) => ctx.get('jobs')?.list(id) ?? [])
  return {
    agent: working.find(({ id }) => id === sessionId),
    subagents: working.filter(({ id }) => id !== sessionId),
    jobs: jobs.filter(({ status }) => status === 'running' || status === 'stopping'),
  }
}
