import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { DesktopStartupGeneration } from './host-lifetime.ts'
import { guardAgainstLoops } from './plugin-guard.ts'

function generation(timeoutMs?: number) {
  const lines: string[] = []
  return { lines, generation: new DesktopStartupGeneration({ error: (text) => lines.push(text) }, timeoutMs) }
}

test('readiness reaches early and late listeners, but not removed ones', () => {
  const { generation: start } = generation()
  const [early, removed, late] = [vi.fn(), vi.fn(), vi.fn()]
  start.onReady(early)
  start.onReady(removed)()
  start.markReady()
  start.markReady()
  start.onReady(late)
  expect([early, removed, late].map((listener) => listener.mock.calls.length)).toEqual([1, 0, 1])
})

test('the host goes first, then everything owned in reverse order, each thing once', async () => {
  const { generation: start } = generation()
  const seen: string[] = []
  const host = new Context()
  start.own(() => void seen.push('first'))
  const second = start.own(() => {
    seen.push('second')
    throw new Error('second failed')
  })
  start.own(() => Promise.reject(new Error('third failed')))
  host.effect(() => () => second().catch(() => undefined))
  host.effect(() => () => void seen.push('host'))
  start.bindHost(host)
  expect(() => start.bindHost(new Context())).toThrow('already owns another Host')

  await expect(start.release()).rejects.toThrow('third failed')
  expect(seen).toEqual(['host', 'second', 'first'])
  expect(() => start.own(() => undefined)).toThrow('already released')
  expect(await start.quiesceForRecovery()).toBe(false)
})

test('a host that does not stop in time makes recovery unsafe until it has stopped', async () => {
  const { generation: start, lines } = generation(20)
  expect(await start.quiesceForRecovery()).toBe(true)
  const host = new Context()
  const stopping = Promise.withResolvers<void>()
  host.effect(() => () => stopping.promise)
  start.bindHost(host)
  expect(await start.quiesceForRecovery()).toBe(false)
  expect(lines[0]).toContain('did not stop in time')
  stopping.resolve()
  await vi.waitFor(async () => expect(await start.quiesceForRecovery()).toBe(true))
})

test('a host that has had its time holds no exit, and the rest is released', async () => {
  const { generation: start } = generation(20)
  const host = new Context()
  host.effect(() => () => new Promise(() => undefined))
  start.bindHost(host)
  const release = vi.fn()
  start.own(release)
  await start.quiesceForRecovery()
  await start.release()
  expect(release).toHaveBeenCalledOnce()
})

test('a plugin that loops for ever while it stops holds no exit, and is told of by its line', async () => {
  const { generation: start, lines } = generation()
  const host = new Context()
  host.effect(() => () => {
    for (;;);
  })
  start.bindHost(host)
  start.guardStop(() => guardAgainstLoops(400))
  await expect(start.release()).rejects.toThrow('did not let the application go on')
  expect(lines[0]).toMatch(/failed to stop the plugin Host: [^\n]*\n.*host-lifetime\.test\.ts/)
})

test('a host stops in order also where nothing can watch over it', async () => {
  const { generation: start } = generation()
  const host = new Context()
  const saved = vi.fn()
  host.effect(() => saved)
  start.bindHost(host)
  start.guardStop(() => Promise.reject(new Error('no memory')))
  await start.release()
  expect(saved).toHaveBeenCalledOnce()
})

test('a time-out that is no positive whole number is refused', () => {
  for (const value of [0, -1, 1.5]) expect(() => generation(value)).toThrow('must be a positive integer')
})
