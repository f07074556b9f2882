import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { app } from 'desktop-webview'
import { beforeEach, expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { releaseFeed, windowsProgram, windowsRelease } from '../updates/test-release-feed.ts'
import type { DesktopUpdateAdapterOptions } from '../updates/update-adapter.ts'
import { DesktopUpdateAdapter } from '../updates/update-adapter.ts'
import type { DesktopUpdatesView } from '../updates/updates-contract.ts'
import type { DesktopTrayItem } from '../window/tray-menu.ts'
import { hostWithPage, said } from './test-page.ts'
import * as updates from './updates.ts'

let folder: string
beforeEach(() => {
  folder = testFolder()
  app.setPath('sessionData', folder)
})

/** The page of a Windows build of version 1.0.0, and what the user is told beside it. */
async function windowsPage(options: Partial<DesktopUpdateAdapterOptions> = {}, market?: object) {
  const feed = await releaseFeed()
  const logged: string[] = []
  const notices: string[] = []
  const quit = vi.fn()
  const adapter = new DesktopUpdateAdapter({
    platform: 'win32',
    isPackaged: true,
    currentVersion: '1.0.0',
    readPackagedUpdateFeed: () => ({ provider: 'generic', url: feed.url }),
    verifySignature: async () => true,
    quit,
    isQuitting: () => false,
    notify: ({ title, body }) => void notices.push(`${title}: ${body}`),
    logError: (text) => void logged.push(text),
    ...options,
  })
  let trayItem: DesktopTrayItem | undefined
  const runtime = {
    updates: adapter,
    locale: 'en',
    registerTrayItem: (item: DesktopTrayItem) => {
      trayItem = item
      return { refresh: () => undefined, dispose: () => undefined }
    },
  }
  const send = await hostWithPage({}, (ctx) => {
    ctx.provide('desktopRuntime', runtime as never)
    if (market) ctx.provide('communityMarketUpdates', market)
    void ctx.plugin(updates)
  })
  const post = (name: string) => said(send(`/api/desktop/updates/${name}`, 'POST', {}))
  return {
    adapter,
    feed,
    logged,
    notices,
    quit,
    send,
    post,
    view: async () => (await said(send('/api/desktop/updates', 'GET')))[1] as DesktopUpdatesView,
    tray: () => trayItem!.label(),
    clickTray: () => trayItem!.invoke!(),
  }
}

const idle = { currentVersion: '1.0.0', phase: 'idle', canDownload: true }
const installer = 'Velquarin-1.1.0-x64-Setup.exe'

test('a release is found, fetched and waits; the same one is not fetched twice', async () => {
  const { feed, post, view, tray, logged } = await windowsPage()
  expect(await view()).toEqual(idle)
  feed.publish(windowsRelease('1.1.0'))
  const found = { ...idle, phase: 'available', latestVersion: '1.1.0' }
  expect(await post('check')).toEqual([200, found])
  expect(await view()).toEqual(found)
  expect(await post('download')).toEqual([200, { ...found, phase: 'ready' }])
  expect(tray()).toBe('Velquarin 1.1.0 Will Install on Quit')
  expect(existsSync(path.join(folder, 'update', installer))).toBe(true)

  const next = await windowsPage()
  next.feed.publish(windowsRelease('1.1.0'))
  await next.post('check')
  expect((await next.view()).phase).toBe('available')
  expect(await next.post('download')).toMatchObject([200, { phase: 'ready' }])
  expect(next.feed.asked).toEqual(['latest.yml'])
  expect(logged).toEqual([])
})

const half = windowsProgram('1.1.0').subarray(0, 1000)
test.each<[string, ReturnType<typeof windowsRelease> | object, object, string[]]>([
  ['an older release', windowsRelease('0.9.0'), { phase: 'up-to-date' }, []],
  ['no feed', {}, { phase: 'error' }, ['check']],
  ['a feed that is no feed', { 'latest.yml': '<html>' }, { phase: 'error' }, ['check']],
  ['a trial release', windowsRelease('1.1.0-beta.1'), { phase: 'error' }, ['validation']],
  ['another installer', windowsRelease('1.1.0', { url: 'other.exe' }), { phase: 'error' }, ['validation']],
  [
    'a truncated installer',
    { ...windowsRelease('1.1.0'), [installer]: half },
    { phase: 'error', latestVersion: '1.1.0' },
    ['download'],
  ],
  [
    'a wrong digest',
    windowsRelease('1.1.0', { sha512: Buffer.alloc(64).toString('base64') }),
    { phase: 'error', latestVersion: '1.1.0' },
    ['download'],
  ],
])('%s is told of as what it is, and nothing of it stays', async (_, files, expected, codes) => {
  const { feed, post, view, logged } = await windowsPage()
  feed.publish(files as Record<string, string>)
  await post('check')
  await post('download')
  expect(await view()).toEqual({ ...idle, ...expected })
  expect(logged).toEqual(codes.map((code) => `kvr-plugin-desktop: automatic update ${code} failed`))
  expect(readdirSync(folder)).toEqual([])
})

test('an installer that somebody else has signed is thrown away', async () => {
  const { feed, post, logged } = await windowsPage({ verifySignature: async () => false })
  feed.publish(windowsRelease('1.1.0'))
  await post('check')
  expect(await post('download')).toMatchObject([200, { phase: 'error', latestVersion: '1.1.0' }])
  expect(readdirSync(path.join(folder, 'update'))).toEqual([])
  expect(logged).toEqual(['kvr-plugin-desktop: automatic update validation failed'])
})
