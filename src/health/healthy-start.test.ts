/*
 * Exercises the health gate from begin to the settled verdict: one commit when mount and report
 * have both come, a failure from three causes, and a rejection by stop or by a failing commit.
 * Each gate decides once, so each case builds its own.
 */
import { expect, test, vi } from 'vitest'
import { DesktopRendererHealthGate } from './healthy-start.ts'

const healthy = { status: 'healthy' } as const

test.each(['mount first', 'report first'])('one commit decides a healthy start, %s', async (order) => {
  const commitHealthy = vi.fn()
  const gate = new DesktopRendererHealthGate({ commitHealthy })
  // Dropped, because the gate is still idle before begin; the steps below have to supply both
  // halves.
  gate.report(healthy)
  const verdict = gate.begin(1000)
  const steps = [() => gate.acceptNativeMount(), () => gate.report(healthy)]
  for (const step of order === 'mount first' ? steps : steps.reverse()) step()
  // The second step only schedules the commit as a microtask, so nothing has run yet at this
  // point.
  expect(commitHealthy).not.toHaveBeenCalled()
  gate.report(healthy)
  // The gate is already committing, so neither this failure nor the stop after it can change the
  // verdict.
  gate.report({ status: 'failed', plugins: ['late'] })
  gate.stop()
  expect(await verdict).toEqual({ report: healthy })
  expect(commitHealthy).toHaveBeenCalledOnce()
  expect(gate.failureReason).toBeUndefined()
})

test.each([
  [
    'a failed report after a healthy one',
    (gate: DesktopRendererHealthGate) => gate.report({ status: 'failed', plugins: [] }),
    'renderer-failed',
    { status: 'failed', plugins: [] },
  ],
  [
    'a failure of the main process',
    (gate: DesktopRendererHealthGate) => gate.fail('renderer-failed', 'gone'),
    'renderer-failed',
    { status: 'failed', plugins: [], error: 'gone' },
  ],
  [
    'the deadline',
    () => undefined,
    'renderer-timeout',
    { status: 'failed', plugins: [], error: 'The Renderer did not report boot health within 20ms.' },
  ],
])('%s settles the start as failed', async (_name, cause, failureReason, report) => {
  const gate = new DesktopRendererHealthGate({ commitHealthy: () => expect.unreachable() })
  const verdict = gate.begin(20)
  // Without a native mount a healthy report commits nothing and leaves the gate open to each
  // cause.
  gate.report(healthy)
  cause(gate)
  expect(await verdict).toEqual({ report, failureReason })
  expect(gate.failureReason).toBe(failureReason)
})

test('a stop or a failing commit rejects the verdict', async () => {
  const stopped = new DesktopRendererHealthGate({ commitHealthy: () => undefined })
  const verdict = stopped.begin(1000)
  stopped.stop(new Error('mount failed'))
  await expect(verdict).rejects.toThrow('mount failed')
  expect(() => stopped.begin(1000)).toThrow('already started')

  const failing = new DesktopRendererHealthGate({ commitHealthy: () => Promise.reject(new Error('disk full')) })
  // The timeout is checked before the phase changes, so the same gate can still begin afterwards.
  expect(() => failing.begin(0)).toThrow('must be a positive integer')
  const committed = failing.begin(1000)
  failing.acceptNativeMount()
  failing.report(healthy)
  await expect(committed).rejects.toThrow('disk full')
})
