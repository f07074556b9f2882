/*
 * Runs a real web server with the host connection on it and talks to both over HTTP and WebSocket,
 * as a page would. Before each test a request with the launch token earns the cookie that the
 * later requests send by hand. The first tests cover body limits, admission and listeners; the
 * others open a page through `openPage` and follow its frames one by one through calls, watched
 * streams and slow reading. Since `next` takes frames in the order of arrival, an unexpected frame
 * makes the following comparison fail.
 */
import type { HostFrame, PageFrame } from '@kestrove-ai/kvr-api-remotes'
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import type { LogRecord } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { HostConnection } from './host-connection.ts'

let root: Context
let origin: string
let cookie: string
/**
 * One array for all tests: each new context gets an exporter that pushes into it, so it is emptied
 * in place afterwards.
 */
const logged: LogRecord[] = []

beforeEach(async () => {
  root = new Context()
  root.logger.exporter({ export: (record) => void logged.push(record) })
  await root.plugin(WebServer)
  await root.plugin(HostConnection)
  // The origin is read only now, when the server has been started.
  origin = root.webServer.origin
  const first = await fetch(root.connection.authenticatedUrl(`${origin}/?mode=desktop`))
  expect(first.status).toBe(200)
  // The first part is the pair of name and value, which is all that a browser sends back; the rest
  // are attributes.
  const [pair, ...attributes] = first.headers.get('set-cookie')!.split('; ')
  expect(attributes).toEqual(['Path=/', 'HttpOnly', 'SameSite=Strict'])
  cookie = pair!
})

afterEach(async () => {
  await root.fiber.dispose()
  logged.length = 0
})

test('a body over the limit of its route is refused, announced or not', async () => {
  root.connection.fetch.register({
    path: '/api/length',
    methods: ['POST'],
    requestBody: 'buffered',
    maxBytes: 4,
    fetch: async (request) => Response.json((await request.text()).length),
  })
  // A string is sent with its length announced, so the host can refuse it unread. A stream has no
  // announced length, and the limit shows only while its chunks are counted.
  const send = async (body: string | ReadableStream) => {
    const init = { method: 'POST', headers: { cookie, origin }, body, duplex: 'half' } as RequestInit
    return (await fetch(`${origin}/api/length`, init)).status
  }
  // Four bytes are exactly the limit and pass, since only a larger size is refused; five fail both
  // ways.
  expect([await send('1234'), await send('12345'), await send(new Blob(['12345']).stream())]).toEqual([200, 413, 413])
})

test('only pages of our own that were opened with the token get in', async () => {
  root.connection.fetch.register({
    path: '/api/echo',
    methods: ['GET', 'POST'],
    requestBody: 'buffered',
    // The unusual 201 tells an answer of this route from the 200 of the host's own page.
    fetch: async (request) => Response.json({ body: await request.text() }, { status: 201 }),
  })
  const own = { cookie, origin }
  // A read without `Origin` needs the cookie and must not come from another site, while a POST
  // must name the origin as well. The last two cases are admitted and fail only at the route,
  // which is why they give 405 and 404 instead of 403.
  const cases: [method: string, path: string, headers: Record<string, string>, status: number][] = [
    ['GET', '/', {}, 403],
    ['GET', '/?kvr-token=guess', {}, 403],
    ['GET', '/', { cookie }, 200],
    ['GET', '/', { cookie: `${cookie}x` }, 403],
    ['GET', '/api/echo', { cookie, 'sec-fetch-site': 'same-origin' }, 201],
    // Another local site shares our cookies, but not our origin.
    ['GET', '/api/echo', { cookie, 'sec-fetch-site': 'same-site' }, 403],
    ['GET', '/api/echo', { cookie, origin: 'http://127.0.0.1:1' }, 403],
    ['POST', '/api/echo', own, 201],
    ['POST', '/api/echo', { origin }, 403],
    ['POST', '/api/echo', { cookie }, 403],
    ['POST', '/api/echo', { cookie, origin: 'null' }, 403],
    ['DELETE', '/api/echo', own, 405],
    ['GET', '/api/none', own, 404],
  ]
  for (const [method, path, headers, status] of cases) {
    const answer = await fetch(origin + path, { method, headers })
    // The request stands on both sides so that a failure names the case it belongs to.
    expect([method, path, headers, answer.status]).toEqual([method, path, headers, status])
  }
  // The accented letter takes two bytes in UTF-8, so the body must come through as bytes and be
  // decoded as a whole.
  const echo = await fetch(`${origin}/api/echo`, { method: 'POST', headers: own, body: 'héllo' })
  expect(await echo.json()).toEqual({ body: 'héllo' })

  // One without the cookie, one without an origin, one with a foreign origin. A socket has to
  // bring both, whereas a plain read may leave the origin out.
  for (const headers of [{ origin }, { cookie }, { cookie, origin: 'http://127.0.0.1:1' }]) {
    const socket = new WebSocket(`${origin}/_kvr/connection`, { headers })
    await expect(new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))).rejects.toThrow(
      '403',
    )
  }
})

