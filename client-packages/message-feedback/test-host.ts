/*
 * An in-memory host for the tests of this feature. Every request is noted in `calls` before it is
 * answered. Changes then pass through `change`, which looks at absence first, then at queued
 * refusals, then at the version, and only then writes. The returned collections are the live ones,
 * so tests steer and inspect the host through them.
 */
import type { FeedbackItem, MessageFeedbackRemote, SessionFeedbackRemote } from './feedback-remotes.ts'

export const AWAY = { ok: false, error: { code: 'remote/disconnected', message: 'away' } } as const

export const rated = (messageId: string, rating: FeedbackItem['rating'], version = 'old') => ({
  messageId,
  rating,
  version,
})

/** A host with the ratings of one conversation. `refusals` are what it answers to the next changes. */
export function feedbackHost(...known: FeedbackItem[]) {
  const items = new Map(known.map((item) => [item.messageId, item]))
  const calls: unknown[] = []
  const refusals: string[] = []
  const state = { isAway: false }

  function change(asked: { messageId: string; ifVersion: string | null }, item: FeedbackItem | null) {
    if (state.isAway) return AWAY
    const code = refusals.shift()
    // The outer `ok` says that the host was reached, the inner one what it decided. `AWAY` fails
    // on the outer level.
    if (code) return { ok: true, value: { ok: false, error: { code } } } as const
    const current = items.get(asked.messageId) ?? null
    // A message without a rating counts as version null, so null fits a first rating only. The
    // conflict carries the item as it now stands.
    if ((current?.version ?? null) !== asked.ifVersion)
      return { ok: true, value: { ok: false, error: { code: 'version-conflict', current } } } as const
    if (item) items.set(item.messageId, item)
    else items.delete(asked.messageId)
    return { ok: true, value: { ok: true, value: item } } as const
  }

  const messageFeedback: MessageFeedbackRemote = {
    async list() {
      calls.push('list')
      return state.isAway ? AWAY : { ok: true, value: { ok: true, value: { items: [...items.values()] } } }
    },
    async put({ sessionId: _, ...asked }) {
      calls.push(asked)
      const { messageId, rating, note } = asked
      // The call has just been noted, so the number is its own place: a put right after one 'list'
      // makes 'change 2'.
      return change(asked, { messageId, rating, note, version: `change ${calls.length}` })
    },
    async delete({ sessionId: _, ...asked }) {
      calls.push(asked)
      return change(asked, null)
    },
  }
  const sessionFeedback: SessionFeedbackRemote = {
    async record(feedback) {
      calls.push(feedback)
      // Uses `change` for its away and refusal answers; with a null item nothing is stored.
      return change({ messageId: '', ifVersion: null }, null)
    },
  }
  return { messageFeedback, sessionFeedback, items, calls, refusals, state }
}
