/*
 * Drives the window bridge from both ends: scripts run in a page call the bridge, and
 * answerWindowBridge answers them in this process. The tests share one window, one folder queue
 * and one record of requests, which beforeAll sets up once. Three local sites play the page's own
 * origin, the web application and the WeChat platform, and differ only in their port. What a test
 * has to remember between two calls it keeps in globals of the page, where a later script reads it
 * back.
 */
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { Page, Release, Window } from 'desktop-webview'
import { createWindow } from 'desktop-webview'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AgentBrowserState } from '../browser/agent-browser.ts'
import { DesktopAgentBrowserRuntime } from '../browser/agent-browser.ts'
import { DesktopBrowserManager } from '../browser/operator-browser.ts'
import { builtModule } from '../common/package-paths.ts'
import { testFolder } from '../common/test-folder.ts'
import { startWebview } from '../common/test-webview.ts'
import { DesktopFolderOpenQueue } from '../folders/folder-open-queue.ts'
import { answerWindowBridge } from './bridge-channels.ts'

startWebview()

const servers: Server[] = []
const requests: string[] = []
const folderOpen = new DesktopFolderOpenQueue('linux')
const updateTrayConversations = vi.fn()
const showWindow = vi.fn()
const validateFolderOpen = vi.fn(async (_folder: string) => true)
let origin: string
let window: Window
let releases: Release[]

let application: string
let wechat: string

// The order counts: a site's port is known only once it listens, and the bridge has to be answered
// before the page loads and calls it.
beforeAll(async () => {
  ;[origin, application, wechat] = [await site(), await site(), await site()]
  vi.stubEnv('VELQUARIN_BASE_URL', application)
  vi.stubEnv('VELQUARIN_WECHAT_URL', wechat)
  window = openWindow()
  releases = answerWindowBridge(window, {
    origin,
    folderOpen,
    browser: new DesktopBrowserManager(() => window),
    agentBrowser: new DesktopAgentBrowserRuntime(() => window),
    validateFolderOpen,
    updateTrayConversations,
    trackDialog: (_, open) => open(),
    showWindow,
    // An error that gets logged throws on the spot instead of passing as mere output.
    logError: (text) => expect.fail(text),
  })
  await window.page.load(`${origin}/`)
})
afterAll(() => {
  // The releases go first, while the window's parts still exist. Closing a server alone would wait
  // for open connections, and a `?silent` request leaves one open for good.
  for (const release of releases) release()
  for (const server of servers) server.close().closeAllConnections()
})

/**
 * The query picks the answer: `?silent` gets none, `?redirect=X` a 302 to X, `?next=X` a page
 * whose script goes to X. Otherwise the title repeats the path, so `/user` has the title "/user".
 */
