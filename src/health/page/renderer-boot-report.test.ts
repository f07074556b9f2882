/*
 * Checks the boot report from both ends: what rendererBootReport makes of a loader's state, and
 * when startRendererBootReporter sends it. Plain objects stand for the loader and a mock for the
 * request, so no page or server is needed.
 */
import { expect, test, vi } from 'vitest'
import { rendererBootReport, startRendererBootReporter } from './renderer-boot-report.ts'

/**
 * Without a state the entry has no fiber at all, which counts as not running.
 */
const entry = (name: string, state?: number) => ({
  options: { name },
  ...(state !== undefined && { fiber: { state } }),
})
const settled = { await: () => Promise.resolve() }

test('a page whose plugins all run is healthy; anything else is named, masked and bounded', async () => {
  expect(await rendererBootReport({ ...settled, entries: [entry('a', 2)] })).toEqual({ status: 'healthy' })
  expect(await rendererBootReport({ ...settled, entries: [entry('a', 2), entry('b', 1), entry('c')] })).toEqual({
    status: 'failed',
    plugins: ['b', 'c'],
  })

  const failing = { await: () => Promise.reject(new Error('token=abc')), entries: [] }
  // Masked first and cut to 256 characters afterwards: "Bearer **** " takes 12, which leaves room
  // for 122 pairs of 2.
  const failures = () => [{ id: 'm', message: `Bearer abc ${'x '.repeat(150)}` }]
  expect(await rendererBootReport(failing, failures)).toEqual({
    status: 'failed',
    plugins: [],
    failures: [{ id: 'm', message: `Bearer **** ${'x '.repeat(122)}` }],
    error: 'token=****',
  })
  // A number has no slice, so reading the failures throws. They are left out, and the plugins are
  // still reported.
  const unreadable = () => [{ id: 1 as unknown as string, message: '' }]
  expect(await rendererBootReport({ ...settled, entries: [entry('a')] }, unreadable)).toEqual({
    status: 'failed',
    plugins: ['a'],
  })

  // The report takes 64 of the 70 names, each of about 380 bytes in UTF-8. That makes some 24 KB,
  // so names are dropped from the end until it fits, and the first stays.
  const many = Array.from({ length: 70 }, (_, index) => entry(`${index}${'名'.repeat(127)}`))
  const large = await rendererBootReport({ ...settled, entries: many })
  expect(new TextEncoder().encode(JSON.stringify(large)).length).toBeLessThanOrEqual(15360)
  expect(large).toMatchObject({ plugins: expect.arrayContaining([expect.stringMatching(/^0名/)]) })
})

test('one report is sent after the current activation, none once disposed, and a refusal is only logged', async () => {
  const post = vi.fn().mockResolvedValue({ ok: false, status: 400 })
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const loader = { ...settled, entries: [] }
  // The first reporter is disposed at once, so the single post comes from the second.
  startRendererBootReporter(loader, post)()
  startRendererBootReporter(loader, post)
  expect(post).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(errors).toHaveBeenCalledOnce())
  expect(post).toHaveBeenCalledOnce()
  expect(post.mock.calls[0]![1].body).toBe('{"status":"healthy"}')
  errors.mockRestore()
})

test('a healthy start waits for the first drawing only where a plugin was added, which may never let it end', async () => {
  // Only setTimeout is faked; setImmediate stays real and lets the pending promises run.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const post = vi.fn().mockResolvedValue({ ok: true, status: 200 })
  const own = [entry('@kestrove-ai/kvr-client-locale', 2), entry('kvr-plugin-velquarin-ui', 2)]
  startRendererBootReporter({ ...settled, entries: own }, post)
  startRendererBootReporter({ ...settled, entries: [...own, entry('kvr-plugin-of-somebody', 2)] }, post)
  await new Promise(setImmediate)
  expect(post).toHaveBeenCalledOnce()
  // The report with the added plugin was held back by a timer, and goes out once that fires.
  await vi.runAllTimersAsync()
  expect(post).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
})
