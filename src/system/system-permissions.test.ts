/*
 * Checks what the permission class reports, asks and allows on each platform, using a fake system
 * instead of the real one. The fake records every question in `asked` and holds it open until the
 * test answers or refuses, so a test can change `access` while a question is pending. Platforms
 * are passed in by name, which lets all cases run on any machine.
 */
import type { Page, PermissionRequest, Session } from 'desktop-webview'
import { expect, test } from 'vitest'
import type { PermissionSystem } from './system-permissions.ts'
import { openPermissionSettings, SystemPermissions } from './system-permissions.ts'

/** A system whose user answers when the test says so. */
function fakeSystem() {
  const access: Awaited<ReturnType<PermissionSystem['readSystemAccess']>> = {
    microphone: 'not-determined',
    accessibility: 'not-determined',
    'screen-recording': 'denied',
  }
  const asked: string[] = []
  // Each question waits on the current promise. An answered one is replaced, so the next question
  // waits anew; a refused one stays, because the throw skips the replacement, and later questions
  // fail at once.
  let answer = Promise.withResolvers<void>()
  const system: PermissionSystem = {
    readSystemAccess: async () => ({ ...access }),
    askForSystemAccess: async (kinds) => {
      asked.push(kinds.join())
      await answer.promise
      answer = Promise.withResolvers()
    },
    openExternal: async (url) => void asked.push(url),
    showNotification: ({ title, body }) => void asked.push(`${title}: ${body}`),
  }
  return { access, asked, system, answer: () => answer.resolve(), refuse: () => answer.reject(new Error('no')) }
}

const rowsOf = async (permissions: SystemPermissions) =>
  (await permissions.read()).permissions.map(({ id, status, canRequest, canOpenSettings }) =>
    [id, status, canRequest && 'request', canOpenSettings && 'settings'].filter(Boolean).join(' '),
  )

test('each system says what it knows, and offers what it can do', async () => {
  const { system } = fakeSystem()
  expect(await rowsOf(new SystemPermissions('darwin', system))).toEqual([
    'microphone not-determined request settings',
    'accessibility not-determined request settings',
    'screen-recording denied request settings',
    'notifications unknown request settings',
  ])
  // Windows access is not read, so the statuses here don't come from `access`. Accessibility has
  // no settings page in the table, and only notifications can be asked for.
  expect(await rowsOf(new SystemPermissions('win32', system))).toEqual([
    'microphone unknown settings',
    'accessibility not-applicable',
    'screen-recording unknown settings',
    'notifications unknown request settings',
  ])
  expect(await rowsOf(new SystemPermissions('linux', system))).toEqual([
    'microphone unknown',
    'accessibility not-applicable',
    'screen-recording unknown',
    'notifications unknown',
  ])
  // A failed read counts as knowing nothing: the status falls back to 'unknown', while the request
  // and settings offers remain.
  const mute = { ...system, readSystemAccess: () => Promise.reject(new Error('no answer')) }
  expect((await rowsOf(new SystemPermissions('darwin', mute)))[0]).toBe('microphone unknown request settings')
})

test('two wishes bring up one question, and a refused one can be made again', async () => {
  const { access, asked, system, answer, refuse } = fakeSystem()
  const mac = new SystemPermissions('darwin', system)
  // Accessibility and screen recording share one pending key, so the second call gets the first
  // call's promise. That is why both answers are the same object and `asked` has a single joint
  // entry.
  const both = [mac.request('accessibility'), mac.request('screen-recording')]
  // Set before the answer comes, since the permissions are read only after the system has replied.
  access.accessibility = 'granted'
  answer()
  const [first, second] = await Promise.all(both)
  expect(first).toBe(second)
  expect(first!.permissions[1]!.status).toBe('granted')
  const failed = mac.request('microphone')
  refuse()
  await expect(failed).rejects.toThrow('no')
  // Refusal clears the pending entry too, so this asks again and 'microphone' appears twice in
  // `asked`. The fake is still refusing, hence the ignored rejection.
  mac.request('microphone').catch(() => undefined)
  expect(asked).toEqual(['accessibility,screen-recording', 'microphone', 'microphone'])

  const windows = new SystemPermissions('win32', system)
  // Off macOS only notifications can be asked for, by showing a test notice; any other request
  // rejects.
  await expect(windows.request('microphone')).rejects.toThrow('请在系统设置中管理权限')
  expect(await windows.request('notifications')).toEqual(await windows.read())
  expect(asked.at(-1)).toBe('Velquarin: 系统通知测试 / Test notification')
})

test('the settings page of a permission is the one that the system has', async () => {
  const opened: string[] = []
  const open = async (url: string) => void opened.push(url)
  await openPermissionSettings('accessibility', open, 'darwin')
  await openPermissionSettings('privacy', open, 'win32')
  expect(opened).toEqual([
    'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
    'ms-settings:privacy',
  ])
  await expect(openPermissionSettings('accessibility', open, 'win32')).rejects.toThrow('当前系统不支持此权限设置入口')
  // Every plain object inherits a `constructor`, so a lookup that didn't check for own properties
  // would find a function instead of no address.
  await expect(openPermissionSettings('constructor' as never, open, 'win32')).rejects.toThrow('Settings unavailable')
  const broken = () => Promise.reject(new Error('no program'))
  await expect(openPermissionSettings('microphone', broken, 'darwin')).rejects.toThrow('无法打开权限设置')
})

test("sound is for the window's own page alone, and on macOS for whom the system lets", async () => {
  const { access, asked, system, answer } = fakeSystem()
  const page = { destroyed: false } as Page
  // `bind` hands its decision function to the session. The fake keeps it here, so the test can
  // call it as the browser would; a second `bind` replaces it.
  let decide: Parameters<Session['decidePermissions']>[0] = () => false
  const session = {
    decidePermissions: (by: typeof decide) => {
      decide = by
      return () => undefined
    },
  } as Session
  const wish: PermissionRequest = {
    kind: 'use',
    permission: 'media',
    mediaTypes: ['audio'],
    origin: 'http://127.0.0.1:1',
    page,
    frame: page.mainFrame,
  }
  const decides = async (change: object = {}) => await decide({ ...wish, ...change })

  // On Windows no access status blocks sound, so the page, the origin and the media types alone
  // decide.
  new SystemPermissions('win32', system).bind(session, page, wish.origin)
  expect(await decides()).toBe(true)
  expect(await decides({ permission: 'clipboard-read', mediaTypes: [] })).toBe(true)
  // The types must be exactly one 'audio', and the page is compared by identity, so a lookalike
  // object is refused.
  for (const change of [
    { mediaTypes: ['audio', 'video'] },
    { mediaTypes: ['video'] },
    { mediaTypes: [] },
    { origin: 'http://127.0.0.1:2' },
    { page: { destroyed: false } },
  ]) {
    expect(await decides(change), JSON.stringify(change)).toBe(false)
  }

  new SystemPermissions('darwin', system).bind(session, page, wish.origin)
  // A check only reads the current status. It must not bring up a question, which the empty
  // `asked` confirms.
  expect(await decides({ kind: 'check' })).toBe(false)
  expect(asked).toEqual([])
  // A real use asks the system and stays open until it replies. The status read after that
  // decides, so the grant has to be set before `answer()`.
  const use = decides()
  access.microphone = 'granted'
  answer()
  expect([await use, await decides({ kind: 'check' })]).toEqual([true, true])
})