async function site(): Promise<string> {
  const server = createServer((request, response) => {
    // Recorded before the early return, so silent requests count too. The sign-in test reads from
    // this list which addresses were really fetched.
    requests.push(`http://${request.headers.host}${request.url}`)
    const query = new URL(request.url!, 'http://site').searchParams
    if (query.has('silent')) return
    const [redirect, next] = [query.get('redirect'), query.get('next')]
    response.writeHead(redirect ? 302 : 200, { 'content-type': 'text/html', ...(redirect && { location: redirect }) })
    response.end(next ? `<script>location = ${JSON.stringify(next)}</script>` : `<title>${request.url}</title>`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  servers.push(server)
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/**
 * The second window of the first test gets the same script and origin as the shared one, so that
 * only the calling page differs.
 */
const openWindow = () => createWindow({ page: { bridge: { script: builtModule('window-bridge'), origin } } })

/** What a call of the page's bridge answers, or the words with which it is refused. */
const ask = <Answer>(call: string, page: Page = window.page) =>
  page.runScript<Answer>(`Promise.resolve(${call}).catch((error) => error.message)`)

test('a page of another window, or a frame of this one, gets nothing', async () => {
  const { page } = openWindow()
  await page.load(`${origin}/`)
  // One call for each wording: the default refusal of answersFor, and the two that channels bring
  // themselves.
  const calls: [string, string][] = [
    ['kvrDesktopBrowser.state()', 'desktop browser sender rejected'],
    ['__KVR_DESKTOP_FILE_PATH__.pickAttachments()', 'Attachment picker sender rejected'],
    ["kvrDesktopWechatBinding.begin('x')", 'WECHAT_FORBIDDEN'],
  ]
  for (const [call, refusal] of calls) expect(await ask(call, page)).toBe(refusal)
  expect(
    await ask("document.body.append(document.createElement('iframe')) ?? typeof frames[0].kvrDesktopBrowser"),
  ).toBe('undefined')
})

test('the user has the pages of agents through the bridge, and nothing passes for one that is none', async () => {
  const browser = 'kvrDesktopAgentBrowser'
  // The listeners write to the page's global `said`, which outlives this call. The trailing 0
  // makes the result a plain number, whatever onClosed returns.
  await ask(
    `said = [], ${browser}.onChanged(({ owner }) => said.push(owner)), ${browser}.onClosed((id) => said.push(id)), 0`,
  )
  const { sessionId: id, tabId } = (await ask(`${browser}.open('${origin}/agent', 'talk', 'tab')`)) as AgentBrowserState
  expect([tabId, await ask(`${browser}.list().then((all) => all.length)`)]).toEqual(['tab', 1])
  const refusals: [call: string, refusal: string][] = [
    [`open('', 'talk', 'tab')`, 'BROWSER_INVALID_SESSION'],
    [`state('${id}', 'other')`, 'BROWSER_SESSION_FORBIDDEN'],
    [`state('none', 'talk')`, 'BROWSER_SESSION_NOT_FOUND'],
    [`owner('${id}', 'robot', 'talk')`, 'BROWSER_INVALID_OWNER'],
    [`navigate('${id}', 1, 'talk')`, 'BROWSER_INVALID_URL'],
    [`viewport('${id}', 'talk', { width: 0 })`, 'BROWSER_INVALID_VIEWPORT'],
    [`bounds('${id}', 'talk', { x: 0, y: 0, width: NaN, height: 1 })`, 'BROWSER_INVALID_BOUNDS'],
    [`visible('${id}', 'talk', 1)`, 'BROWSER_INVALID_VISIBILITY'],
  ]
  for (const [call, refusal] of refusals) expect(await ask(`${browser}.${call}`)).toBe(refusal)
  await ask(`${browser}.owner('${id}', 'human', 'talk')`)
  await vi.waitFor(async () => expect(await ask('said.at(-1)')).toBe('human'))
  // Emptied only after 'human' has arrived, so the count further down starts with the navigation.
  await ask('said.length = 0')
  expect(await ask(`${browser}.navigate('${id}', '${origin}/user', 'talk')`)).toMatchObject({ title: '/user' })
  expect(await ask(`${browser}.screenshot('${id}', 'talk')`)).toMatch(/^iVBOR/)

  // However often a page changes, its user hears of it ten times a second.
  const view = window.views.at(-1)!
  await ask(`last = '', ${browser}.onChanged(({ title }) => { last = title }), 0`)
  // Promise ignores its second argument, which is there only to set the title. As the executor,
  // setTimeout gets resolve as its callback and reject as its delay, which counts as 0, so each
  // round lasts one timer turn.
  const change = '(async () => { for (let i = 0; i < 60; i++) await new Promise(setTimeout, (document.title = i)) })()'
  await view.page.runScript(change)
  await vi.waitFor(async () => expect(await ask('last')).toBe('59'))
  // Sixty titles, and the messages of the navigation on top, must arrive as fewer than forty. The
  // wait before this shows that the last state, '59', isn't lost in the merging.
  expect(await ask('said.length')).toBeLessThan(40)

  // A user who closes a page waits for nothing that goes on there.
  void ask(`${browser}.navigate('${id}', '${origin}/?silent=1', 'talk')`)
  // Closing before the load has begun would prove nothing, so the test first sees the page
  // loading.
  await vi.waitFor(async () =>
    expect(await ask(`${browser}.state('${id}', 'talk').then((page) => page.loading)`)).toBe(true),
  )
  void ask(`${browser}.close('${id}', 'talk')`)
  // A set, because the number of 'human' messages varies. The id comes from onClosed.
  await vi.waitFor(async () => expect(new Set(await ask<string[]>('said'))).toEqual(new Set(['human', id])))
})

test('the page opens one handed-over folder after the other, and one that it was opening when it went never again', async () => {
  const [one, two] = [testFolder(), testFolder({ file: '' })]
  await ask('heard = 0, stop = kvrDesktopFolderOpen.onAvailable(() => heard++), 0')
  // Five hand-overs, four signals: the fifth repeats the folder of the first, which still waits.
  for (const paths of [[one], [one, two], [path.join(two, 'file')], [two], [one]]) folderOpen.enqueue(paths)
  await vi.waitFor(async () => expect(await ask('heard')).toBe(4))
  const next = 'kvrDesktopFolderOpen.next()'
  expect(await ask(next)).toEqual({ id: 1, path: one })
  // Null although others wait: entry 1 has been handed out and not yet completed.
  expect(await ask(next)).toBeNull()
  // Neither refused completion ends entry 1, so the proper one after them still counts.
  expect(await ask(`kvrDesktopFolderOpen.complete(1, 'x'.repeat(16385))`)).toBe('Invalid folder-open error')
  expect(await ask('kvrDesktopFolderOpen.complete(2)')).toBe('Invalid folder-open acknowledgement')
  await ask('kvrDesktopFolderOpen.complete(1)')
  expect(await ask(next)).toEqual({ id: 2, error: 'Please drop exactly one folder.' })
  await ask('kvrDesktopFolderOpen.complete(2)')
  expect(await ask(next)).toEqual({ id: 3, error: 'Drop an existing, accessible folder, not a file.' })
  await ask('kvrDesktopFolderOpen.complete(3)')
  validateFolderOpen.mockResolvedValueOnce(false)
  expect(await ask(next)).toEqual({ id: 4, error: 'This folder was not approved for workspace storage.' })

  // A new document interrupts entry 4, which was handed out but not completed. It can't be
  // completed any more and doesn't come back.
  await window.page.load(`${origin}/again`)
  expect(await ask('kvrDesktopFolderOpen.complete(4)')).toBe('Invalid folder-open acknowledgement')
  expect(await ask(next)).toBeNull()
  expect(showWindow).toHaveBeenCalledTimes(4)
})

test('the code of a WeChat sign-in comes to the page that asked, never to the web application', async () => {
  const state = 's'.repeat(43)
  const binding = 'kvrDesktopWechatBinding'
  await ask(`codes = [], ${binding}.onCallback((callback) => codes.push(callback)), 0`)
  /** Has a frame that shows a site go on to the callback's address, by a script or a redirect. */
  const signIn = async (query: string, site = wechat, by = 'script') => {
    const callback = `${application}/app/app?${query}`
    const on = by === 'script' ? callback : `${site}/?redirect=${encodeURIComponent(callback)}`
    // The listener has to be there before the frame is, or the step to the callback could pass
    // unseen. Other steps, such as the one to `?redirect`, are skipped.
    const reached = new Promise<void>((resolve) => {
      const release = window.page.on('willNavigate', ({ url }) => {
        if (url !== callback) return
        release()
        resolve()
      })
    })
    const address = `${site}/?next=${encodeURIComponent(on)}`
    await ask(`document.body.innerHTML = '<iframe src="${address}">'`)
    await reached
  }

  // One character short, 42 instead of 43.
  expect(await ask(`${binding}.begin('${state.slice(1)}')`)).toBe('WECHAT_INVALID_STATE')
  await ask(`${binding}.begin('${state}')`)
  await ask(`${binding}.cancel('another')`)
  // None of these three may use up the sign-in: the first comes from the wrong site, the second
  // has another state, the third has two codes. After 'first' has been taken, 'second' comes too
  // late.
  await signIn(`state=${state}&code=foreign`, application)
  await signIn(`state=other&code=other`)
  await signIn(`state=${state}&code=two&code=codes`)
  await signIn(`state=${state}&code=first`, wechat, 'redirect')
  await signIn(`state=${state}&code=second`)
  await vi.waitFor(async () => expect(await ask('codes')).toEqual([{ state, code: 'first' }]))

  await ask(`${binding}.cancel('${state}')`)
  await signIn('code=unasked')
  const callbacks = () => requests.filter((url) => url.startsWith(`${application}/app/app`))
  // Only the callback after the cancel reached the application. The earlier ones, even those that
  // gave no code, were stopped before they were fetched.
  await vi.waitFor(() => expect(callbacks()).toEqual([`${application}/app/app?code=unasked`]))
})

test('the page learns which of many dropped things are folders', async () => {
  const names = Array.from({ length: 300 }, (_, index) => `${index}.txt`)
  const folder = testFolder(Object.fromEntries(names.map((name) => [name, ''])))
  // A script can't fill a file input with paths, so the debugger protocol does it.
  const { debugger: input } = window.page
  await ask(`document.body.innerHTML = '<input type="file" multiple>'`)
  await input.attach()
  const { result } = await input.send('Runtime.evaluate', { expression: 'document.querySelector("input")' })
  const files = [...names.map((name) => path.join(folder, name)), folder]
  await input.send('DOM.setFileInputFiles', { objectId: result.objectId, files })
  input.detach()
  // A file made by script has no path on disk; it must neither fail the call nor appear in the
  // answer.
  const chosen = `[...document.querySelector('input').files, new File([], 'made')]`
  expect(await ask(`__KVR_DESKTOP_FILE_PATH__.directoryPathsForFiles(${chosen})`)).toEqual([folder])
})
