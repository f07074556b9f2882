import type { RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import type { FEEDBACK_CATEGORIES, FeedbackItem } from '@kestrove-ai/kvr-feedback'

export type { FeedbackItem }
export type Rating = FeedbackItem['rating']
export type Category = (typeof FEEDBACK_CATEGORIES)[number]

/** In the order in which they are offered. */
export const CATEGORIES: typeof FEEDBACK_CATEGORIES = [
  'task-result',
  'instruction-following',
  'product-interaction',
  'service-stability',
  'resource-cost',
  'security-privacy-permission',
  'other',
]

/** What the user says beyond the rating. */
export interface FeedbackEntry {
  text?: string
  category?: Category
}

/** Names the version that the change was made on; null where there was no rating. */
interface Change {
  sessionId: string
  messageId: string
  ifVersion: string | null
}

/** The call can fail, and so can the service that was called. */
type ServiceAnswer<T> = RemoteAnswer<
  { ok: true; value: T } | { ok: false; error: { code: string; current?: FeedbackItem | null } }
>

export interface MessageFeedbackRemote {
  list(place: { sessionId: string }): Promise<ServiceAnswer<{ items: readonly FeedbackItem[] }>>
  put(
    rating: Change & { rating: Rating; note?: string; category?: Category },
  ): Promise<ServiceAnswer<FeedbackItem | null>>
  delete(change: Change): Promise<ServiceAnswer<unknown>>
}

export interface SessionFeedbackRemote {
  record(feedback: { sessionId: string } & FeedbackEntry): Promise<ServiceAnswer<unknown>>
}

export interface OperationFailure {
  ok: false
  error: { code: string; message: string }
}

export type OperationResult = { ok: true } | OperationFailure

export const OK: OperationResult = Object.freeze({ ok: true })

const DESCRIPTIONS: Readonly<Record<string, string>> = {
  'session-not-found': 'this session is no longer persisted',
  'target-not-found': 'this message is not a persisted assistant message',
  'version-conflict': 'feedback changed elsewhere',
  'note-blank': 'a note must contain a non-whitespace character',
  'note-too-large': 'the note is too long',
}

/** Both levels of an answer as one. After a conflict `current` is what the host has; null when it has nothing. */
export function resultOf<T>(
  answer: ServiceAnswer<T>,
): { ok: true; value: T } | (OperationFailure & { current?: FeedbackItem | null }) {
  if (!answer.ok) return { ok: false, error: { code: answer.error.code, message: answer.error.message } }
  const { value: result } = answer
  if (result.ok) return result
  const { code, current = null } = result.error
  const failure: OperationFailure = { ok: false, error: { code, message: DESCRIPTIONS[code] ?? code } }
  return code === 'version-conflict' ? { ...failure, current } : failure
}
