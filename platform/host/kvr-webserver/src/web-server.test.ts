import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { request } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import type { LogRecord } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { IndexRow } from './index-page.ts'
import { WebServer } from './web-server.ts'

let root: Context
let server: WebServer
const logged: LogRecord[] = []

beforeEach(async () => {
  root = new Context()
  root.logger.exporter({ export: (record) => void logged.push(record) })
  await root.plugin(WebServer)
  server = root.webServer
})

afterEach(async () => {
  await root.fiber.dispose()
  logged.length = 0
})

test('the exact route wins, then the longest prefix; a released route is gone', async () => {
  const answer = (name: string) => (_request: unknown, response: { end(text: string): void }) => response.end(name)
  server.register({ kind: 'prefix', path: '/a/', handler: answer('prefix') })
  server.register({ kind: 'prefix', path: '/a/b/', handler: answer('longer') })
  const release = server.register({ kind: 'exact', path: '/a/b/c', handler: answer('exact') })
  expect(() => server.register({ kind: 'exact', path: '/a/b/c', handler: answer('second') })).toThrow('already')
  const bodies = (paths: string[]) => Promise.all(paths.map(async (path) => text(await get(path))))
  expect(await bodies(['/a/b/c?x=1', '/a/b/d', '/a/x', '/b'])).toEqual(['exact', 'longer', 'prefix', ''])
  release()
  release()
  expect(await bodies(['/a/b/c'])).toEqual(['longer'])
})

test.each([
  ['localhost:1', 404],
  ['127.0.0.1', 404],
  ['[::1]:80', 404],
  ['evil.example', 403],
  ['127.0.0.1.evil.example', 403],
])('a request for the host %s is answered %i', async (host, status) => {
  expect((await get('/nowhere', { host })).statusCode).toBe(status)
})

test('a failing handler is logged and its answer ended', async () => {
  server.register({ kind: 'exact', path: '/fails', handler: () => Promise.reject(new Error('broken')) })
  server.register({
    kind: 'exact',
    path: '/breaks-off',
    handler(_request, response) {
      response.write('begun')
      throw new Error('broken later')
    },
  })
  const failed = await get('/fails')
  expect(failed.statusCode).toBe(500)
  expect(await text(failed)).not.toContain('broken')
  await expect(get('/breaks-off').then(text)).rejects.toThrow()
  expect(logged.map((record) => record.content.join(' '))).toEqual([
    'GET /fails: Error: broken',
    'GET /breaks-off: Error: broken later',
  ])
})

test('the index page carries its rows in place, and nothing in them ends their element', async () => {
  root.on('webserver/index-inject', (rows) => {
    rows.push(
      { kind: 'module', url: '/m.js?a=1&b="2"' },
      { kind: 'script', placement: 'body', text: 'last("</script>")' },
      { kind: 'global', name: 'data', value: { html: '</script><script>alert(1)</script>$&' } },
      { kind: 'style', text: 'a::after { content: "</style>" }' },
      { kind: 'script', placement: 'head', text: 'early("<!--<script>")' },
    )
  })
  const answer = await get('/')
  expect(answer.headers).toMatchObject({ 'cache-control': 'no-store', 'content-type': 'text/html; charset=utf-8' })
  expect(answer.headers).not.toHaveProperty('referrer-policy')
  const page = await text(answer)
  const [head = '', body = ''] = page.split('</head>')
  expect(head).toContain('window["data"]={"html":"\\u003c/script>\\u003cscript>alert(1)\\u003c/script>$&"}</script>')
  expect(head).toContain('content: "<\\/style>"')
  expect(head).toContain('early("<\\!--<script>")')
  expect(body).toContain('last("<\\/script>")')
  expect(body).toMatch(/page\.js[\s\S]*src="\/m\.js\?a=1&amp;b=&quot;2&quot;"[\s\S]*<\/body>/)
})

