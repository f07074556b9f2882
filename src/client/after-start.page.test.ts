import { expect, test, vi } from 'vitest'
import { afterStart } from './after-start.ts'

test.each([
  ['fails', () => Promise.reject(new Error('no luck'))],
  ['never ends', () => new Promise<void>(() => {})],
])('a start that %s holds nobody up', async (_, wait) => {
  const goOn = vi.fn()
  void afterStart({ loader: { entries: [], await: wait } }).then(goOn)
  await expect.poll(() => goOn.mock.calls.length).toBe(1)
})
