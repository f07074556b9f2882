/*
 * Exercises the navigation guard in a webview against local HTTP servers. Each site listens on its
 * own port, which makes it an origin of its own, and can redirect on request. One test follows the
 * page's own navigations, a frame and opened windows; the other drives a foreign frame through the
 * debugger, first to move the top page and then to block itself.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { createWindow } from 'desktop-webview'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { guardNavigation } from './navigation-guard.ts'

startWebview()

async function site() {
  const server = createServer((request, response) => {
    // A request with ?to= answers 302 to that address; others answer 200 and show their own path.
    const target = new URL(request.url!, 'http://site').searchParams.get('to')
    response.writeHead(target ? 302 : 200, { 'content-type': 'text/html', ...(target && { location: target }) })
    response.end(`<title>${request.url}</title><body>${request.url}`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Closing the server alone would wait for open connections, so these are dropped as well.
  onTestFinished(() => void server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('the page stays at its origin and in its window; links go to the system', async () => {
  const [own, foreign] = [await site(), await site()]
  const { page } = createWindow()
  const open = vi.fn(async (_url: string) => undefined)
  const logError = vi.fn()
  for (const release of guardNavigation(page, `${own}/home`, logError, open)) onTestFinished(release)
  await page.load(`${own}/home`)

  const started = vi.fn()
  page.on('navigated', ({ url }) => started(url))
  // A foreign link, an own address that redirects to a foreign one, and a data URL: after each the
  // page must still be at home.
  for (const address of [`${foreign}/link`, `${own}/?to=${foreign}/redirected`, 'data:text/html,data']) {
    await page.runScript(`location.href = ${JSON.stringify(address)}; undefined`)
    // A navigation that does not happen gives no event to wait for, so it gets 100 ms to show
    // itself.
    await page.runScript('new Promise((resolve) => setTimeout(resolve, 100))')
    expect([address, page.url]).toEqual([address, `${own}/home`])
  }
  // The guard leaves frames alone: a foreign address loads inside an iframe.
  await page.runScript(`document.body.innerHTML = '<iframe src="${foreign}/frame"></iframe>'`)
  await vi.waitFor(() => expect(page.mainFrame.children[0]?.url).toBe(`${foreign}/frame`))
  await page.runScript(`location.href = '/next'; undefined`)
  await vi.waitFor(() => expect(started.mock.calls).toEqual([[`${own}/next`]]))
  // Here about:blank is reached and the page then returns home, hence two more addresses.
  await page.runScript(`location.href = 'about:blank'; undefined`)
  await vi.waitFor(() => expect(started.mock.calls.slice(1)).toEqual([['about:blank'], [`${own}/home`]]))

  // Only the first opening fails. The mail link after it still gets through, while file: and kvr:
  // never reach the opener.
  open.mockRejectedValueOnce(new Error('no program'))
  for (const address of ['https://example.org/a b', 'mailto:one@example.org', 'file:///etc/passwd', 'kvr:x'])
    await page.runScript(`window.open(${JSON.stringify(address)}); undefined`, { userGesture: true })
  await vi.waitFor(() => expect(open.mock.calls).toEqual([['https://example.org/a%20b'], ['mailto:one@example.org']]))
  await vi.waitFor(() =>
    expect(logError.mock.calls).toEqual([['kvr-plugin-desktop: failed to open external link: no program']]),
  )
})

test('a site inside the page can neither lead it away nor hold it up', async () => {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(WebServer)
  const home = `${ctx.webServer.origin}/`
  const foreign = await site()
  const { page } = createWindow()
  for (const release of guardNavigation(page, home, () => undefined)) onTestFinished(release)
  await page.load(home)
  const style = 'position: fixed; inset: 0; width: 100%; height: 100%'
  await page.runScript(`document.body.innerHTML = '<iframe src="${foreign}/site" style="${style}"></iframe>'`)
  await vi.waitFor(() => expect(page.mainFrame.children[0]?.url).toBe(`${foreign}/site`))

  const asked = vi.fn()
  page.on('willNavigate', ({ url }) => asked(url))
  const left = vi.fn()
  page.on('navigated', left)
  await page.debugger.attach()
  const { targetInfos } = await page.debugger.send('Target.getTargets')
  const { targetId } = targetInfos.find(({ url }: { url: string }) => url === `${foreign}/site`)
  const { sessionId } = await page.debugger.send('Target.attachToTarget', { targetId, flatten: true })
  // Runs in the frame's own debugger session, with a user gesture because browsers restrict a
  // cross-origin frame that moves the top page without one.
  const run = (expression: string) =>
    page.debugger.send('Runtime.evaluate', { expression, userGesture: true }, sessionId)
  await run(`top.location = '${home}nowhere'; undefined`)
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith(`${home}nowhere`))
  // The loop never ends, so awaiting its evaluation would hang the test.
  void run('while (true);').catch(() => undefined)
  // An answer here shows that the page's scripts still run while the frame is stuck.
  expect(await page.runScript('document.querySelector("iframe").src')).toBe(`${foreign}/site`)
  expect(left).not.toHaveBeenCalled()
})
