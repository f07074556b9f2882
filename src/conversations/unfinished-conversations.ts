import type { Agent } from '@kestrove-ai/kvr-agent'
import type { UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'

const TEXTS = {
  en: {
    untitled: 'New conversation',
    unsaved: (title: string, reason: string) => `“${title}”: the last messages are not on disk yet. ${reason}`,
    answering: (title: string) => `“${title}”: an answer is being written.`,
    reason: (said: string) => said,
  },
  zh: {
    untitled: '新会话',
    unsaved: (title: string, reason: string) => `“${title}”：最近的消息尚未写入磁盘。${reason}`,
    answering: (title: string) => `“${title}”：正在生成回答。`,
    reason: (said: string) =>
      REASONS_ZH[said] ?? said.replace(/^Its file cannot be written \((.*)\)\.$/, '无法写入其文件（$1）。'),
  },
}

const REASONS_ZH: Record<string, string> = {
  'The disk is full.': '磁盘已满。',
  'Your share of the disk is full.': '你的磁盘配额已满。',
}

/**
 * What the user's conversations would lose if the application ended now, one sentence for each. `isOfTask` tells of a
 * message that it has come by itself: tasks have others who speak for them.
 */
export function describeUnfinished(
  ctx: Context,
  locale: keyof typeof TEXTS,
  isOfTask: (message: UserMessage) => boolean,
): string[] {
  const { untitled, unsaved, answering, reason } = TEXTS[locale]
  const agents = ctx.get('agents')?.list() ?? []
  const isAnswering = ({ id, status, session }: Agent) => {
    const asked = session.events.findLast(
      ({ type, data }) => type === 'user/message' && data.source.kind !== 'tool-context',
    )
    // A question to the user stands there again after the next start.
    const isAsking = ctx
      .get('userRequests')
      ?.pending(id)
      .some(({ kind }) => kind === 'question')
    return status === 'running' && asked?.type === 'user/message' && !isOfTask(asked.data) && !isAsking
  }
  const atWork = new Set(agents.filter(isAnswering).map(conversationOf))
  return agents.flatMap(({ id, session }) => {
    const { info, unsaved: problem } = session
    const title = info.title ?? untitled
    if (problem) return unsaved(title, reason(problem))
    return atWork.has(id) ? answering(title) : []
  })
}

/** A subagent works for the conversation that has started it. */
function conversationOf({ id, session: { header } }: Agent): string {
  return (header.origin === 'subagent' && header.parentSession) || id
}
