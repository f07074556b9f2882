import type { UserMessage } from '@kestrove-ai/kvr-session'
import type { LlmMessage } from '../llm.ts'
import { isWish } from '../user-message.ts'

/** What is to be answered: the last wish, or what stands for one. */
export function questionIn(messages: readonly LlmMessage[]): UserMessage | undefined {
  return messages.findLast(isWish) ?? messages.findLast((message) => message.role === 'user')
}

/** How many messages come before the work on the question. All that was asked in them has had its answer. */
export function settledIn(messages: readonly LlmMessage[]): number {
  return messages.slice(0, messages.indexOf(questionIn(messages)!)).findLastIndex(isAnswer) + 1
}

/** Whether it is said to somebody, and no work: calls, their results and what tools add. */
export function isSaid(message: LlmMessage): boolean {
  return message.role === 'user' ? message.source.kind !== 'tool-context' : isAnswer(message)
}

/** Whoever calls tools has not finished. */
function isAnswer({ role, content }: LlmMessage): boolean {
  return role === 'assistant' && !content.some(({ type }) => type === 'tool-call')
}
