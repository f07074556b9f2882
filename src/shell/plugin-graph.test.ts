/*
 * Runs the plugin graph route on a real web server with two open pages. Both must get the whole
 * graph on opening and after a change, and lose their streams when the plugin is disposed.
 */
import { HostConnection } from '@kestrove-ai/kvr-connection'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import { applyPluginGraph } from './plugin-graph.ts'

test('every page hears the whole graph at once and after each change, until the plugin ends', async () => {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(WebServer)
  await ctx.plugin(HostConnection)
  let graph: { modules: string[] } = { modules: ['a'] }
  const listeners = new Set<() => void>()
  const change = (modules: string[]) => {
    graph = { modules }
    for (const listener of listeners) listener()
  }
  // Stands in for the service with just the two methods that the route uses; `change` plays the
  // part of its notifier.
  ctx.provide('clientModules', {
    graph: () => graph,
    onGraphChanged(listener: () => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  } as never)
  // In a scope of its own, so that the plugin can end while the web server goes on.
  const plugin = await ctx.plugin((scope: Context) => applyPluginGraph(scope))

  const { origin } = ctx.webServer
  // A `cookie` header takes the `name=value` pair without the attributes, hence the cut at the
  // first `;`.
  const cookie = (await fetch(ctx.connection.authenticatedUrl(`${origin}/`))).headers.get('set-cookie')!.split(';')[0]!
  const ask = (method = 'GET') => fetch(`${origin}/api/desktop/plugins/events`, { method, headers: { origin, cookie } })
  const refused = await ask('POST')
  expect([refused.status, await refused.text()]).toEqual([405, ''])

  const pages = await Promise.all([ask(), ask()])
  expect(pages[0]!.headers.get('content-type')).toBe('text/event-stream')
  const readers = pages.map((page) => page.body!.pipeThrough(new TextDecoderStream()).getReader())
  const frames = () => Promise.all(readers.map(async (reader) => (await reader.read()).value))
  expect(await frames()).toEqual(Array(2).fill('data: {"modules":["a"]}\n\n'))
  change(['a', 'b'])
  expect(await frames()).toEqual(Array(2).fill('data: {"modules":["a","b"]}\n\n'))

  await plugin.dispose()
  // `destroy` cuts the response off without its closing chunk, so a waiting read rejects and
  // doesn't report a normal end.
  await Promise.all(readers.map((reader) => expect(reader.read()).rejects.toThrow()))
  expect(listeners.size).toBe(0)
})
