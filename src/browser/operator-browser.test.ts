import { readFileSync } from 'node:fs'
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { createWindow } from 'desktop-webview'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { startWebview } from '../common/test-webview.ts'
import type { DesktopBrowserState } from './browser-bridge-contract.ts'
import { pagesWithUnsaved } from './may-close.ts'
import { DesktopBrowserManager } from './operator-browser.ts'

startWebview()

let server: Server
let origin: string
let finishFile: () => void
beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === '/tea.pdf') {
      response.writeHead(200, {
        'content-type': 'application/pdf',
        'content-disposition': 'attachment',
        'content-length': 8,
      })
      response.write('Tea')
      finishFile = () => void response.end(' time')
      return
    }
    response.setHeader('content-type', 'text/html')
    response.end(`<title>${request.url}</title><script>document.cookie ||= 'visited=1; max-age=1000'</script>`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => void server.close().closeAllConnections())

test('the operator walks through pages in the window, and a new window starts with an empty browser', async () => {
  let window = createWindow()
  const open = vi.fn(async () => undefined)
  const browser = new DesktopBrowserManager(() => window, open)
  const states: DesktopBrowserState[] = []
  const stop = browser.subscribe((state) => states.push(state))

  browser.hide()
  browser.setBounds({ x: 0, y: 0, width: 0, height: 100 })
  await browser.openExternal()
  for (const [address, refusal] of [
    ['nowhere', 'BROWSER_INVALID_URL'],
    ['mailto:one@example.org', 'BROWSER_UNSUPPORTED_SCHEME'],
  ] as const)
    await expect(browser.navigate(address)).rejects.toThrow(refusal)
  expect([window.views, open.mock.calls]).toEqual([[], []])

  browser.setBounds({ x: 10, y: 20, width: 300, height: 200 })
  const empty = { visible: true, loading: false, canGoBack: false, canGoForward: false, crashed: false }
  expect(await browser.navigate(` ${origin}/one `)).toEqual({ ...empty, url: `${origin}/one`, title: '/one' })
  expect(states.some(({ loading }) => loading)).toBe(true)
  const { page } = window.views[0]!
  for (const address of ['mailto:one@example.org', '/two'])
    await page.runScript(`window.open('${address}'), 0`, { userGesture: true })
  await vi.waitFor(() => expect(browser.getState()).toMatchObject({ title: '/two', loading: false, canGoBack: true }))
  await browser.openExternal()
  expect(open.mock.calls).toEqual([[`${origin}/two`]])
  browser.back()
  await vi.waitFor(() => expect(browser.getState()).toMatchObject({ title: '/one', canGoForward: true }))
  const [key, modifiers] = process.platform === 'darwin' ? [']', 4] : ['ArrowRight', 1]
  await page.debugger.attach()
  const press = () => page.debugger.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, modifiers })
  // Sites such as spreadsheets have a use of their own for some of these keys.
  const use = '(event) => { event.preventDefault(); used = event.key }'
  await page.runScript(`addEventListener('keydown', ${use}, { once: true })`)
  await press()
  expect(await page.runScript('used')).toBe(key)
  await press()
  await vi.waitFor(() => expect(browser.getState()).toMatchObject({ title: '/two', canGoForward: false }))
  await page.debugger.detach()
  browser.back()
  await vi.waitFor(() => expect(browser.getState()).toMatchObject({ title: '/one', canGoForward: true }))
  expect(
    await page.runScript(`navigator.permissions.query({ name: 'notifications' }).then(({ state }) => state)`),
  ).toBe('denied')

  await page.debugger.attach()
  page.debugger.send('Page.crash').catch(() => undefined)
  await vi.waitFor(() => expect(browser.getState()).toMatchObject({ crashed: true, loading: false }))
  browser.reload()
  await vi.waitFor(() => expect(browser.getState()).toMatchObject({ crashed: false, title: '/one' }))

  // What the user fetches there comes, also when they close the page meanwhile.
  const home = testFolder()
  for (const name of ['HOME', 'XDG_CONFIG_HOME']) vi.stubEnv(name, home)
  onTestFinished(() => void vi.unstubAllEnvs())
  await page.runScript(`location.href = '/tea.pdf'; 0`)
  const downloads = () => browser.getState().downloads
  await vi.waitFor(() => expect(downloads()).toMatchObject([{ name: 'tea.pdf', status: 'running', received: 3 }]))

  browser.destroy()
  finishFile()
  const place = path.join(home, 'Downloads', 'tea.pdf')
  await vi.waitFor(() => expect(downloads()).toMatchObject([{ status: 'saved', place }]))
  expect(readFileSync(place, 'utf8')).toBe('Tea time')
  browser.downloads.dismiss(downloads()![0]!.id)
  expect([window.views, page.destroyed, states.at(-1)]).toEqual([
    [],
    true,
    { ...empty, visible: false, url: '', title: '' },
  ])
  window.destroy()
  expect(() => browser.show()).toThrow('BROWSER_NOT_READY')
  window = createWindow()
  await browser.navigate(origin)
  expect(await window.views[0]!.page.runScript('document.cookie')).toBe('visited=1')
  // The page goes with its window, and the next window must not believe that it is there.
  window.destroy()
  await vi.waitFor(() => expect(states.at(-1)).toMatchObject({ visible: false, url: '' }))
  const heard = states.length
  stop()
  browser.hide()
  expect(states).toHaveLength(heard)
})

test('a page with something unsaved closes only when its user gives that up', async () => {
  const window = createWindow()
  const ask = vi.fn(async () => ({ response: 1 }))
  const browser = new DesktopBrowserManager(() => window, undefined, ask)
  await browser.navigate(`${origin}/draft`)
  const { page } = window.views[0]!
  await page.runScript(`document.body.append(document.createElement('iframe'))`)
  await page.runScript('frames[0].onbeforeunload = (event) => event.preventDefault(); 0', { userGesture: true })
  expect(await pagesWithUnsaved([page])).toEqual([page])
  expect(ask).not.toHaveBeenCalled()
  await browser.close()
  expect([ask.mock.calls.length, page.destroyed, browser.getState().url]).toEqual([1, false, `${origin}/draft`])
  ask.mockResolvedValue({ response: 0 })
  await browser.close()
  expect([page.destroyed, browser.getState().url]).toEqual([true, ''])
  // Nobody is asked for a page that has nothing to lose.
  await browser.navigate(`${origin}/one`)
  const another = window.views[0]!.page
  await another.runScript('heard = 0; onbeforeunload = () => { heard += 1 }')
  expect([await pagesWithUnsaved([another]), await another.runScript('heard')]).toEqual([[], 0])
  await browser.close()
  expect([ask.mock.calls.length, window.views]).toEqual([2, []])
  window.destroy()
})
