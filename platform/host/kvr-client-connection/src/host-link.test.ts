/*
 * Tries HostLink first against a real host on this machine, which is stopped and started again on
 * the same port, and then against a hand-made socket, where the test itself decides which frame
 * comes when. The real host has one remote, `tasks`, whose answers carry the name given to
 * `startHost`, so they tell which of the two hosts has answered.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import { HostConnection } from '@kestrove-ai/kvr-connection'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket as Client } from 'ws'
import { HostLink } from './host-link.ts'
import { RemoteDirectory } from './remote-directory.ts'

test('a page works through an interruption: calls fail, streams begin anew, remotes come and go', async () => {
  let host = await startHost(0, 'first')
  const { port, origin } = host.webServer
  // This request brings the cookie that the socket sends along; of the header just the part before
  // the first `;` goes back, without the attributes.
  const answer = await fetch(host.connection.authenticatedUrl(origin))
  const headers = { origin, cookie: answer.headers.get('set-cookie')!.split(';')[0]! }

  const page = new Context('page') as unknown as PageContext
  const directory = new RemoteDirectory(page)
  const states: string[] = []
  // While the host is away an attempt may fail, and in Node an `error` event without a listener
  // throws.
  const open = () => {
    const socket = new Client(`ws://127.0.0.1:${port}/_kvr/connection`, { headers })
    return socket.on('error', () => {}) as unknown as WebSocket
  }
  // Each failed attempt says 'disconnected' again, so a repeated state is left out; else the list
  // would depend on how many attempts there were.
  const link: HostLink = new HostLink(open, {
    state: (state) => void (states.at(-1) === state || states.push(state)),
    host: (info, names) => directory.update(link, info, names),
  })
  onTestFinished(async () => {
    link.close()
    await host.fiber.dispose()
  })

  const plugin = vi.fn()
  page.inject(['remote.tasks'], (ctx) => plugin(ctx.remote.$host.platform))
  await vi.waitFor(() => expect(plugin).toHaveBeenCalledExactlyOnceWith(process.platform))
  const { tasks } = page.remote
  expect(await tasks).toBe(tasks)
  expect(await tasks.name()).toEqual({ ok: true, value: 'first' })
  // HostLink drops the trailing undefined, so the default `text = name` holds on the host too.
  expect(await tasks.name(undefined)).toEqual({ ok: true, value: 'first' })

  const heard: string[] = []
  const stop = page.remote.$watch('tasks', 'list', ['all'], (data: string) => void heard.push(data))
  await vi.waitFor(() => expect(heard).toEqual(['first all']))

  const cancel = new AbortController()
  const cancelled = tasks.wait(cancel.signal)
  cancel.abort()
  expect(await cancelled).toMatchObject({ ok: false, error: { code: 'remote/cancelled' } })

  const waiting = tasks.wait()
  await host.fiber.dispose()
  expect(await waiting).toMatchObject({ ok: false, error: { code: 'remote/disconnected' } })
  expect(await tasks.name()).toMatchObject({ ok: false, error: { code: 'remote/disconnected' } })

  host = await startHost(port, 'second')
  link.wake()
  await vi.waitFor(() => expect(heard).toEqual(['first all', 'second all']))
  expect(await tasks.name()).toEqual({ ok: true, value: 'second' })
  expect(states).toEqual(['connected', 'disconnected', 'connected'])
  // The remote stays offered while the host is away, and the second host names it again, so
  // nothing is provided anew.
  expect(plugin).toHaveBeenCalledOnce()

  stop()
  await vi.waitFor(() => expect(host.get('watching')).toBeUndefined())
})

test('a closed link ignores what was still on its way', () => {
  const socket = { close() {}, send() {} } as unknown as WebSocket
  const heard = vi.fn()
  const link = new HostLink(() => socket, { state: heard, host: heard })
  link.close()
  socket.onmessage!({ data: '{"type":"host","host":{},"remotes":[]}' } as MessageEvent)
  expect(heard).not.toHaveBeenCalled()
})

test('what every page shows first has come before anybody on the page asks for it', async () => {
  const sent: string[] = []
  const socket = { close() {}, send: (frame: string) => sent.push(frame) } as unknown as WebSocket
  const link = new HostLink(() => socket, { state() {}, host() {} })
  const hear = (frame: object) => socket.onmessage!({ data: JSON.stringify(frame) } as MessageEvent)
  hear({ type: 'host', host: {}, remotes: [] })
  // The streams that a host begins by itself have the ids -1, -2 and so on, by their place in
  // FIRST_STREAMS; this is the first, -1 - 0 = -1.
  hear({ type: 'event', id: -1, data: 'all' })
  const first = vi.fn()
  const second = vi.fn()
  const stop = link.watch('workspaces', 'list', [], first)
  await vi.waitFor(() => expect(first).toHaveBeenCalledWith('all'))
  expect(sent).toEqual([])
  hear({ type: 'event', id: -1, data: 'more' })
  expect(first).toHaveBeenLastCalledWith('more')
  stop()
  // The stream -1 was given away once, so this watch takes the next ordinary id, 0 + 1 = 1, and
  // has to ask the host.
  link.watch('workspaces', 'list', [], second)
  expect(sent.map((frame) => JSON.parse(frame))).toMatchObject([
    { type: 'unwatch', id: -1 },
    { type: 'watch', id: 1 },
  ])
})

async function startHost(port: number, name: string): Promise<Context> {
  const root = new Context()
  root.logger.exporter({ export: () => undefined })
  await root.plugin(WebServer, { port } as never)
  await root.plugin(HostConnection)
  root.remotes.register(
    'tasks',
    { name: (_call, text = name) => text, wait: () => new Promise(() => {}) },
    {
      list(send, filter) {
        send(`${name} ${filter}`)
        return root.provide('watching', true)
      },
    },
  )
  return root
}
