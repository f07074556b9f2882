/*
 * Tests the private routes over real HTTP, from the launch cookie to the answer. `host` starts a
 * server with one route and returns a sender that speaks as a page that was let in. The first test
 * checks that a guessed cookie doesn't reach the handler, the second takes `answerPrivateRequest`
 * through its refusals and one success.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { HostConnection } from '@kestrove-ai/kvr-connection'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import { answerPrivateRequest, registerPrivateRoute } from './private-route.ts'

/** A host with one route, and the page that was let in. */
async function host(handler: (request: IncomingMessage, response: ServerResponse, origin: string) => unknown) {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(WebServer)
  await ctx.plugin(HostConnection)
  const { origin } = ctx.webServer
  registerPrivateRoute(ctx, '/api/thing', 'thing', (request, response) => handler(request, response, origin))
  const cookie = (await fetch(ctx.connection.authenticatedUrl(`${origin}/`))).headers.get('set-cookie')!.split(';')[0]!
  // Headers that are passed replace the cookie and origin together; `undefined` brings both back.
  return (method: string, headers: Record<string, string> = { cookie, origin }, body?: string) =>
    fetch(`${origin}/api/thing`, { method, headers: { 'content-type': 'application/json', ...headers }, body })
}

test('another user of the machine knows the origin, but not the launch cookie', async () => {
  let calls = 0
  const send = await host((_request, response) => {
    calls += 1
    response.writeHead(204).end()
  })
  const refused = await send('POST', { origin: 'http://127.0.0.1:1', cookie: 'kvr-launch-1=guess' }, '{}')
  expect([refused.status, await refused.json(), calls]).toEqual([403, { error: 'forbidden' }, 0])
  // The elements are evaluated in order, so `calls` is read after the answer has come.
  expect([(await send('POST', undefined, '{}')).status, calls]).toEqual([204, 1])
})

test('each step has its refusal, and a cause stays inside', async () => {
  const reported: unknown[] = []
  // Settled by `afterResponse`, so the test can wait for that call and needn't guess its time.
  const after = Promise.withResolvers<string>()
  const send = await host((request, response, origin) =>
    answerPrivateRequest(request, response, origin, {
      POST: {
        body: {
          maxBytes: 16,
          // `{}` is sound JSON but no array, so it becomes undefined and is answered with 400 and
          // the `invalid` text.
          parse: (value) => (Array.isArray(value) ? value : undefined),
          invalid: 'invalid thing',
        },
        run: ([word]: string[]) => {
          if (word === 'bad') throw new Error('secret')
          return { status: 202, value: { word }, afterResponse: () => after.resolve('restarted') }
        },
        failure: { status: 409, message: 'thing could not be done' },
        report: (cause) => reported.push(cause),
      },
    }),
  )
  // The second body has 20 bytes, 16 characters and 4 of punctuation, and so exceeds `maxBytes`.
  // `["good"]` has 8 and fits.
  const answers = await Promise.all([
    send('GET'),
    send('POST', undefined, '["0123456789abcdef"]'),
    send('POST', undefined, '{}'),
    send('POST', undefined, '["bad"]'),
    send('POST', undefined, '["good"]'),
  ])
  const texts = await Promise.all(answers.map(async (answer) => `${answer.status} ${await answer.text()}`))
  expect(texts).toEqual([
    '405 {"error":"method not allowed"}',
    '413 {"error":"request body is too large"}',
    '400 {"error":"invalid thing"}',
    '409 {"error":"thing could not be done"}',
    '202 {"word":"good"}',
  ])
  expect(answers[0]!.headers.get('allow')).toBe('POST')
  // One entry for five requests: what `run` throws is reported, while the refusals before it are
  // not.
  expect(reported).toEqual([new Error('secret')])
  expect(await after.promise).toBe('restarted')
})
