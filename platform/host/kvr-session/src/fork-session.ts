import { randomUUID } from 'node:crypto'
import type {} from '@kestrove-ai/kvr-agent'
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { SessionEvent } from './contract.ts'
import type { Session } from './sessions.ts'

/** A new session that goes on from the last finished turn of another one. */
export async function forkSession(
  ctx: Context,
  { sessionId, increaseTitle }: { sessionId: string; increaseTitle?: boolean },
): Promise<Session> {
  const { header, events, info } = await ctx.sessions.open(sessionId)
  const end = events.findLastIndex((event) => event.type === 'turn/end')
  if (end < 0) throw new RemoteError('session/fork-unavailable', 'Nothing has been answered in this conversation yet.')
  const past: SessionEvent[] = events
    .slice(0, end + 1)
    // What waits for a turn waits in one conversation only.
    .filter((event) => event.type !== 'inbox/inserted')
  const title = info.title && (increaseTitle ? nextTitle(info.title) : info.title)
  if (title) past.push(titled(title, (past.at(-1)?.seq ?? 0) + 1))
  const { cwd, agentPreset, agentOptions } = header
  const id = randomUUID()
  // First, so that the new conversation has its place from the moment when it is there.
  const workspace = ctx.workspaceRegistry.list().find(({ sessionIds }) => sessionIds.includes(sessionId))
  await workspace?.attachSession(id)
  try {
    return (await ctx.agents.create({ sessionId: id, meta: { cwd, agentPreset }, agentOptions, past })).agent.session
  } catch (error) {
    await workspace?.detachSession(id)
    throw error
  }
}

function titled(title: string, seq: number): SessionEvent {
  const data = { title, source: { kind: 'fork' as const } }
  return { seq, time: new Date().toISOString(), type: 'session/title', data }
}

/** "Plan" → "Plan (2)" → "Plan (3)" */
function nextTitle(title: string): string {
  const [, name = title, number = '1'] = /^(.*) \((\d{1,6})\)$/.exec(title) ?? []
  return `${name} (${Number(number) + 1})`
}
