/*
 * Tests the lifecycle from its three sides: the background timer, the tray item, and downloads
 * that are called off. The first two tests use a small adapter made of functions, the first one
 * with fake timers as well. The last uses the real adapter with a local feed and holds the
 * signature query open to control the order of events.
 */
import { app } from 'desktop-webview'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { releaseFeed, windowsRelease } from './test-release-feed.ts'
import { DesktopUpdateAdapter } from './update-adapter.ts'
import { startDesktopUpdateLifecycle } from './update-lifecycle.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

test('now and then somebody looks for a release, tells of a new one once and fetches it', async () => {
  // Read at each check, so assigning to it publishes a release.
  let latestVersion = '1.0.0'
  const notify = vi.fn()
  const downloadUpdate = vi.fn(async () => {
    // A failed download leaves the release available, so the next check tries again.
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
  // One more than the longest delay. It throws before an owner exists, so no timer is left behind.
  expect(() => start(2 ** 31)).toThrow('update initial delay is invalid')
  const lifecycle = start(MINUTE)
  await vi.advanceTimersByTimeAsync(MINUTE - 1)
  expect(checkForUpdate).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(checkForUpdate).toHaveBeenCalledOnce()
  latestVersion = '1.1.0'
  // The first check ran after a minute, and two hours bring two more. Both find 1.1.0 and try to
  // fetch it, which makes three checks and two downloads.
  await vi.advanceTimersByTimeAsync(2 * HOUR)
  expect([checkForUpdate, downloadUpdate].map(({ mock }) => mock.calls.length)).toEqual([3, 2])
  expect(lifecycle.snapshot()).toMatchObject({ phase: 'error', failure: 'download', latestVersion: '1.1.0' })
  // Found twice, announced once.
  expect(notify.mock.calls).toEqual([
    [{ title: '发现新版本', body: 'Velquarin 1.1.0 已发布，请安装并更新至最新版本。' }],
  ])
  await lifecycle.dispose()
  expect(vi.getTimerCount()).toBe(0)
})

test('who looks for updates in the menu hears what came of it', async () => {
  const notify = vi.fn()
  const found = { status: 'up-to-date', currentVersion: '1.0.0', latestVersion: '1.0.0' }
  // The second answer is empty, which the lifecycle takes for a failed check.
  const checkForUpdate = vi.fn().mockResolvedValueOnce(found).mockResolvedValueOnce(undefined)
  const adapter = {
    automaticCheckEligible: true,
    beginGeneration: () => undefined,
    endGeneration: () => undefined,
    onDownloadProgress: () => () => undefined,
    checkForUpdate,
    notify,
  }
  // Replaced by the tray item's `invoke` on registration, so that calling it acts like a click.
  let look = async () => undefined as unknown
  const lifecycle = startDesktopUpdateLifecycle({
    adapter: adapter as unknown as DesktopUpdateAdapter,
    policy: { initialDelayMs: HOUR, intervalMs: HOUR, requestTimeoutMs: 1000 },
    locale: () => 'en',
    registerTrayItem: ({ invoke }) => {
      look = invoke
      return { refresh: () => undefined, dispose: () => undefined }
    },
  })
  await look()
  await look()
  // The lifecycle reads this at each use, so the change takes effect without a new start.
  adapter.automaticCheckEligible = false
  await look()
  expect(notify.mock.calls.map(([{ body }]) => body)).toEqual([
    'You’re up to date',
    'Update check failed. Please try again.',
    'Automatic updates aren’t available in this build.',
  ])
  await lifecycle.dispose()
})

test('a download waits for the check that runs, and for the one before it that was called off', async () => {
  app.setPath('sessionData', testFolder())
  const feed = await releaseFeed(windowsRelease('1.1.0'))
  const logError = vi.fn()
  // Holds the answer function of each signature query until the test calls it.
  const queries: ((isSigned: boolean) => void)[] = []
  const adapter = new DesktopUpdateAdapter({
    platform: 'win32',
    isPackaged: true,
    currentVersion: '1.0.0',
    readPackagedUpdateFeed: () => ({ provider: 'generic', url: feed.url }),
    // Windows takes its time, and can't be told to stop.
    verifySignature: () => new Promise((answer) => void queries.push(answer)),
    quit: () => undefined,
    isQuitting: () => false,
    notify: () => undefined,
    logError,
  })
  const lifecycle = startDesktopUpdateLifecycle({
    adapter,
    policy: { initialDelayMs: HOUR, intervalMs: HOUR, requestTimeoutMs: MINUTE },
    locale: () => 'en',
    registerTrayItem: () => ({ refresh: () => undefined, dispose: () => undefined }),
  })
  void lifecycle.checkNow()
  // Isn't awaited: it waits for the check that has just begun and then fetches what that has
  // found.
  void lifecycle.downloadNow()
  await vi.waitFor(() => expect(queries).toHaveLength(1))
  // The phase changes at once, although the first signature query is still open.
  expect(lifecycle.cancelDownload().phase).toBe('available')
  const again = lifecycle.downloadNow()
  // Lets the cancelled download end. Only then does the adapter begin the second one, which makes
  // a query of its own.
  queries[0]!(true)
  await vi.waitFor(() => expect(queries).toHaveLength(2))
  queries[1]!(true)
  expect(await again).toMatchObject({ phase: 'ready', latestVersion: '1.1.0' })
  // A cancelled download isn't a failure.
  expect(logError).not.toHaveBeenCalled()
  await lifecycle.dispose()
})
