import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingHttpHeaders, Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { findChromium } from './browser/find.ts'
import type { Page, PermissionRequest } from './index.ts'
import { app, createChildView, createWindow, session } from './index.ts'
import { endBrowsers, restBrowser, startedBrowser } from './runtime.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'webview-session-'))
const MiB = 2 ** 20
const servers: Server[] = []
let origin: string
let page: Page

/** What was asked of the server, and with which cookies. */
const asked: [string | undefined, IncomingHttpHeaders['cookie']][] = []

async function serve(documents: Record<string, string>): Promise<number> {
  const server = createServer((request, response) => {
    if (request.url !== '/favicon.ico') asked.push([request.url, request.headers.cookie])
    const type = request.url?.endsWith('.js') ? 'text/javascript' : 'text/html'
    response.writeHead(200, {
      'content-type': type,
      ...(request.url === '/' && { 'set-cookie': 'launch=1; HttpOnly' }),
    })
    response.end(documents[request.url!] ?? '')
  })
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}

beforeAll(async () => {
  const other = await serve({})
  const frames = `<iframe name="port" src="http://127.0.0.1:${other}/inner"></iframe>
    <iframe allow="microphone" src="http://localhost:${other}/inner"></iframe><iframe src="/same"></iframe>`
  const worker = `onconnect = ({ ports: [port] }) => port.postMessage('shared'); self.postMessage?.('own')`
  origin = `http://127.0.0.1:${await serve({ '/': frames, '/worker.js': worker })}`
  // There is nothing here to record with.
  const recording = path.join(folder, 'chromium')
  writeFileSync(recording, `#!/bin/sh\nexec "${findChromium()}" --use-fake-device-for-media-stream "$@"\n`, {
    mode: 0o755,
  })
  process.env.KVR_CHROMIUM = recording
  app.setPath('userData', folder)
  app.on('windowsClosed', () => undefined)
  page = createWindow().page
})

