import { readFileSync } from 'node:fs'
import { app, downloadUpdate, readUpdateFeed } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { releaseFeed, windowsRelease } from './test-release-feed.ts'
import { DesktopUpdateAdapter } from './update-adapter.ts'

const patient = () => new AbortController().signal

async function withReadyUpdate(platform: NodeJS.Platform = 'win32') {
  app.setPath('sessionData', testFolder())
  const feed = await releaseFeed(windowsRelease('1.1.0'))
  const installUpdate = vi.fn()
  const relaunch = vi.fn()
  const logged: string[] = []
  const adapter = new DesktopUpdateAdapter({
    platform,
    isPackaged: true,
    currentVersion: '1.0.0',
    readPackagedUpdateFeed: () => ({ provider: 'generic', url: feed.url }),
    readMacDeveloperIdDistribution: () => true,
    // What it does with an archive for macOS is tried where it belongs.
    updater: {
      installUpdate,
      relaunch,
      readUpdateFeed: (url, signal) => readUpdateFeed(url, signal, 'linux'),
      downloadUpdate: (url, update, options) => downloadUpdate(url, update, options, 'linux'),
    },
    verifySignature: async () => true,
    quit: () => undefined,
    isQuitting: () => false,
    notify: () => undefined,
    logError: (text) => void logged.push(text),
  })
  await adapter.checkForUpdate(patient())
  await adapter.downloadUpdate('1.1.0', patient())
  const end = () => {
    adapter.endGeneration()
    return adapter.installUpdateOnExit()
  }
  return { adapter, end, feed, installUpdate, relaunch, logged }
}

test('the end of the application installs what is ready, if the feed still names it', async () => {
  for (const platform of ['win32', 'darwin'] as const) {
    const { end, installUpdate } = await withReadyUpdate(platform)
    expect(await end()).toBe(platform === 'darwin')
    expect(installUpdate.mock.calls).toEqual([[expect.stringContaining('1.1.0'), { relaunch: false }]])
    expect(await end()).toBe(false)
    expect(installUpdate).toHaveBeenCalledOnce()
  }
  const { end, feed, installUpdate } = await withReadyUpdate()
  for (const files of [{}, windowsRelease('1.0.0'), windowsRelease('1.2.0'), windowsRelease('1.1.0')]) {
    feed.publish(files)
    expect(await end()).toBe(false)
  }
  // A newer one has taken its place for good.
  expect(installUpdate).not.toHaveBeenCalled()
})

test('a silent feed holds the end of the application up for three seconds, not for ever', async () => {
  const { end, feed, installUpdate, logged } = await withReadyUpdate()
  feed.publish({ 'latest.yml': () => undefined })
  const started = performance.now()
  expect(await end()).toBe(false)
  expect(performance.now() - started).toBeLessThan(4500)
  expect([installUpdate.mock.calls, logged]).toEqual([[], []])
})

test('a wish to install doesn’t ask the user again, and when that fails the old release starts', async () => {
  const { adapter, end, feed, installUpdate, relaunch, logged } = await withReadyUpdate()
  feed.publish({})
  adapter.requestInstallAndRestart()
  installUpdate.mockImplementation(() => {
    throw new Error('/home/someone')
  })
  expect(await end()).toBe(false)
  expect(installUpdate.mock.calls[0]![1]).toEqual({ relaunch: true })
  expect(relaunch).toHaveBeenCalledOnce()
  expect(logged).toEqual(['kvr-plugin-desktop: automatic update install failed'])
})

test('what an earlier host generation has fetched is not installed', async () => {
  const { adapter, end } = await withReadyUpdate()
  adapter.beginGeneration()
  expect(() => adapter.requestInstallAndRestart()).toThrow('No update is ready to install.')
  expect(await end()).toBe(false)
})

test('a download that loses its connection goes on from there the next time', async () => {
  app.setPath('sessionData', testFolder())
  const release = windowsRelease('1.1.0')
  const [name, installer] = Object.entries(release)[1] as [string, Buffer]
  const ranges: unknown[] = []
  const feed = await releaseFeed({
    ...release,
    [name]: (response) => {
      const { range = 'bytes=0-' } = response.req.headers
      ranges.push(range)
      const start = Number(/\d+/.exec(range))
      response.writeHead(start ? 206 : 200, { 'content-length': installer.length - start })
      if (start) response.end(installer.subarray(start))
      else response.write(installer.subarray(0, 300_000), () => setTimeout(() => response.destroy(), 100))
    },
  })
  const update = await readUpdateFeed(feed.url, patient(), 'linux')
  const fetchIt = () => downloadUpdate(feed.url, update, {}, 'linux')
  await expect(fetchIt()).rejects.toThrow()
  expect(readFileSync(await fetchIt())).toEqual(installer)
  expect(ranges).toEqual(['bytes=0-', 'bytes=300000-'])
})
