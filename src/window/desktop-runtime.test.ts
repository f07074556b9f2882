/*
 * Puts DesktopRuntime through the life of its window: mounting, crashing, being put away, restored
 * and disposed. A local server decides by path, and by the flag `hangsUp`, whether a page loads,
 * stalls or fails. Boot monitoring is begun before the mount and not awaited at once, since its
 * verdict needs a report or the deadline. Windows belong to the process and not to one runtime, so
 * each test has to dispose its shell, or `mainWindow` would find what is left over in the next.
 */
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { allWindows } from 'desktop-webview'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { packageFile } from '../common/package-paths.ts'
import { startWebview } from '../common/test-webview.ts'
import { DesktopRuntime } from './desktop-runtime.ts'
import type { DesktopShellSpec } from './shell-spec.ts'

startWebview()

let server: Server
/**
 * Read at each request, so a test can make loading fail and work again without restarting the
 * server.
 */
let hangsUp = false
beforeAll(async () => {
  // '/never' gets no answer. '/slow' arrives at once, but its image asks for '/never', so the page
  // runs while its load never finishes.
  server = createServer((request, response) => {
    if (hangsUp) request.socket.destroy()
    else if (request.url !== '/never') response.end(request.url === '/slow' ? '<img src="/never">' : '')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterAll(() => void server.close().closeAllConnections())

const healthy = { commitHealthy: async () => undefined }

/**
 * The default port is read at each call, which works only once the server listens.
 */
function spec(path: string, port = (server.address() as AddressInfo).port): DesktopShellSpec {
  return {
    mode: 'compatibility',
    width: 900,
    height: 700,
    minWidth: 800,
    minHeight: 600,
    url: `http://127.0.0.1:${port}${path}`,
    productName: 'Velquarin',
    windowTitle: 'Velquarin',
    iconPath: packageFile('build', 'app-icon.png'),
    trayIcons: { templatePath: '', bluePath: packageFile('build', 'tray-icon-blue.png') },
    readLocalePreference: () => 'en',
    readThemeSource: () => undefined,
    requestQuit: () => undefined,
    requestModeChange: async () => undefined,
  }
}

function newRuntime() {
  const error = vi.fn()
  const runtime = new DesktopRuntime({ restart: async () => undefined, quit: () => undefined, logger: { error } })
  return { runtime, logged: () => error.mock.calls.join('\n') }
}

/**
 * Chosen by address, because the process has a window besides the main one: the counts of two
 * below include it.
 */
const mainWindow = () => allWindows().find(({ page }) => page.url.startsWith('http://127.0.0.1'))

test('one shell at a time; one that is registered after the start opens its window itself', async () => {
  const { runtime, logged } = newRuntime()
  await expect(runtime.mountScheduled()).rejects.toThrow('did not register a window')
  const dispose = runtime.schedule(spec('/'))
  expect(() => runtime.schedule(spec('/'))).toThrow('already registered')
  const verdict = runtime.beginRendererBootMonitoring(healthy)
  // The very same promise, not just an equal result: later calls join the first mount.
  expect(runtime.mountScheduled()).toBe(runtime.mountScheduled())
  await runtime.mountScheduled()
  runtime.reportRendererBoot({ status: 'healthy' })
  expect(await verdict).toEqual({ report: { status: 'healthy' } })
  const first = mainWindow()!
  await Promise.all([dispose(), dispose()])
  expect(first.destroyed).toBe(true)

  // Set before registering, because after a first mount `schedule` mounts the next shell by
  // itself.
  hangsUp = true
  const disposeSecond = runtime.schedule(spec('/'))
  await vi.waitFor(() => expect(logged()).toContain('the window could not be opened again'))
  hangsUp = false
  runtime.show()
  await vi.waitFor(() => expect(mainWindow()?.visible).toBe(true))
  // The first shell's release is called once more; it sees that another shell is registered and
  // leaves that alone.
  await Promise.all([runtime.mountScheduled(), dispose()])

  const { page } = mainWindow()!
  await page.debugger.attach()
  const died = new Promise((resolve) => page.once('rendererGone', resolve))
  // The renderer dies before it can answer, so the command isn't awaited and its failure is
  // dropped.
  page.debugger.send('Page.crash').catch(() => undefined)
  await died
  runtime.show()
  runtime.show()
  await vi.waitFor(() => expect([page.destroyed, mainWindow()?.visible]).toEqual([true, true]))
  expect(allWindows().length).toBe(2)

  // What the user has put away stays away when the browser has to be replaced.
  const putAway = mainWindow()!
  // The runtime isn't quitting, so this only hides the window.
  putAway.close()
  runtime.restoreWindow()
  // Polled every millisecond to catch the new window before it is ready to show.
  await vi.waitFor(() => expect([putAway.destroyed, allWindows().length]).toEqual([true, 2]), { interval: 1 })
  const restored = allWindows()[1]!
  await new Promise((resolve) => restored.once('readyToShow', resolve))
  expect(restored.visible).toBe(false)
  runtime.show()
  await vi.waitFor(() => expect(mainWindow()?.visible).toBe(true))

  // As happens when the user closes it after that: nothing can keep it open then.
  mainWindow()!.destroy()
  const card = { key: 'card', title: 'Needs you', body: '', actions: [], timeoutMs: 1 }
  expect(await runtime.notifyInteractive(card)).toEqual({ kind: 'dismissed' })
  await disposeSecond()
  expect(mainWindow()).toBeUndefined()
})

test('a page that runs is well, whatever it still loads', async () => {
  const { runtime } = newRuntime()
  const dispose = runtime.schedule(spec('/slow'))
  const verdict = runtime.beginRendererBootMonitoring(healthy)
  const mount = runtime.mountScheduled()
  await vi.waitFor(() => expect(mainWindow()).toBeDefined())
  runtime.reportRendererBoot({ status: 'healthy' })
  // The load can't finish, so it is the healthy report that lets the mount settle.
  await mount
  expect(await verdict).toEqual({ report: { status: 'healthy' } })
  await dispose()
})

test('a page that never answers fails its mount by the deadline, or as soon as its shell goes', async () => {
  const late = newRuntime()
  const disposeLate = late.runtime.schedule(spec('/never'))
  const verdict = late.runtime.beginRendererBootMonitoring(healthy, 300)
  const mount = late.runtime.mountScheduled()
  // After 300 ms the verdict is a failure, the runtime gives up loading, and that rejects the
  // mount.
  await expect(mount).rejects.toThrow('given up')
  expect(await verdict).toMatchObject({ failureReason: 'renderer-timeout' })
  expect(late.logged()).toContain('Unknown client plugin')
  await expect(disposeLate()).rejects.toThrow('given up')
  // The first release threw the mount's failure but had already removed the shell, so the second
  // finds nothing to do.
  await disposeLate()

  const gone = newRuntime()
  const disposeGone = gone.runtime.schedule(spec('/never'))
  const stopped = gone.runtime.beginRendererBootMonitoring(healthy)
  // The same failure is expected from the release; uncaught here, it would count as an unhandled
  // rejection.
  gone.runtime.mountScheduled().catch(() => undefined)
  await Promise.all([expect(disposeGone()).rejects.toThrow('given up'), expect(stopped).rejects.toThrow('given up')])
  expect(mainWindow()).toBeUndefined()
})

test('a page that cannot be reached counts as a failed renderer, and its address stays secret', async () => {
  const { runtime, logged } = newRuntime()
  const dispose = runtime.schedule(spec('/?kvr-token=hidden', 1))
  const verdict = runtime.beginRendererBootMonitoring(healthy)
  const mount = runtime.mountScheduled()
  await expect(mount).rejects.toThrow()
  expect(await verdict).toMatchObject({ failureReason: 'renderer-failed' })
  expect(runtime.rendererBootFailureReason).toBe('renderer-failed')
  const message = await dispose().catch(String)
  // Shows that the failure was described at all; without this, the check for the secret would pass
  // on empty text.
  expect(`${logged()}${message}`).toMatch(/renderer failed to load \(-\d+: /)
  expect(`${logged()}${message}`).not.toContain('hidden')
})