afterAll(async () => {
  await endBrowsers()
  for (const server of servers) {
    server.closeAllConnections()
    server.close()
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

test('a server on another port of this machine gets no cookie of the page, and the page keeps those that it was given', async () => {
  const storage = session()
  await page.load(`${origin}/`)
  await storage.setCookie({ url: origin, name: 'given', value: 'a', path: '/' })
  asked.length = 0
  await page.load(`${origin}/`)
  expect(asked.toSorted()).toEqual([
    ['/', 'launch=1; given=a'],
    ['/inner', undefined],
    ['/inner', undefined],
    ['/same', 'launch=1; given=a'],
  ])
  expect((await storage.cookies(origin)).map(({ name, httpOnly }) => [name, httpOnly])).toEqual([
    ['launch', true],
    ['given', false],
  ])
  await storage.removeCookie(origin, 'launch')
  expect((await storage.cookies(origin)).map(({ name }) => name)).toEqual(['given'])
})

test('a page may record when it is allowed at that moment; no frame inside it ever may, nor use what the page may', async () => {
  const requests: Partial<PermissionRequest>[] = []
  let allowed = true
  const release = session().decidePermissions(({ kind, permission, mediaTypes, origin, page, frame }) => {
    if (kind === 'use') requests.push({ permission, mediaTypes, origin, page, frame })
    return permission !== 'media' || allowed
  })
  await page.load(`${origin}/`)
  const record = `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'records', (error) => error.name)`
  expect(await page.runScript(record)).toBe('records')
  expect(requests).toEqual([{ permission: 'media', mediaTypes: ['audio'], origin, page, frame: page.mainFrame }])
  allowed = false
  expect(await page.runScript(record)).toBe('NotAllowedError')

  allowed = true
  await page.debugger.attach()
  const frames: Promise<unknown>[] = []
  page.debugger.on('message', ({ method, params }) => {
    if (method !== 'Target.attachedToTarget') return
    const expression = `Promise.all([
      // The old way gets around the question.
      new Promise((resolve) => navigator.webkitGetUserMedia({ audio: true }, resolve, ({ name }) => resolve(name))),
      getScreenDetails().then(String, ({ name }) => name),
      Notification.permission,
    ])`
    const evaluation = { expression, awaitPromise: true, returnByValue: true }
    frames.push(page.debugger.send('Runtime.evaluate', evaluation, params.sessionId as string))
  })
  const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
  await page.debugger.send('Target.setAutoAttach', attach)
  await vi.waitFor(() => expect(frames).toHaveLength(1))
  expect(await frames[0]).toMatchObject({ result: { value: ['NotAllowedError', 'NotAllowedError', 'denied'] } })
  expect(await page.runScript(`frames[2].eval(${JSON.stringify(record)})`)).toBe('NotAllowedError')
  page.debugger.detach()
  release()
})

test('workers start, and a page stands in the history with its title', async () => {
  await page.load(`${origin}/`)
  const answers = `Promise.all([
    new Promise((resolve) => (new Worker('/worker.js').onmessage = ({ data }) => resolve(data))),
    new Promise((resolve) => (new SharedWorker('/worker.js').port.onmessage = ({ data }) => resolve(data))),
  ])`
  expect(await page.runScript(answers)).toEqual(['own', 'shared'])
  await page.runScript(`document.title = 'Named'; 0`)
  await vi.waitFor(() => expect(page.history.entries.at(-1)).toMatchObject({ title: 'Named' }))
})

test('a partition serves pages of the open web itself, in parts where they are large, and lets nothing else through', async () => {
  const storage = session('reader')
  const texts: Record<string, string> = {
    '/': '<meta name="referrer" content="no-referrer">',
    '/library.js': `import './part.js'; export const answer = 42`,
    '/part.js': '',
    '/worker.js': `fetch('/text').then((answer) => answer.text()).then(postMessage)`,
    '/text': 'read',
  }
  storage.handleScheme('https', ({ url }) => {
    const { pathname } = new URL(url)
    const type = pathname.endsWith('.js') ? 'text/javascript' : 'text/html'
    if (pathname === '/large') return new Response(new Uint8Array(80 * MiB).fill(7))
    return new Response(texts[pathname], { headers: { 'content-type': type } })
  })
  storage.allowRequests(({ url }) => url.startsWith('https://reader.example.invalid/'))
  const reader = createWindow({ page: { partition: 'reader' } })
  await reader.page.load('https://reader.example.invalid/')
  const read = (range: string) => `fetch('/large', { headers: ${range} }).then(async (answer) =>
    [answer.status, answer.headers.get('content-range'), (await answer.arrayBuffer()).byteLength])`
  const size = 80 * MiB
  expect(await reader.page.runScript(read('{}'))).toEqual([413, `bytes */${size}`, 0])
  expect(await reader.page.runScript(read(`{ range: 'bytes=${size - 5}-' }`))).toEqual([
    206,
    `bytes ${size - 5}-${size - 1}/${size}`,
    5,
  ])
  expect(await reader.page.runScript(read(`{ range: 'bytes=${size}-' }`))).toEqual([416, `bytes */${size}`, 0])
  expect(await reader.page.runScript(`import('/library.js').then(({ answer }) => answer)`)).toBe(42)
  const worker = `new Promise((resolve) => (new Worker('/worker.js').onmessage = ({ data }) => resolve(data)))`
  expect(await reader.page.runScript(worker)).toBe('read')
  asked.length = 0
  expect(await reader.page.runScript(`fetch('${origin}/', { mode: 'no-cors' }).catch(() => 'stopped')`)).toBe('stopped')
  expect(asked).toEqual([])

  // Private pages import like that too.
  session().handleScheme('private', ({ url }) => {
    const { pathname } = new URL(url)
    return new Response(texts[pathname], {
      headers: { 'content-type': pathname === '/' ? 'text/html' : 'text/javascript' },
    })
  })
  await page.load('private://page/')
  expect(await page.runScript(`import('/library.js').then(({ answer }) => answer)`)).toBe(42)

  await expect(storage.clearStorage()).rejects.toThrow('still open')
  reader.destroy()
  await storage.clearStorage()
})

test('a partition in memory is forgotten with the last of its pages', async () => {
  const contexts = async () => (await (await startedBrowser()).send('Target.getBrowserContexts')).browserContextIds
  const before = await contexts()
  const views = [createChildView({ partition: 'short' }), createChildView({ partition: 'short' })]
  for (const { page } of views) await page.load(`${origin}/same`)
  await views[0]!.page.runScript(`localStorage.note = 'x'`)
  expect(await views[1]!.page.runScript('localStorage.note')).toBe('x')
  views[0]!.page.close()
  expect(await contexts()).toHaveLength(before.length + 1)
  views[1]!.page.close()
  await vi.waitFor(async () => expect(await contexts()).toEqual(before))
})

test('a partition that outlives its pages needs no browser without them, and loses nothing by that', async () => {
  const partition = 'persist:lasting'
  const open = async (address: string) => {
    const { page } = createChildView({ partition })
    await page.load(origin + address)
    return page
  }
  const first = await open('/')
  await first.runScript(`localStorage.note = 'x'`)
  const browser = await startedBrowser(partition)
  first.close()
  await restBrowser(partition)
  await expect(browser.send('Browser.getVersion')).rejects.toThrow()
  const next = await open('/same')
  expect(await next.runScript('localStorage.note')).toBe('x')
  expect(asked.at(-1)).toEqual(['/same', 'launch=1'])
})
