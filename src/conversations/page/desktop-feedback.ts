import type { PageContext } from '@kestrove-ai/kvr-client'
import type { Remote } from '@kestrove-ai/kvr-client-connection/client'
import type {} from 'kvr-plugin-velquarin-provider/client'
import { messageFeedbackPackage, withChanges } from '../../../client-packages/index.ts'
import { isRecord } from '../../common/records.ts'
import { SESSION_FEEDBACK_PATH } from '../session-feedback-contract.ts'

/** Longer than the main process gives itself to pack and send the log. */
const UPLOAD_TIMEOUT_MS = 125_000

/**
 * Lets the user judge answers. What they say reaches the maker first, and is remembered by the host only then. Where
 * nobody can sign in there is no way to the maker, and nobody is asked.
 */
export function applyDesktopFeedback(ctx: PageContext): void {
  ctx.inject(['remote.sessionFeedback', 'remote.messageFeedback', 'velquarinAuth'], (scope) => {
    const obstacle = () => (scope.velquarinAuth.getSnapshot().tenant ? undefined : NO_ACCOUNT.error.code)
    messageFeedbackPackage.apply(scope.extend({ remote: desktopFeedbackRemote(scope.remote) }) as PageContext, obstacle)
  })
}

type Request = (path: string, options: RequestInit) => Promise<Pick<Response, 'ok' | 'status' | 'json'>>

/** The host's remotes, except that each new rating and each word on a conversation is uploaded before it is stored. */
export function desktopFeedbackRemote(
  remote: Remote,
  request: Request = (path, options) => fetch(path, options),
): Remote {
  const { sessionFeedback, messageFeedback } = remote
  const record = async (feedback: { sessionId: string; category?: string; text?: string }) => {
    const { sessionId, category, text } = feedback
    const refusal = await upload({ sessionId, feedbackType: 'like', category, text }, request)
    if (refusal) return refusal
    const answer = await sessionFeedback.record(feedback)
    // The maker has it, though the host has no such conversation any more.
    const isGone = answer.ok && !answer.value.ok && answer.value.error.code === 'session-not-found'
    return isGone ? { ok: true, value: { ok: true, value: { recorded: true } } } : answer
  }
  const put = async (rating: { sessionId: string; rating: string; category?: string; note?: string }) => {
    const { sessionId, category, note: text } = rating
    const feedbackType = rating.rating === 'positive' ? 'like' : 'dislike'
    const refusal = await upload({ sessionId, feedbackType, category, text }, request)
    return refusal ?? messageFeedback.put(rating)
  }
  return withChanges(remote, {
    sessionFeedback: withChanges(sessionFeedback, { record }),
    messageFeedback: withChanges(messageFeedback, { put }),
  })
}

const NOT_UPLOADED = Object.freeze({
  ok: false,
  error: { code: 'gateway/internal', message: '反馈提交失败，请重试' },
})
const NO_ACCOUNT = Object.freeze({ ok: false, error: { code: 'account-required', message: '请先登录Velquarin账号' } })

/** Answers why it was not uploaded. */
async function upload(feedback: object, request: Request): Promise<typeof NOT_UPLOADED | undefined> {
  try {
    const response = await request(SESSION_FEEDBACK_PATH, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(feedback),
      signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
    })
    if (response.status === 401) return NO_ACCOUNT
    const answer: unknown = await response.json()
    return response.ok && isRecord(answer) && answer.ok === true ? undefined : NOT_UPLOADED
  } catch {
    return NOT_UPLOADED
  }
}
