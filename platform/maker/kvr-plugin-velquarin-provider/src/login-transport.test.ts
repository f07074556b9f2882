/*
 * Checks when fetchLoginTransport reports a failed sign-in request to the desktop, and what its
 * caller gets in the meantime. The send helper replaces fetch and the desktop's global listener,
 * runs one request, and returns the outcome next to the reported failure. The first test pins the
 * content of a report, the second the cases that stay silent. Both stubs are global, so they are
 * undone after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { fetchLoginTransport, type LoginTransportFailure } from './login-transport.ts'

afterEach(() => vi.unstubAllGlobals())

/** Sends one request, and answers what became of it and what the desktop has heard. */
async function send(answer: () => Response | Promise<Response>, action = 'start', init: RequestInit = {}) {
  // The listener throws on every call, so a result that still holds the request's own error shows
  // that a broken desktop cannot replace it.
  const told = vi.fn<(failure: LoginTransportFailure) => void>(() => {
    throw new Error('the desktop has a fault of its own')
  })
  vi.stubGlobal('velquarinLoginTransportFailure', told)
  vi.stubGlobal('fetch', async () => answer())
  // A rejection becomes a plain value here, so successes and failures can be compared alike.
  const result = await fetchLoginTransport('/route', action, init, 'away').catch((cause: unknown) => cause)
  return { result, told: told.mock.calls[0]?.[0] }
}

/**
 * Gives a function, so each request gets a fresh Response; a body can be read only once.
 */
const status =
  (code: number, headers = {}) =>
  () =>
    new Response('{}', { status: code, headers })
const offline = () => Promise.reject(new TypeError('no network'))

test('the desktop hears of what the network and the services do wrong', async () => {
  const busy = await send(status(503, { 'x-trace-id': 'trace', 'x-request-id': 'request' }), 'start', {
    method: 'POST',
  })
  // The error made from a bad status says nothing beyond the number, so the report has no stack.
  expect(busy.result).toEqual(new Error('away'))
  expect(busy.told).toEqual({
    route: '/route',
    action: 'start',
    method: 'POST',
    durationMs: expect.any(Number),
    httpStatus: 503,
    requestId: 'request',
    message: 'HTTP 503',
    stackTrace: '',
  })
  const away = await send(offline)
  expect(away.result).toEqual(new TypeError('no network'))
  expect(away.told).toMatchObject({
    method: 'GET',
    httpStatus: null,
    requestId: null,
    message: 'TypeError: no network',
  })
  expect(away.told!.stackTrace).toContain('no network')
  const nonsense = await send(() => new Response('<html>'))
  expect(nonsense.result).toBeInstanceOf(SyntaxError)
  expect(nonsense.told).toMatchObject({ httpStatus: 200, message: 'HTTP 200 Invalid login response', stackTrace: '' })
  // A thrown string has no name or stack and no answer came, which leaves only the fallback text.
  expect((await send(() => Promise.reject('odd'))).told).toMatchObject({ message: 'fetch failed' })
})

test('nobody hears of refusals and of what was given up, unless it took too long', async () => {
  expect(await send(status(200))).toEqual({ result: {}, told: undefined })
  for (const code of [401, 404, 422]) expect((await send(status(code))).told).toBeUndefined()
  for (const code of [408, 429]) expect((await send(status(code))).told).toBeDefined()
  for (const answer of [status(500), offline]) expect((await send(answer, 'cancel')).told).toBeUndefined()
  // The stubbed fetch ignores the signal, so the abort reason alone decides whether a report is
  // made.
  const aborted = (reason: unknown) => send(offline, 'start', { signal: AbortSignal.abort(reason) })
  expect((await aborted(new Error('enough'))).told).toBeUndefined()
  expect((await aborted(new Error('登录请求超时，请重试'))).told).toBeDefined()
  expect((await aborted(new DOMException('late', 'TimeoutError'))).told).toBeDefined()
})
