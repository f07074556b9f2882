/*
 * Calls the feedback submission directly with real requests and replaceable dependencies, so
 * neither a host nor a network is needed. One table covers refused input, another the gateway's
 * answers, and the last test covers the account and the size of the log.
 */
import type { ReportingIdentity } from 'kvr-plugin-velquarin-provider'
import { expect, test } from 'vitest'
import { submitSessionFeedback } from './session-feedback.ts'

type Dependencies = Parameters<typeof submitSessionFeedback>[1]

const identity = (): ReportingIdentity => ({ token: 't', tenantId: 'n', accountId: 'a', expiresAt: '' })
const LATER = '反馈提交失败，请稍后重试'
const FAILED = '会话日志生成或反馈上传失败，请重试'

/**
 * Returns the status and the message. A success carries no message, so it shows as undefined.
 */
async function submit(body: unknown, answer: unknown = { code: 200 }, more: Partial<Dependencies> = {}) {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  const dependencies: Dependencies = {
    platform: 'darwin',
    clientVersion: '1',
    identity,
    exportLog: async () => log([Buffer.from('zip')]),
    reportError: () => undefined,
    fetch: async () => (answer instanceof Response ? answer : Response.json(answer)),
    ...more,
  }
  const request = new Request('http://127.0.0.1/', { method: 'POST', body: text })
  const response = await submitSessionFeedback(request, dependencies)
  return [response.status, (await response.json()).message]
}

async function* log(chunks: Iterable<Uint8Array>) {
  yield* chunks
}

/**
 * The unknown key and the null text must both be accepted.
 */
const GOOD = { sessionId: 's', other: 1, text: null }

// The last text has 22,000 characters but 66,000 bytes in UTF-8, more than the 65,536 allowed: the
// limit counts bytes.
test.each([
  ['{', 400, '反馈参数不合法'],
  [[GOOD], 400, '反馈参数不合法'],
  [{ sessionId: ' ' }, 400, '反馈参数不合法'],
  [{ sessionId: 's', category: 'unknown' }, 400, '反馈参数不合法'],
  [{ ...GOOD, text: '字'.repeat(22_000) }, 413, '反馈内容过大'],
])('feedback %.60j is refused', async (body, ...refusal) => expect(await submit(body)).toEqual(refusal))

// An answer that is JSON but no clear success gives the "later" text or the gateway's own. One
// that isn't JSON fails in parsing and gives the general text.
test.each([
  [{ code: 200 }, 200],
  [{ submitted: true }, 200],
  [{ code: 0, message: 'no' }, 502, 'no'],
  [{ code: '200' }, 502, LATER],
  [{}, 502, LATER],
  [{ code: 200, success: false }, 502, LATER],
  [{ code: 200, data: { submitted: false } }, 502, LATER],
  [[], 502, LATER],
  [Response.json({ code: 200 }, { status: 500 }), 502, LATER],
  [new Response('<html>'), 502, FAILED],
])('the gateway answers %j', async (answer, status, message = undefined) => {
  expect(await submit(GOOD, answer)).toEqual([status, message])
})

test('nothing is exported without an account, and no log that is too large is sent', async () => {
  // Calling this would end in a 502, so a 401 or 413 proves that the step was not reached.
  const never = () => Promise.reject(new Error('never'))
  expect(await submit(GOOD, {}, { identity: () => undefined, exportLog: never })).toEqual([
    401,
    '请先登录Velquarin账号',
  ])
  expect(await submit(GOOD, {}, { exportLog: never })).toEqual([502, FAILED])
  // 51 pieces of 1 MiB are one more than the limit of 50.
  const exportLog = async () => log(Array(51).fill(Buffer.alloc(1024 * 1024)))
  expect(await submit(GOOD, {}, { exportLog, fetch: never })).toEqual([413, '会话日志超过 50 MB，请缩小会话后重试'])
})
