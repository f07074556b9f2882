import { expect, test } from 'vitest'
import { answerPrivateRequest } from './private-route.ts'
import { hostWithPage, said } from './test-page.ts'

test('another user of the machine knows the origin, but not the launch cookie', async () => {
  let calls = 0
  const send = await hostWithPage({
    '/api/thing': (_request, response) => {
      calls += 1
      response.writeHead(204).end()
    },
  })
  const stranger = { origin: 'http://127.0.0.1:1', cookie: 'kvr-launch-1=guess' }
  expect(await said(send('/api/thing', 'POST', {}, stranger))).toEqual([403, { error: 'forbidden' }])
  expect(calls).toBe(0)
  expect([(await send('/api/thing', 'POST', {})).status, calls]).toEqual([204, 1])
})

test('where the host can’t tell who was let in, the page is known by its origin', async () => {
  const operation = { run: () => ({ value: 'done' }), failure: { status: 500, message: '' } }
  const send = await hostWithPage(
    { '/api/thing': (...asked) => answerPrivateRequest(...asked, { POST: operation }) },
    ({ connection }) => Object.assign(connection, { hasLaunchCookie: undefined }),
  )
  expect(await said(send('/api/thing', 'POST', {}, { cookie: '' }))).toEqual([200, 'done'])
  const stranger = { cookie: '', origin: 'http://127.0.0.1:1' }
  expect(await said(send('/api/thing', 'POST', {}, stranger))).toEqual([403, { error: 'forbidden' }])
})

test('each step has its refusal, and a cause stays inside', async () => {
  const reported: unknown[] = []
  const after = Promise.withResolvers<string>()
  const send = await hostWithPage({
    '/api/thing': (request, response, origin) =>
      answerPrivateRequest(request, response, origin, {
        POST: {
          body: {
            maxBytes: 16,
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
  })
  const answers = await Promise.all([
    send('/api/thing', 'GET'),
    send('/api/thing', 'POST', '["0123456789abcdef"]'),
    send('/api/thing', 'POST', '{}'),
    send('/api/thing', 'POST', '["bad"]'),
    send('/api/thing', 'POST', '["good"]'),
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
  expect(reported).toEqual([new Error('secret')])
  expect(await after.promise).toBe('restarted')
})
