/*
 * Counts timers and subscriptions under a fake clock while listeners come and go. The first
 * listener starts both, later ones share them, and the last to leave ends them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { SignInWatch } from './sign-in-watch.ts'

test('all who listen share one timer, which ends with the last of them', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const subscriptions = new Set<() => void>()
  const watch = new SignInWatch((listener) => {
    subscriptions.add(listener)
    return () => void subscriptions.delete(listener)
  })
  const heard = vi.fn()
  const releases = [watch.listen(heard), watch.listen(heard)]
  expect([vi.getTimerCount(), subscriptions.size]).toEqual([1, 1])
  vi.advanceTimersByTime(25)
  for (const tell of subscriptions) tell()
  // The tick at 25 ms tells both listeners false, then the subscription tells both true.
  expect(heard.mock.calls.flat()).toEqual([false, false, true, true])

  releases[0]!()
  // Releasing twice must not count for the other listener, who still needs the timer.
  releases[0]!()
  expect([vi.getTimerCount(), subscriptions.size]).toEqual([1, 1])
  releases[1]!()
  expect([vi.getTimerCount(), subscriptions.size]).toEqual([0, 0])
  watch.listen(heard)()
  expect([vi.getTimerCount(), subscriptions.size]).toEqual([0, 0])
})
