/*
 * Offers ratings of single answers and remarks on a whole session as two remotes. Nothing is
 * stored apart from the session's events: a change appends one, and the current ratings are worked
 * out by replaying them. A rating passes the checks of note, target and version before it is
 * appended, and a refusal comes back as a value with a code instead of an exception.
 */
import { checked } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import type { MessageFeedback, Session } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'

export const FEEDBACK_CATEGORIES = [
  'task-result',
  'instruction-following',
  'product-interaction',
  'service-stability',
  'resource-cost',
  'security-privacy-permission',
  'other',
] as const

/**
 * In units of string length; a note of exactly this length still passes.
 */
const LONGEST_NOTE = 4_000

/** One rated answer. `version` changes with every change, and a change names the one that it has seen. */
export interface FeedbackItem extends MessageFeedback {
  messageId: string
  version: string
}

/** What the services answer. A failed call itself looks the same to the page, one level further out. */
type Result<T> = { ok: true; value: T } | { ok: false; error: { code: string; current?: FeedbackItem | null } }

const category = z.enum(FEEDBACK_CATEGORIES).optional()
const Place = z.object({ sessionId: z.string() })
/**
 * `ifVersion` may be null but not left out, so a caller has to say what it has seen.
 */
const Change = z.object({ sessionId: z.string(), messageId: z.string(), ifVersion: z.string().nullable() })
const Rating = Change.extend({ rating: z.enum(['positive', 'negative']), note: z.string().optional(), category })
const Remark = z.object({ sessionId: z.string(), text: z.string().optional(), category })

export const name = 'feedback'
export const inject = ['remotes', 'sessions']

/** The remotes `messageFeedback` and `sessionFeedback`. Both write into the session's log, so it all goes with it. */
export function apply(ctx: Context): void {
  // `work` is synchronous: between its check of the version and its append no other change can
  // slip in. An unknown id is answered before anything is opened.
  const within = async <T>(id: string, work: (session: Session) => Result<T>): Promise<Result<T>> => {
    return (await ctx.sessions.find(id)) ? work(await ctx.sessions.open(id)) : failed('session-not-found')
  }
  const messageFeedback = {
    list: checked(z.tuple([Place]), (_call, { sessionId }) =>
      within(sessionId, (session) => done({ items: [...itemsOf(session).values()] })),
    ),
    put: checked(z.tuple([Rating]), (_call, { sessionId, ifVersion, messageId, ...feedback }) =>
      within(sessionId, (session) => change(session, { messageId, ifVersion, feedback })),
    ),
    delete: checked(z.tuple([Change]), (_call, { sessionId, ifVersion, messageId }) =>
      within(sessionId, (session) => change(session, { messageId, ifVersion, feedback: null })),
    ),
  }
  const sessionFeedback = {
    record: checked(z.tuple([Remark]), (_call, { sessionId, ...remark }) =>
      within(sessionId, (session) => {
        // A remark without text passes, since a category alone may be sent; blank text does not.
        const problem = noteProblem(remark.text)
        if (problem) return failed(problem)
        session.append({ type: 'session/feedback', data: remark })
        return done({ recorded: true })
      }),
    ),
  }
  ctx.effect(() => ctx.remotes.register('messageFeedback', messageFeedback), 'remote messageFeedback')
  ctx.effect(() => ctx.remotes.register('sessionFeedback', sessionFeedback), 'remote sessionFeedback')
}

function change(
  session: Session,
  { messageId, ifVersion, feedback }: { messageId: string; ifVersion: string | null; feedback: MessageFeedback | null },
): Result<FeedbackItem | null> {
  const problem = noteProblem(feedback?.note)
  if (problem) return failed(problem)
  const answers = session.events.filter((event) => event.type === 'assistant/message')
  if (!answers.some((event) => event.data.message.id === messageId)) return failed('target-not-found')
  const current = itemsOf(session).get(messageId) ?? null
  // If the last rating has version "7", only a change that names "7" goes through. Without a
  // rating only null does.
  if ((current?.version ?? null) !== ifVersion) return { ok: false, error: { code: 'version-conflict', current } }
  // A deletion is appended too, with null as its feedback.
  session.append({ type: 'message/feedback', data: { messageId, feedback } })
  // Read back from the events, because the version comes from the number that the appended event
  // was given.
  return done(itemsOf(session).get(messageId) ?? null)
}

/**
 * Later events win: ratings of one answer at seq 5 and 9 leave the second, with version "9". A
 * deletion at 12 removes the item, and the answer counts as never rated.
 */
function itemsOf({ events }: Session): Map<string, FeedbackItem> {
  const items = new Map<string, FeedbackItem>()
  for (const { type, data, seq } of events) {
    if (type !== 'message/feedback') continue
    const { messageId, feedback } = data
    if (feedback) items.set(messageId, { messageId, ...feedback, version: String(seq) })
    else items.delete(messageId)
  }
  return items
}

function noteProblem(note: string | undefined): string | undefined {
  if (note === undefined) return undefined
  if (!note.trim()) return 'note-blank'
  return note.length > LONGEST_NOTE ? 'note-too-large' : undefined
}

function done<T>(value: T): Result<T> {
  return { ok: true, value }
}

function failed(code: string): Result<never> {
  return { ok: false, error: { code } }
}
