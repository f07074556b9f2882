import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Context } from '@kestrove-ai/ravlin'

const TEXTS = {
  en: {
    untitled: 'New conversation',
    unsaved: (title: string, reason: string) => `“${title}”: the last messages are not on disk yet. ${reason}`,
    answering: (title: string) => `“${title}”: an answer is being written.`,
    reasons: {} as Record<string, string>,
  },
  zh: {
    untitled: '新会话',
    unsaved: (title: string, reason: string) => `“${title}”：最近的消息尚未写入磁盘。${reason}`,
    answering: (title: string) => `“${title}”：正在生成回答。`,
    reasons: { 'The disk is full.': '磁盘已满。', 'Your share of the disk is full.': '你的磁盘配额已满。' },
  },
}

/** What the user's conversations would lose if the application ended now, one sentence for each. */
export function describeUnfinished(ctx: Context, locale: keyof typeof TEXTS): string[] {
  const { untitled, unsaved, answering, reasons }: (typeof TEXTS)['en'] = TEXTS[locale]
  const sentences = (ctx.get('agents')?.list() ?? []).map((agent) => {
    const { info, unsaved: reason } = agent.session
    const title = info.title ?? untitled
    if (reason) return unsaved(title, reasons[reason] ?? reason)
    return isAnswering(agent) ? answering(title) : undefined
  })
  return sentences.filter((sentence) => sentence !== undefined)
}

/** Tasks and subagents have others who speak for them. */
function isAnswering({ status, session }: Agent): boolean {
  const asked = session.events.findLast(({ type }) => type === 'user/message')
  return status === 'running' && asked?.type === 'user/message' && asked.data.source.kind === 'user'
}
