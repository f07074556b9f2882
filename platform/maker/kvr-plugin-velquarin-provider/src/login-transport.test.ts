import { afterEach, expect, test, vi } from 'vitest'
import { fetchLoginTransport } from './login-transport.ts'

const ROUTE = '/api/velquarin-wechat-login'
const down = new TypeError('fetch failed')

afterEach(() => vi.unstubAllGlobals())

/** The failure that the caller gets, and what the desktop hears of it. */
async function request(
  answer: Response | Error,
  { action = 'start', signal }: { action?: string; signal?: AbortSignal },
) {
  const told = vi.fn()
  vi.stubGlobal('velquarinLoginTransportFailure', told)
  vi.stubGlobal('fetch', () => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)))
  const failure = await fetchLoginTransport(ROUTE, action, { method: 'POST', signal }, '请重试').catch((cause) => cause)
  return { failure, told: told.mock.calls.map(([record]) => record) }
}

test.each([
  { answer: down, httpStatus: null, message: 'TypeError: fetch failed', stackTrace: down.stack, failure: down },
  { answer: new Response('', { status: 503 }), httpStatus: 503, message: 'HTTP 503', failure: new Error('请重试') },
  {
    answer: new Response('<p>'),
    httpStatus: 200,
    message: 'HTTP 200 Invalid login response',
    failure: expect.any(SyntaxError),
  },
  { answer: down, signal: AbortSignal.abort(new Error('登录请求超时，请重试')), httpStatus: null, failure: down },
])('the desktop hears of $message', async ({ answer, signal, failure, ...record }) => {
  const { failure: found, told } = await request(answer, { signal })
  expect(found).toEqual(failure)
  expect(told).toEqual([expect.objectContaining({ route: ROUTE, action: 'start', method: 'POST', ...record })])
})

test.each([
  { answer: new Response('', { status: 422 }) },
  { answer: down, action: 'cancel' },
  { answer: down, signal: AbortSignal.abort() },
])('what somebody refused or withdrew is no failure of the network', async ({ answer, ...asked }) => {
  const { failure, told } = await request(answer, asked)
  expect(failure).toBeInstanceOf(Error)
  expect(told).toEqual([])
})
