import type { SessionEvent, UserMessage } from '@kestrove-ai/kvr-session'

/** Whose words are the user's: also the instruction of a task, which they have allowed. */
const OF_PEOPLE = ['user', 'desktop-automations']

/** Tools whose answers hold only what their agent or its user has said. */
const OF_NOBODY_ELSE = ['ask_user', 'subagent', 'write']

/** Tools that see the web as a stranger does. */
const OF_THE_WEB = ['web_fetch', 'web_search']

/** How a call ends that has brought nothing from anywhere. */
const WITHOUT_ANSWER = ['unanswered', 'rejected']

/**
 * What an agent has read there that others have written: "public" is what anybody finds on the web, "private" what strangers
 * may not know. The browser shows accounts of the user and pages of their network, too.
 */
export function readingOf({ type, data }: SessionEvent): 'public' | 'private' | undefined {
  if (type === 'tool/result') {
    const { name, value } = data.result
    if (OF_NOBODY_ELSE.includes(name) || WITHOUT_ANSWER.includes(Object(value).kind)) return undefined
    return isOfTheWeb(name) ? 'public' : 'private'
  }
  // What a subagent is told has been read by the agent above it, and counts there.
  if (type !== 'user/message' || data.source.kind === 'parent-agent') return undefined
  return isOfPeople(data.source) && data.content.every((part) => part.type === 'text') ? undefined : 'private'
}

export function isOfTheWeb(tool: string): boolean {
  return OF_THE_WEB.includes(tool)
}

/** Tasks of the application itself quote logs and what Git says. */
export function isOfPeople({ kind, quotesOthers }: UserMessage['source']): boolean {
  return OF_PEOPLE.includes(kind) && quotesOthers !== true
}
