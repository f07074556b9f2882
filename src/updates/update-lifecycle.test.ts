import { expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopUpdateAdapter } from './update-adapter.ts'
import { startDesktopUpdateLifecycle } from './update-lifecycle.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

test('now and then somebody looks for a release, tells of a new one once and fetches it', async () => {
  let latestVersion = '1.0.0'
  const notify = vi.fn()
  const downloadUpdate = vi.fn(async () => {
    throw new Error('offline')
  })
  const checkForUpdate = vi.fn(async () => ({
    status: latestVersion === '1.0.0' ? 'up-to-date' : 'update-available',
    currentVersion: '1.0.0',
    latestVersion,
  }))
  const adapter = {
    automaticCheckEligible: true,
    beginGeneration: () => undefined,
    endGeneration: () => undefined,
    onDownloadProgress: () => () => undefined,
    checkForUpdate,
    downloadUpdate,
    notify,
  } as unknown as DesktopUpdateAdapter
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const start = (initialDelayMs: number) =>
    startDesktopUpdateLifecycle({
      adapter,
      policy: { initialDelayMs, intervalMs: HOUR, requestTimeoutMs: 1000 },
      locale: () => 'zh',
      registerTrayItem: () => ({ refresh: () => undefined, dispose: () => undefined }),
    })
  expect(() => start(2 ** 31)).toThrow('update initial delay is invalid')
  const lifecycle = start(MINUTE)
  await vi.advanceTimersByTimeAsync(MINUTE - 1)
  expect(checkForUpdate).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(checkForUpdate).toHaveBeenCalledOnce()
  latestVersion = '1.1.0'
  await vi.advanceTimersByTimeAsync(2 * HOUR)
  expect([checkForUpdate, downloadUpdate].map(({ mock }) => mock.calls.length)).toEqual([3, 2])
  expect(lifecycle.snapshot()).toMatchObject({ phase: 'error', failure: 'download', latestVersion: '1.1.0' })
  expect(notify.mock.calls).toEqual([
    [{ title: '发现新版本', body: 'Velquarin 1.1.0 已发布，请安装并更新至最新版本。' }],
  ])
  await lifecycle.dispose()
  expect(vi.getTimerCount()).toBe(0)
})