test('a listener may answer an admitted request before the host does', async () => {
  // Answering without calling `next` ends the matter here; other paths go on to the host.
  root.on('connection/request', (request, response, next) =>
    request.url === '/export' ? response.end('exported') : next(),
  )
  const read = async (path: string) => (await fetch(origin + path, { headers: { cookie } })).text()
  expect(await read('/export')).toBe('exported')
  expect(await read('/')).toContain('<!doctype html>')
  // Without the cookie the listener isn't reached: admission comes first.
  expect((await fetch(`${origin}/export`)).status).toBe(403)
})

test('calls answer values or failures without a stack, and end when the page cancels or leaves', async () => {
  const ended = vi.fn()
  root.remotes.register('tools', {
    add: (_call, left: number, right: number) => left + right,
    refuse() {
      throw new RemoteError('tools/refused', 'The message is empty.', { again: true })
    },
    break: () => Promise.reject(new Error('broken')),
    // Never settles, so the aborted signal is the only sign that the call has ended.
    wait: ({ signal }) => new Promise(() => signal.addEventListener('abort', ended)),
  })
  const page = await openPage()
  expect(await page.next()).toMatchObject({
    type: 'host',
    host: { platform: process.platform },
    remotes: ['damagedFiles', 'tools'],
  })
  const call = async (method: string, ...args: unknown[]) => {
    // One id can serve all these calls because each is answered before the next is sent.
    page.send({ type: 'call', id: 7, remote: 'tools', method, args })
    return page.next()
  }
  const answers = (answer: object) => ({ type: 'result', id: 7, answer })
  expect(await call('add', 2, 3)).toEqual(answers({ ok: true, value: 5 }))
  expect(await call('refuse')).toEqual(
    answers({
      ok: false,
      error: { code: 'tools/refused', message: 'The message is empty.', details: { again: true } },
    }),
  )
  // A `RemoteError` is an answer meant for the page and leaves no record, while the plain error
  // below is logged once.
  expect(logged).toEqual([])
  expect(await call('break')).toEqual(answers({ ok: false, error: { code: 'remote/failed', message: 'broken' } }))
  expect(logged).toHaveLength(1)
  // Plain objects inherit a `constructor`, so this name must not be taken for a method of the
  // remote.
  expect(await call('constructor')).toMatchObject({ answer: { ok: false, error: { code: 'remote/unknown' } } })

  page.send({ type: 'call', id: 8, remote: 'tools', method: 'wait', args: [] })
  page.send({ type: 'cancel', id: 8 })
  // Waiting for the abort here makes sure that the second one below belongs to call 9.
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(1))
  page.send({ type: 'call', id: 9, remote: 'tools', method: 'wait', args: [] })
  // Call 9 is still pending, so calls don't wait for one another. The next frame being this answer
  // also shows that the cancelled call 8 had sent none.
  expect(await call('add', 1, 1)).toEqual(answers({ ok: true, value: 2 }))
  // This isn't JSON, and the call still pending must end because of it.
  page.socket.send('no frame')
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2))
})

