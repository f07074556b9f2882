/*
 * Sends real HTTP requests to a loopback server that hands each one to handleRendererBootRequest.
 * Accepted reports land in one array shared by all tests, which shows both what was let through
 * and that a refused request added nothing.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { handleRendererBootRequest } from './renderer-boot-route.ts'

let address: string
const reports: unknown[] = []
const server = createServer((request, response) => {
  // The accepted origin is a fixed text and not the server's own address, so post has to send it
  // as a header.
  void handleRendererBootRequest(request, response, 'http://127.0.0.1:1', (report) => reports.push(report))
})
beforeAll(async () => {
  // Port 0 lets the system choose a free one, which is known only after listening has begun.
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.close())

/**
 * Headers given by a test come last and replace the valid ones.
 */
const post = (body: string, headers: Record<string, string> = {}) =>
  fetch(address, {
    method: 'POST',
    body,
    headers: { origin: 'http://127.0.0.1:1', 'content-type': 'application/json', ...headers },
  })

test('accepted reports are rebuilt from what is known, with their texts masked', async () => {
  expect((await post('{"status":"healthy","plugins":5}')).status).toBe(204)
  const failed = {
    status: 'failed',
    plugins: ['a'],
    failures: [{ id: 'm', message: 'Bearer abc', more: 1 }],
    error: 'token=abc',
    more: 1,
  }
  expect((await post(JSON.stringify(failed))).status).toBe(204)
  // Fields outside the contract are gone, among them the plugins of a healthy report.
  expect(reports).toEqual([
    { status: 'healthy' },
    { status: 'failed', plugins: ['a'], failures: [{ id: 'm', message: 'Bearer ****' }], error: 'token=****' },
  ])
})

// The list of 65 names is one longer than the page's own report can be.
test.each([
  ['a foreign origin', '{"status":"healthy"}', { origin: 'http://127.0.0.1:2' }, 403],
  ['another content type', '{"status":"healthy"}', { 'content-type': 'text/plain' }, 415],
  ['a body over 16 KiB', `{"status":"healthy","x":"${'x'.repeat(16 * 1024)}"}`, {}, 400],
  ['a very long body, which leaves the connection usable', 'x'.repeat(1_000_000), {}, 400],
  ['no report', 'null', {}, 400],
  ['an empty plugin name', '{"status":"failed","plugins":[""]}', {}, 400],
  ['too many plugins', JSON.stringify({ status: 'failed', plugins: Array(65).fill('a') }), {}, 400],
  ['an error that is too long', JSON.stringify({ status: 'failed', plugins: [], error: 'x'.repeat(12289) }), {}, 400],
])('%s is refused', async (_name, body, headers, status) => {
  // Counted afresh each time, as earlier tests have already filled the array.
  const before = reports.length
  expect((await post(body, headers)).status).toBe(status)
  // A plain GET afterwards is answered with 405, so the server still serves requests after the
  // refusal.
  expect((await fetch(address)).status).toBe(405)
  expect(reports).toHaveLength(before)
})
