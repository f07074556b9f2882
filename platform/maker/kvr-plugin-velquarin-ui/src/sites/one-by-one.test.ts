import { expect, onTestFinished, test, vi } from 'vitest'
import { oneByOne } from './one-by-one.ts'

test('a site that never answers does not hold back the others for long', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  void oneByOne(() => new Promise(() => undefined))
  const ask = vi.fn(async () => 'saved')
  const answer = oneByOne(ask)
  await vi.advanceTimersByTimeAsync(1_000)
  expect(ask).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2_000)
  expect(await answer).toBe('saved')
})
