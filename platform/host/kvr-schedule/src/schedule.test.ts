/*
 * Checks, on fake timers, when registered schedule sources are woken and how a gate holds
 * scheduled work back. `planned` makes a source whose `times` list is both its plan and the record
 * of what is left, so a successful dispatch moves the next wake-up on. The tests push the clock
 * forward and count the calls that result.
 */
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ScheduleExecutionGate } from './index.ts'
import {
  captureScheduleExecution,
  registerScheduleExecutionGate,
  registerScheduleSource,
  scheduleExecutionAllowed,
  watchScheduleExecution,
} from './index.ts'

const HOUR = 3_600_000

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A source whose work is due at the given times, each of which its work takes off the list. */
function planned(...times: number[]) {
  const source = {
    id: 'planned',
    times,
    ready: Promise.resolve() as Promise<unknown>,
    nextWakeAt: () => source.times[0],
    dispatch: vi.fn(async () => void source.times.shift()),
    onError: vi.fn(),
  }
  return source
}

test('a source is woken for all of its work, whatever it waits for', async () => {
  const now = Date.now()
  const start = Promise.withResolvers<void>()
  // Two pieces of work are overdue and the third is 30 days off. That is 2,592,000,000 ms, more
  // than the 2,147,483,647 ms that one `setTimeout` can wait, so a single timer would fire far too
  // early.
  const source = planned(now - HOUR, now - HOUR, now + 30 * 24 * HOUR)
  source.ready = start.promise
  const { wake, dispose } = registerScheduleSource(new Context(), source)
  await vi.advanceTimersByTimeAsync(HOUR)
  expect(source.dispatch).not.toHaveBeenCalled()
  start.resolve()
  await vi.advanceTimersByTimeAsync(5)
  expect(source.dispatch).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(29 * 24 * HOUR)
  expect(source.dispatch).toHaveBeenCalledTimes(2)

  // The machine sleeps, and its timers with it.
  vi.setSystemTime(now + 31 * 24 * HOUR)
  // `setSystemTime` moves the clock without firing timers, so the source has to notice within a
  // minute that its time has passed.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(source.dispatch).toHaveBeenCalledTimes(3)

  source.times = [Date.now() + HOUR]
  wake()
  await vi.advanceTimersByTimeAsync(HOUR)
  expect(source.dispatch).toHaveBeenCalledTimes(4)
  source.times = [Date.now() + HOUR]
  wake()
  dispose()
  await vi.advanceTimersByTimeAsync(2 * HOUR)
  expect(source.dispatch).toHaveBeenCalledTimes(4)
})

test('a source that fails is told so and tried again a little later, until its plugin ends', async () => {
  const source = planned(0, 0)
  // A rejected dispatch takes nothing off `times`, so the work stays due. The counts below place
  // the retry after the first 4 seconds and within 8.
  source.dispatch.mockRejectedValue(new Error('locked'))
  const ctx = new Context()
  registerScheduleSource(ctx, source)
  await vi.advanceTimersByTimeAsync(4_000)
  expect(source.onError.mock.calls).toEqual([[new Error('locked')]])
  await vi.advanceTimersByTimeAsync(4_000)
  expect(source.onError).toHaveBeenCalledTimes(2)
  await ctx.fiber.dispose()
  await vi.advanceTimersByTimeAsync(HOUR)
  expect(source.onError).toHaveBeenCalledTimes(2)
})

test('scheduled work passes the gate of its host, where there is one', () => {
  const ctx = new Context()
  const heard: boolean[] = []
  const stop = watchScheduleExecution(ctx, () => heard.push(scheduleExecutionAllowed(ctx)))
  expect([scheduleExecutionAllowed(ctx), captureScheduleExecution(ctx)]).toEqual([true, undefined])

  let isOpen = false
  let tell = () => {}
  const gate: ScheduleExecutionGate = {
    isOpen: () => isOpen,
    capture() {
      if (!isOpen) throw new Error('signed out')
      return { stamp: 'one', check: () => undefined }
    },
    subscribe(listener) {
      tell = listener
      return () => {
        tell = () => {}
      }
    },
  }
  const release = registerScheduleExecutionGate(ctx.isolate('a plugin'), gate)
  expect(() => captureScheduleExecution(ctx)).toThrow('signed out')
  isOpen = true
  tell()
  expect(captureScheduleExecution(ctx)?.stamp).toBe('one')
  expect(captureScheduleExecution(new Context())).toBeUndefined()
  isOpen = false
  tell()
  release()
  stop()
  registerScheduleExecutionGate(ctx, gate)
  // The closed gate gives false, opening it true, closing it false, and its release true, as no
  // gate is left. The second registration comes after `stop()` and adds nothing.
  expect(heard).toEqual([false, true, false, true])
})