test('a file has an address of its content, which browsers may keep', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kvr-files-'))
  try {
    const file = path.join(folder, 'client.js')
    writeFileSync(file, 'first')
    const address = server.addressOf(file)
    const answer = await get(address)
    expect(answer.headers['cache-control']).toContain('immutable')
    expect(answer.headers['content-type']).toContain('text/javascript')
    expect(await text(answer)).toBe('first')

    writeFileSync(file, 'second!')
    const changed = await get(address)
    expect([changed.headers['cache-control'], await text(changed)]).toEqual(['no-store', 'second!'])
    expect(server.addressOf(file)).not.toBe(address)
    expect((await get('/_kvr/files/0/../../etc/passwd')).statusCode).toBe(404)

    const other = path.join(folder, 'other.js')
    writeFileSync(other, 'other // at the end')
    const scripts = [file, other, '/elsewhere.js'].map((url) => (url.startsWith(folder) ? server.addressOf(url) : url))
    const inject = (rows: IndexRow[]) => void rows.push(...scripts.map((url) => ({ kind: 'module', url }) as const))
    const release = root.on('webserver/index-inject', inject)
    const index = await text(await get('/'))
    release()
    const [, all = ''] = /data-kvr-modules src="(.+?)"/.exec(index)!
    expect(index).toContain('src="/elsewhere.js"')
    const together = await get(all)
    expect([together.headers['cache-control'], await text(together)]).toEqual([
      expect.stringContaining('immutable'),
      ';\nsecond!\n;\nother // at the end\n',
    ])
    writeFileSync(other, 'changed')
    expect((await get(all)).headers['cache-control']).toBe('no-store')
    // An update takes it away and puts it back.
    rmSync(other)
    expect((await get(all)).statusCode).toBe(404)
    writeFileSync(other, 'other // at the end')
    expect((await get(all)).headers['cache-control']).toContain('immutable')

    mkdirSync(path.join(folder, 'later'))
    writeFileSync(path.join(folder, 'later', 'part.view-1A.js'), 'a part')
    const beside = (name: string) => get(address.replace('client.js', name))
    const part = await beside('later/part.view-1A.js')
    expect([part.headers['cache-control'], await text(part)]).toEqual([expect.stringContaining('immutable'), 'a part'])
    for (const name of ['later/gone.js', 'later/..%2Fclient.js', 'part.view-1A.js', 'later/'])
      expect((await beside(name)).statusCode).toBe(404)
  } finally {
    rmSync(folder, { recursive: true })
  }
})

test('stopping ends streams and taken-over sockets', async () => {
  server.register({ kind: 'exact', path: '/stream', handler: (_request, response) => void response.write('open') })
  server.registerUpgrade('/socket', (_request, socket) => {
    socket.write('HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: test\r\n\r\n')
  })
  const stream = await get('/stream')
  const upgrade = { connection: 'upgrade', upgrade: 'test' }
  const socket = await new Promise<NodeJS.ReadWriteStream>((resolve) =>
    request({ port: server.port, path: '/socket', headers: upgrade })
      .on('upgrade', (_answer, socket) => resolve(socket))
      .end(),
  )
  expect((await get('/nowhere', upgrade)).statusCode).toBe(404)
  const ended = [stream, socket].map(
    (open) => new Promise<void>((resolve) => open.on('error', () => {}).on('close', resolve)),
  )
  stream.resume()
  socket.resume()
  await root.fiber.dispose()
  await Promise.all(ended)
})

test('connections of strangers make way for a page, and those that were refused do not stay', async () => {
  server.register({ kind: 'exact', path: '/stream', handler: (_request, response) => void response.write('open') })
  const stream = await get('/stream')
  const strangers = Array.from({ length: 300 }, () => connect(server.port, '127.0.0.1'))
  onTestFinished(() => void strangers.map((stranger) => stranger.destroy()))
  await new Promise<void>((resolve) => {
    let left = 100
    const count = () => --left || resolve()
    for (const stranger of strangers)
      stranger
        .on('error', () => undefined)
        .on('close', count)
        .resume()
  })
  expect((await get('/nowhere')).statusCode).toBe(404)
  expect(stream.destroyed).toBe(false)

  const refused = connect({ port: server.port, host: '127.0.0.1', allowHalfOpen: true })
  onTestFinished(() => void refused.destroy())
  refused.write('GET /nowhere HTTP/1.1\r\nhost: localhost\r\nconnection: upgrade\r\nupgrade: test\r\n\r\n')
  await once(refused.on('error', () => undefined).resume(), 'end')
  // This fails as soon as nobody is there any more to take it.
  while (!refused.destroyed) await new Promise((sent) => refused.write('more', sent))
})

function get(path: string, headers: Record<string, string> = {}): Promise<IncomingMessage> {
  return new Promise((resolve, reject) =>
    request({ port: server.port, path, headers }, resolve).on('error', reject).end(),
  )
}
