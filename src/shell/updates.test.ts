import { existsSync, readdirSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import path from 'node:path'
import { app } from 'desktop-webview'
import { beforeEach, expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { hostWithPage, said } from '../common/test-page.ts'
import { releaseFeed, windowsProgram, windowsRelease } from '../updates/test-release-feed.ts'
import type { DesktopUpdateAdapterOptions } from '../updates/update-adapter.ts'
import { DesktopUpdateAdapter } from '../updates/update-adapter.ts'
import type { DesktopUpdatesView } from '../updates/updates-contract.ts'
import type { DesktopTrayItem } from '../window/tray-menu.ts'
import * as updates from './updates.ts'

let folder: string
beforeEach(() => {
  folder = testFolder()
  app.setPath('sessionData', folder)
})

/** The page of a Windows build of version 1.0.0, and what the user is told beside it. */
async function windowsPage(options: Partial<DesktopUpdateAdapterOptions> = {}, market?: object, config?: object) {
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
    mayInterrupt: async () => !quit.mock.calls.length,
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
    void ctx.plugin(updates, config)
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
  ['no feed', {}, { phase: 'error', failure: 'check' }, ['check']],
  ['a feed that is no feed', { 'latest.yml': '<html>' }, { phase: 'error', failure: 'check' }, ['check']],
  ['a trial release', windowsRelease('1.1.0-beta.1'), { phase: 'error', failure: 'check' }, ['validation']],
  [
    'another installer',
    windowsRelease('1.1.0', { url: 'other.exe' }),
    { phase: 'error', failure: 'check' },
    ['validation'],
  ],
  [
    'a truncated installer',
    { ...windowsRelease('1.1.0'), [installer]: half },
    { phase: 'error', failure: 'download', latestVersion: '1.1.0' },
    ['download'],
  ],
  [
    'a wrong digest',
    windowsRelease('1.1.0', { sha512: Buffer.alloc(64).toString('base64') }),
    { phase: 'error', failure: 'download', latestVersion: '1.1.0' },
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

test('a cancelled download makes way for the next one, however long it takes to let go', async () => {
  const asked: AbortSignal[] = []
  const answers: (() => void)[] = []
  const { feed, post, view, tray, logged } = await windowsPage({
    verifySignature: (_, signal) => {
      asked.push(signal)
      return new Promise((resolve) => answers.push(() => resolve(true)))
    },
  })
  feed.publish(windowsRelease('1.1.0'))
  await post('check')
  const first = post('download')
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  expect(tray()).toBe('Downloading Velquarin 1.1.0…')
  expect(await view()).toMatchObject({ phase: 'downloading', progress: { percent: 100, total: 500_068 } })
  expect(await post('cancel')).toEqual([200, { ...idle, phase: 'available', latestVersion: '1.1.0' }])
  expect(asked[0]!.aborted).toBe(true)

  const second = post('download')
  await vi.waitFor(async () => expect((await view()).phase).toBe('downloading'))
  answers[0]!()
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!()
  expect(await second).toMatchObject([200, { phase: 'ready' }])
  await first
  expect(logged).toEqual([])
})

test('a download that is wished for during a check takes what the check finds', async () => {
  const { feed, post, view } = await windowsPage()
  feed.publish(windowsRelease('1.1.0'))
  await post('check')
  const newer = windowsRelease('1.2.0')
  const asked = Promise.withResolvers<ServerResponse>()
  feed.publish({ ...newer, 'latest.yml': asked.resolve })
  const check = post('check')
  const response = await asked.promise
  expect((await view()).phase).toBe('checking')
  const download = post('download')
  response.end(newer['latest.yml'])
  expect(await download).toMatchObject([200, { phase: 'ready', latestVersion: '1.2.0' }])
  await check
})

test('a feed that never answers is given up in time, and what was found before can still be fetched', async () => {
  const { feed, post } = await windowsPage({}, undefined, { requestTimeoutMs: 200 })
  const release = windowsRelease('1.1.0')
  feed.publish(release)
  // On a busy machine this one may come too late as well.
  await vi.waitFor(async () => expect(await post('check')).toMatchObject([200, { phase: 'available' }]))
  feed.publish({ ...release, 'latest.yml': () => undefined })
  expect(await post('check')).toMatchObject([200, { phase: 'error', latestVersion: '1.1.0' }])
  expect(await post('download')).toMatchObject([200, { phase: 'ready' }])
})

test('what is installed is the newest release, and only when the feed still names it', async () => {
  const { feed, post, view, quit, logged } = await windowsPage()
  const refused = [500, { error: 'update install could not be started' }]
  expect(await post('install')).toEqual(refused)
  feed.publish(windowsRelease('1.1.0'))
  await post('check')
  await post('download')
  for (const files of [{}, windowsRelease('1.0.1')]) {
    feed.publish(files)
    expect(await post('install')).toEqual(refused)
    expect(await view()).toMatchObject({ phase: 'ready', latestVersion: '1.1.0' })
  }
  feed.publish(windowsRelease('1.2.0'))
  expect(await post('install')).toMatchObject([
    200,
    { accepted: false, view: { phase: 'downloading', latestVersion: '1.2.0' } },
  ])
  await post('download')
  expect(quit).not.toHaveBeenCalled()
  expect(await post('install')).toEqual([200, { accepted: true }])
  expect(await post('install')).toEqual([200, { accepted: true }])
  expect(quit.mock.calls).toEqual([[0]])
  expect(logged).toEqual(['kvr-plugin-desktop: automatic update check failed'])
})

test('plugin updates of the Market are looked for beside each check', async () => {
  const answer = { status: 'waiting-restart', packageName: 'kvr-notes', version: '2.0.0' }
  const { post, view, notices } = await windowsPage({}, { check: async () => answer })
  await post('check')
  expect(await view()).toMatchObject({ pluginUpdate: 'waiting-restart' })
  expect(notices).toEqual(['Plugin Updated: kvr-notes updated to 2.0.0. Restart the app to complete the update.'])
  answer.status = 'unavailable'
  await post('check')
  expect(await view()).not.toHaveProperty('pluginUpdate')
})

test('a build that does not update itself says so, and asks no server', async () => {
  for (const options of [{ isPackaged: false }, { platform: 'linux' }, { platform: 'darwin' }] as const) {
    const { feed, post, view, clickTray, tray } = await windowsPage(options)
    const expected = { ...idle, phase: 'unavailable', canDownload: false }
    for (const name of ['check', 'download', 'cancel']) expect(await post(name)).toEqual([200, expected])
    await clickTray()
    expect([await view(), tray(), feed.asked]).toEqual([expected, 'Check for Updates…', []])
  }
})

test('a wish must be just that', async () => {
  const { send } = await windowsPage()
  const check = '/api/desktop/updates/check'
  expect(await said(send(check, 'POST', { x: 1 }))).toEqual([400, { error: 'invalid update request' }])
  const answers = [await send(check, 'GET'), await send('/api/desktop/updates', 'POST', {})]
  expect(answers.map(({ status, headers }) => [status, headers.get('allow')])).toEqual([
    [405, 'POST'],
    [405, 'GET'],
  ])
})
