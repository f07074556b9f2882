/*
 * Accepts feedback on a conversation, attaches the session's log as a ZIP archive and forwards
 * both to the maker's gateway. The checks run from cheap to costly: size, form, account, then the
 * export and the upload. Refusals have their own status and text, while anything thrown after the
 * form check is reported and answered with one general 502. What it needs from the host comes in
 * as dependencies, so the submission itself knows nothing of the context.
 */
import type {} from '@kestrove-ai/kvr-connection'
import { FEEDBACK_CATEGORIES } from '@kestrove-ai/kvr-feedback'
import type { Context } from '@kestrove-ai/ravlin'
import type { ReportingIdentity } from 'kvr-plugin-velquarin-provider'
import { resolveVelquarinBaseUrl } from 'kvr-plugin-velquarin-provider/contracts'
import { z } from 'zod'
import { messageOf } from '../common/message-of.ts'
import { PRODUCT_VERSION } from '../common/product-version.ts'
import { isRecord } from '../common/records.ts'
import { textWithin } from '../common/text-within.ts'
import { SESSION_FEEDBACK_PATH } from './session-feedback-contract.ts'
import type { SessionRequestDiagnostics } from './session-request-diagnostics.ts'

const CLOUD_PATH = '/api/site/v1/client/session-feedback'
const MAX_BODY_BYTES = 64 * 1024
const MAX_ZIP_BYTES = 50 * 1024 * 1024
const MAX_ANSWER_BYTES = 1024 * 1024
/**
 * One span for the export and the upload together, not for each.
 */
const TIMEOUT_MS = 120_000

/**
 * The session id must hold something other than white space. Unknown keys are dropped, not
 * refused.
 */
const Feedback = z.object({
  sessionId: z.string().max(128).regex(/\S/),
  feedbackType: z.enum(['like', 'dislike']).optional(),
  category: z.enum(['', ...FEEDBACK_CATEGORIES]).optional(),
  text: z.string().nullish(),
})

interface FeedbackDependencies {
  platform: string
  clientVersion: string
  identity(): ReportingIdentity | undefined
  /** With everything below the session. */
  exportLog(sessionId: string, signal: AbortSignal): Promise<AsyncIterable<Uint8Array>>
  reportError(cause: unknown): void
  fetch?: typeof fetch
}

/** What the user thinks of a conversation goes to the maker together with its log, for which they have asked. */
export function applySessionFeedback(ctx: Context, diagnostics: SessionRequestDiagnostics): void {
  const dependencies: FeedbackDependencies = {
    platform: process.platform,
    clientVersion: PRODUCT_VERSION,
    // Asked anew at each submission, so a login or logout since the start counts.
    identity: () => ctx.get('velquarinProvider')?.auth.reportingIdentity(),
    exportLog: async (sessionId, signal) => {
      // Loaded at the first submission that gets this far, not at start.
      const { exportSessionLogWithDiagnostics } = await import('./session-log-zip.ts')
      const archive = await exportSessionLogWithDiagnostics(ctx, diagnostics, sessionId, true, signal)
      // Ends in the general 502, as the caller doesn't tell a missing session from other failures.
      if (!archive) throw new Error('Session not found')
      return archive
    },
    reportError: (cause) => ctx.logger.warn(`kvr-plugin-desktop: session feedback failed: ${messageOf(cause)}`),
  }
  const route = {
    path: SESSION_FEEDBACK_PATH,
    methods: ['POST'],
    requestBody: 'buffered',
    fetch: (request: Request) => submitSessionFeedback(request, dependencies),
  } as const
  ctx.effect(() => ctx.connection.fetch.register(route), 'kvr-plugin-desktop: session feedback route')
}

