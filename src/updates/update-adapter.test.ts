/*
 * Runs the real adapter against a feed on this machine, while installing, relaunching, quitting
 * and the signature query are replaced. The helper checks for 1.1.0 and downloads it; the tests
 * then change what the feed serves and end the application. The last test calls the runtime's
 * download functions without the adapter.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { app, downloadUpdate, readUpdateFeed } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { releaseFeed, windowsRelease } from './test-release-feed.ts'
import { DesktopUpdateAdapter } from './update-adapter.ts'

/**
 * Nobody keeps the controller, so this signal is never aborted.
 */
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
    // Handed over directly, because the feed here is plain http, which the reader of the packed
    // file refuses.
    readPackagedUpdateFeed: () => ({ provider: 'generic', url: feed.url }),
    readMacDeveloperIdDistribution: () => true,
    // What it does with an archive for macOS is tried where it belongs.
    updater: {
      installUpdate,
      relaunch,
      readUpdateFeed: (url, signal) => readUpdateFeed(url, signal, 'linux'),
      downloadUpdate: (url, update, options) => downloadUpdate(url, update, options, 'linux'),
    },
    // For win32 the file itself is still validated; only the query about its signature is
    // replaced.
    verifySignature: async () => true,
    quit: () => undefined,
    isQuitting: () => false,
    notify: () => undefined,
    logError: (text) => void logged.push(text),
  })
  await adapter.checkForUpdate(patient())
  await adapter.downloadUpdate('1.1.0', patient())
  // The order matters: ending the generation starts the last check, and the install step waits for
  // its answer. Without that check nothing would be installed unless a restart was requested.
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
    // The first install has cleared what was ready, so a second end finds nothing.
    expect(await end()).toBe(false)
    expect(installUpdate).toHaveBeenCalledOnce()
  }
  const { end, feed, installUpdate } = await withReadyUpdate()
  // In turn: no feed, a release withdrawn in favour of 1.0.0, a newer one, and 1.1.0 again. The
  // first two leave the download ready but don't install it. 1.2.0 discards it, so the last round
  // fails although the version matches.
  for (const files of [{}, windowsRelease('1.0.0'), windowsRelease('1.2.0'), windowsRelease('1.1.0')]) {
    feed.publish(files)
    expect(await end()).toBe(false)
  }
  // A newer one has taken its place for good.
  expect(installUpdate).not.toHaveBeenCalled()
})

test('a silent feed holds the end of the application up for three seconds, not for ever', async () => {
  const { end, feed, installUpdate, logged } = await withReadyUpdate()
  // Takes the request and never answers, so only the time limit ends the check.
  feed.publish({ 'latest.yml': () => undefined })
  const started = performance.now()
  expect(await end()).toBe(false)
  expect(performance.now() - started).toBeLessThan(4500)
  // A check that runs out of time counts as aborted, and aborted checks aren't logged.
  expect([installUpdate.mock.calls, logged]).toEqual([[], []])
})

test('a wish to install doesn’t ask the user again, and when that fails the old release starts', async () => {
  const { adapter, end, feed, installUpdate, relaunch, logged } = await withReadyUpdate()
  // Once a restart is requested no last check is made, so an empty feed doesn't prevent the
  // install.
  feed.publish({})
  adapter.requestInstallAndRestart()
  installUpdate.mockImplementation(() => {
    // The message holds a path, which must not reach the log.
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

test('a download that loses its connection goes on from there, unless the release was replaced meanwhile', async () => {
  for (const next of ['1.1.0', '1.2.0']) {
    const home = testFolder()
    app.setPath('sessionData', home)
    const folder = path.join(home, 'update')
    const sizes = () => readdirSync(folder).map((name) => statSync(path.join(folder, name)).size)
    // Both releases use the same file name, so the name can't tell them apart.
    const url = 'Setup.exe'
    const release = windowsRelease('1.1.0', { url })
    const begun = (release[url] as Buffer).subarray(0, 300_000)
    const feed = await releaseFeed({
      ...release,
      [url]: async (response) => {
        response.writeHead(200, { 'content-length': release[url]!.length })
        response.write(begun)
        // Cuts the connection only when the first part is on disk; otherwise there might be
        // nothing to go on from.
        await vi.waitFor(() => expect(sizes()).toEqual([begun.length]))
        response.destroy()
      },
    })
    const fetchIt = async () =>
      downloadUpdate(feed.url, await readUpdateFeed(feed.url, patient(), 'linux'), {}, 'linux')
    await expect(fetchIt()).rejects.toThrow()

    const published = windowsRelease(next, { url })
    const installer = published[url] as Buffer
    const ranges: unknown[] = []
    feed.publish({
      ...published,
      [url]: (response) => {
        const { range } = response.req.headers
        ranges.push(range)
        response.writeHead(range ? 206 : 200).end(range ? installer.subarray(begun.length) : installer)
      },
    })
    expect(readFileSync(await fetchIt())).toEqual(installer)
    // The installer has 64 + 4 + 500,000 bytes. For the same release `bytes=300000-` asks for the
    // remaining 200,068; for 1.2.0 a single request without a range fetches the whole file.
    expect(ranges).toEqual([next === '1.1.0' ? `bytes=${begun.length}-` : undefined])
  }
})
