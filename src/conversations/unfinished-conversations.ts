import type { Agent } from '@kestrove-ai/kvr-agent'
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

/** What the user's conversations would lose if the application ended now, one sentence for each. */
export function describeUnfinished(ctx: Context, locale: keyof typeof TEXTS): string[] {
  const { untitled, unsaved, answering, reason } = TEXTS[locale]
  const sentences = (ctx.get('agents')?.list() ?? []).map((agent) => {
    const { info, unsaved: problem } = agent.session
    const title = info.title ?? untitled
    if (problem) return unsaved(title, reason(problem))
    return isAnswering(ctx, agent) ? answering(title) : undefined
  })
  return sentences.filter((sentence) => sentence !== undefined)
}

/** Tasks and subagents have others who speak for them. */
function isAnswering(ctx: Context, { id, status, session }: Agent): boolean {
  const asked = session.events.findLast(
    ({ type, data }) => type === 'user/message' && data.source.kind !== 'tool-context',
  )
  const isOfUser = asked?.type === 'user/message' && asked.data.source.kind === 'user'
  // A question to the user stands there again after the next start.
  const isAsking = ctx
    .get('userRequests')
    ?.pending(id)
    .some(({ kind }) => kind === 'question')
  return status === 'running' && isOfUser && !isAsking
}