test('a watched stream begins when its remote comes, again with a new owner, and ends with the page', async () => {
  const page = await openPage()
  expect(await page.next()).toMatchObject({ remotes: ['damagedFiles'] })
  // Sent while no remote `clock` exists; the watch has to be kept until one is registered.
  page.send({ type: 'watch', id: 1, remote: 'clock', stream: 'time', args: ['utc'] })
  const ended = vi.fn()
  const clock = (now: string) => {
    // Holds the `send` of the latest watch, so the test can use it even after the release.
    let tick: (data: unknown) => void = () => undefined
    const release = root.remotes.register(
      'clock',
      {},
      {
        time(send, zone) {
          tick = send
          send(`${now} ${zone}`)
          return ended
        },
      },
    )
    return { release, tick: (data: unknown) => tick(data) }
  }
  const first = clock('one')
  expect(await page.next()).toMatchObject({ remotes: ['damagedFiles', 'clock'] })
  expect(await page.next()).toEqual({ type: 'event', id: 1, data: 'one utc' })
  first.release()
  // Nothing may come of this: the next frame is the list without `clock`, not an event.
  first.tick('late')
  expect(ended).toHaveBeenCalledTimes(1)
  expect(await page.next()).toMatchObject({ remotes: ['damagedFiles'] })
  clock('two')
  expect(await page.next()).toMatchObject({ remotes: ['damagedFiles', 'clock'] })
  // The page didn't ask again, yet the new owner is given the same argument `utc`.
  expect(await page.next()).toEqual({ type: 'event', id: 1, data: 'two utc' })
  page.socket.close()
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2))
})

test('a page that stops reading is let go before its unread streams fill the memory', async () => {
  const ended = vi.fn()
  // Eight MiB about every millisecond is far more than can pile up for long.
  const block = 'x'.repeat(8 * 1024 * 1024)
  root.remotes.register(
    'flood',
    {},
    {
      blocks(send) {
        const timer = setInterval(() => send(block), 1)
        return () => {
          clearInterval(timer)
          ended()
        }
      },
    },
  )
  const page = await openPage()
  page.send({ type: 'watch', id: 1, remote: 'flood', stream: 'blocks', args: [] })
  // The socket stays open but is no longer read, so what the host sends has to wait on its side.
  page.socket.pause()
  // The stream's own cleanup is the proof that the host gave the page up, since the test never
  // closes it.
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce())
})

test('a page is not let go for one long state, however soon something else follows', async () => {
  // The first state alone is as large as ten blocks of the test above, and the two short ones
  // follow without a pause, while it can hardly have been sent.
  const lengths = [80 * 1024 * 1024, 1, 2]
  const stream = (send: (data: unknown) => void) => {
    for (const length of lengths) send('x'.repeat(length))
    return () => undefined
  }
  root.remotes.register('long', {}, { stream })
  const page = await openPage()
  // Takes the frame that lists the remotes, so that only events follow.
  await page.next()
  page.send({ type: 'watch', id: 1, remote: 'long', stream: 'stream', args: [] })
  const heard = [await page.next(), await page.next(), await page.next()]
  expect(heard.map((frame) => frame.type === 'event' && (frame.data as string).length)).toEqual(lengths)
})

async function openPage() {
  const socket = new WebSocket(`${origin}/_kvr/connection`, { headers: { cookie, origin } })
  const frames: HostFrame[] = []
  let wake = () => {}
  // Listening starts before the socket opens, so the host's first frame can't be missed; frames
  // that nobody awaits yet are queued.
  socket.on('message', (data) => {
    frames.push(JSON.parse(String(data)))
    wake()
  })
  await new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))
  return {
    socket,
    send: (frame: PageFrame) => socket.send(JSON.stringify(frame)),
    async next(): Promise<HostFrame> {
      // There is one `wake` at a time, so two calls of `next` must not wait side by side: the
      // later would replace the earlier one's.
      while (!frames.length) await new Promise<void>((resolve) => (wake = resolve))
      return frames.shift()!
    },
  }
}
