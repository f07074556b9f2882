import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { Session } from './sessions.ts'

/** A new session that goes on from the last finished turn of another one. */
export async function forkSession(
  ctx: Context,
  { sessionId, increaseTitle }: { sessionId: string; increaseTitle?: boolean },
): Promise<Session> {
  const { header, events, info } = await ctx.sessions.open(sessionId)
  const past = events
    .slice(0, events.findLastIndex((event) => event.type === 'turn/end') + 1)
    // What waits for a turn waits in one conversation only.
    .filter((event) => event.type !== 'inbox/inserted')
  const { cwd, agentPreset, agentOptions } = header
  const { session } = (await ctx.agents.create({ meta: { cwd, agentPreset }, agentOptions, past })).agent
  const title = info.title && (increaseTitle ? nextTitle(info.title) : info.title)
  if (title) session.append({ type: 'session/title', data: { title, source: { kind: 'fork' } } })
  const workspace = ctx.workspaceRegistry.list().find(({ sessionIds }) => sessionIds.includes(sessionId))
  await workspace?.attachSession(session.id)
  return session
}

/** "Plan" → "Plan (2)" → "Plan (3)" */
function nextTitle(title: string): string {
  const [, name = title, number = '1'] = /^(.*) \((\d{1,6})\)$/.exec(title) ?? []
  return `${name} (${Number(number) + 1})`
}