/** Answers success only when the maker's gateway has it all. */
export async function submitSessionFeedback(request: Request, dependencies: FeedbackDependencies): Promise<Response> {
  const body = Buffer.from(await request.arrayBuffer())
  // Measured in bytes before the text is parsed.
  if (body.length > MAX_BODY_BYTES) return refusal(413, '反馈内容过大')
  const feedback = parseFeedback(body.toString())
  if (!feedback) return refusal(400, '反馈参数不合法')
  // Ends the work when the page gives up or the time is over, whichever is first.
  const signal = AbortSignal.any([request.signal, AbortSignal.timeout(TIMEOUT_MS)])
  try {
    const identity = dependencies.identity()
    // Stands before the export, so that no log is put together for a user who can't send it.
    if (!identity?.token) return refusal(401, '请先登录Velquarin账号')
    const log = await readLog(await dependencies.exportLog(feedback.sessionId, signal), signal)
    if (!log) return refusal(413, '会话日志超过 50 MB，请缩小会话后重试')
    const form = formOf(feedback, log, dependencies)
    // The `await` matters: without it a failed upload would reject past the `catch` below,
    // unreported and without the 502.
    return await upload(form, { identity, signal, send: dependencies.fetch })
  } catch (cause) {
    dependencies.reportError(cause)
    return refusal(502, '会话日志生成或反馈上传失败，请重试')
  }
}

type Feedback = z.infer<typeof Feedback>

function parseFeedback(text: string): Feedback | undefined {
  // Broken JSON and a wrong shape both throw here and get the same answer.
  try {
    return Feedback.parse(JSON.parse(text))
  } catch {
    return undefined
  }
}

/** Nothing when it is too large. */
async function readLog(
  archive: AsyncIterable<Uint8Array>,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>[] | undefined> {
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  for await (const chunk of archive) {
    signal.throwIfAborted()
    size += chunk.length
    // Exactly 52,428,800 bytes still pass. Returning from within the loop also closes the
    // archive's generator, so the rest of a log that is too large is never packed.
    if (size > MAX_ZIP_BYTES) return undefined
    chunks.push(chunk as Uint8Array<ArrayBuffer>)
  }
  return chunks
}

function formOf(
  { sessionId, feedbackType, category, text }: Feedback,
  log: Uint8Array<ArrayBuffer>[],
  { platform, clientVersion }: FeedbackDependencies,
): FormData {
  const form = new FormData()
  form.append('sessionId', sessionId)
  // Optional fields that are empty or blank are left out of the form, not sent as empty strings.
  if (feedbackType) form.append('feedbackType', feedbackType)
  // "darwin" becomes "mac" and "win32" becomes "win"; another platform, such as "linux", goes out
  // under its own name.
  form.append('clientPlatform', { darwin: 'mac', win32: 'win' }[platform] ?? platform)
  form.append('clientVersion', clientVersion)
  if (category) form.append('category', category)
  if (text?.trim()) form.append('text', text.trim())
  form.append('sessionLog', new File(log, 'session-log.zip', { type: 'application/zip' }))
  return form
}

async function upload(
  body: FormData,
  { identity, signal, send = fetch }: { identity: ReportingIdentity; signal: AbortSignal; send?: typeof fetch },
): Promise<Response> {
  const { token, tenantId } = identity
  // The content type isn't set here because `fetch` derives it from the form, with the boundary
  // that separates the parts. A redirect rejects, so the token and the log go to no other address.
  const response = await send(`${resolveVelquarinBaseUrl()}${CLOUD_PATH}`, {
    method: 'POST',
    headers: { accept: 'application/json', authorization: `Bearer ${token}`, 'client-id': tenantId },
    body,
    redirect: 'error',
    signal,
  })
  // An answer that is not JSON throws, and the caller gives the general 502.
  const answer: unknown = JSON.parse(await textWithin(response, MAX_ANSWER_BYTES))
  const failed = '反馈提交失败，请稍后重试'
  if (!response.ok || !isRecord(answer)) return refusal(502, failed)
  const { code, submitted, success, data, message } = answer
  // Where there is a code, it alone decides: `{ code: 0, submitted: true }` is no success.
  // `submitted` counts only in an answer without a code.
  const isAcknowledged = 'code' in answer ? code === 200 : submitted === true
  // A `submitted` that isn't true, in the answer or in its `data`, outweighs a code of 200.
  const isRejected = [answer, data].some((said) => isRecord(said) && 'submitted' in said && said.submitted !== true)
  if (isAcknowledged && !isRejected && success !== false) return Response.json({ ok: true })
  // The gateway's own words reach the user only from an answer with a good HTTP status.
  return refusal(502, typeof message === 'string' ? message : failed)
}

function refusal(status: number, message: string): Response {
  return Response.json({ ok: false, message }, { status })
}
