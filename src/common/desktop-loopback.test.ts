import { createServer, request as httpRequest } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  finishJson,
  INVALID_BODY,
  isEmptyRequest,
  isExactRecord,
  isSameOriginLoopbackRequest,
  parsePostBody,
} from './desktop-loopback.ts'

let origin: string
let port: number

const server = createServer(async (request, response) => {
  if (request.url === '/body') {
    const value = await parsePostBody(request, response, 16)
    if (value !== INVALID_BODY) finishJson(response, 200, { value }, 'POST')
    return
  }
  const expected = request.headers['x-expected'] === undefined ? origin : String(request.headers['x-expected'])
  response.end(String(isSameOriginLoopbackRequest(request, expected, request.method !== 'GET')))
})

beforeAll(async () => {
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  port = (server.address() as AddressInfo).port
  origin = `http://127.0.0.1:${port}`
})
afterAll(() => server.close())

function send(method: string, path: string, headers: Record<string, string>, body?: string) {
  return new Promise<{ status: number; headers: Record<string, unknown>; text: string }>((resolve, reject) => {
    const request = httpRequest({ host: '127.0.0.1', port, method, path, headers }, async (response) => {
      let text = ''
      for await (const chunk of response) text += chunk
      resolve({ status: response.statusCode!, headers: response.headers, text })
    })
    request.on('error', reject)
    request.end(body)
  })
}

test.each<[string, string, (at: string) => Record<string, string>, boolean]>([
  ['the exact origin', 'POST', (at) => ({ origin: at }), true],
  ['the exact origin from the same site', 'POST', (at) => ({ origin: at, 'sec-fetch-site': 'same-origin' }), true],
  ['the exact origin from another site', 'POST', (at) => ({ origin: at, 'sec-fetch-site': 'cross-site' }), false],
  ['an origin with a slash', 'POST', (at) => ({ origin: `${at}/` }), false],
  ['no origin on a write', 'POST', (at) => ({ 'sec-fetch-site': 'same-origin', referer: `${at}/x` }), false],
  ['no origin on a read', 'GET', (at) => ({ 'sec-fetch-site': 'same-origin', referer: `${at}/x?y` }), true],
  ['a read without a referrer', 'GET', () => ({ 'sec-fetch-site': 'same-origin' }), false],
  ['another host name', 'POST', (at) => ({ origin: at, host: 'localhost' }), false],
  [
    'an expected origin by name',
    'POST',
    () => ({ origin: 'http://localhost:1', 'x-expected': 'http://localhost:1' }),
    false,
  ],
])('%s', async (_name, method, headers, passes) => {
  expect((await send(method, '/', headers(origin))).text).toBe(String(passes))
})

const json = { 'content-type': 'Application/JSON; charset=utf-8' }

test.each<[string, Record<string, string>, string, number, string]>([
  ['a body of exactly the limit', json, '{"a":"123456789"', 400, '{"error":"invalid JSON request"}'],
  ['a valid body', json, '{"a":[1,2]}', 200, '{"value":{"a":[1,2]}}'],
  ['a body over the limit', json, '{"a":"1234567890"}', 413, '{"error":"request body is too large"}'],
  [
    'a streamed body over the limit',
    { ...json, 'transfer-encoding': 'chunked' },
    '{"a":"1234567890"}',
    413,
    '{"error":"request body is too large"}',
  ],
  ['no body', json, '', 400, '{"error":"invalid JSON request"}'],
  [
    'another content type',
    { 'content-type': 'text/plain' },
    '{}',
    415,
    '{"error":"content type must be application/json"}',
  ],
])('%s', async (_name, headers, body, status, text) => {
  const answer = await send('POST', '/body', headers, body)
  expect([answer.status, answer.text]).toEqual([status, text])
  expect(answer.headers).toMatchObject({ 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' })
})

test('exact shapes', () => {
  expect([{}, [], null, '', { a: 1 }].map(isEmptyRequest)).toEqual([true, false, false, false, false])
  expect([{ name: null }, {}, { name: 1, b: 2 }, ['name']].map((value) => isExactRecord(value, 'name'))).toEqual([
    true,
    false,
    false,
    false,
  ])
})
