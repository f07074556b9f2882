import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { parseStoredException } from '../src/diagnostics/reports/exception-report.ts'
import { machine } from './desktop.ts'

function reportsIn(userData: string) {
  return globSync(path.join(userData, 'exception-reports', 'desktop-*.json')).map(
    (file) => parseStoredException(JSON.parse(readFileSync(file, 'utf8')))!,
  )
}

test('a page that goes blank, one that stops answering, one that can’t sign in and one that dies are one report each', async () => {
  // On a display, the windows of other tests would take the focus, and a page in the background is not reported.
  const { start, userData } = machine({ DISPLAY: '', WAYLAND_DISPLAY: '' })
  const read = (...names: string[]) => globSync(path.join(userData, ...names)).map((file) => readFileSync(file, 'utf8'))
  const reports = () => reportsIn(userData)
  const hasReports = (...causes: string[]) =>
    vi.waitFor(() => {
      const found = reports().map(({ summary }) => summary)
      expect(found).toHaveLength(causes.length)
      for (const cause of causes) expect(found).toContainEqual(expect.stringContaining(cause))
    })
  const events = () =>
    read('window-interaction', '*.log').flatMap((text) =>
      [...text.matchAll(/"event":"(.*?)"/g)].map(([, name]) => name),
    )

  const desktop = await start()
  await desktop.healthy()
  await vi.waitFor(() => expect(events()).toContain('renderer-responded'))
  await desktop.run(({ page }) => void page()!.runScript('document.body.replaceChildren()'))
  const blank = '可见窗口连续 5000ms 没有登录页或工作区'
  await hasReports(blank)
  expect(reports()[0]!.recentLogs!.join('\n')).toMatch(/主文档 loaded HTTP 200\n[\s\S]*资源 client\.js loaded HTTP 200/)

  await desktop.run(async ({ page }) => {
    const loaded = new Promise((resolve) => page()!.once('loadFinished', resolve))
    page()!.reload()
    await loaded
    void page()!.runScript(`setTimeout(() => {
      const began = Date.now()
      while (Date.now() < began + 17_000);
    }, 1000)`)
  })
  const stuck = '可见窗口连续 5000ms 没有响应'
  await hasReports(blank, stuck)
  await vi.waitFor(() => expect(events()).toContain('renderer-probe-recovered'))
  expect(events()).toContain('renderer-probe-timeout')

  await desktop.run(async ({ page }) => {
    const { debugger: network } = page()!
    const conditions = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 }
    await network.attach()
    await network.send('Network.emulateNetworkConditions', { ...conditions, offline: true })
    await page()!.runScript(`fetch('/api/velquarin-auth').catch(({ message }) => velquarinLoginTransportFailure({
      route: '/api/velquarin-auth', action: 'validate', method: 'GET', durationMs: 1, httpStatus: null, message,
    }))`)
    await network.detach()
  })
  const request = 'GET /api/velquarin-auth Failed to fetch net::ERR_INTERNET_DISCONNECTED'
  const signIn = `登录网络异常｜主界面→本机Host/validate｜${request}`
  await hasReports(blank, stuck, signIn)

  await desktop.run(
    ({ page }) =>
      void page()!
        .load('chrome://crash')
        .catch(() => undefined),
  )
  await hasReports(blank, stuck, signIn, 'renderer process gone reason=crashed')
  expect(await desktop.stop()).toBe(143)
  expect(events().at(-1)).toBe('window-monitor-stopped')
  await hasReports(blank, stuck, signIn, 'renderer process gone reason=crashed')
})

test('processes that the browser loses are reported, and the window goes on with others', async () => {
  const { start, userData } = machine()
  const desktop = await start()
  await desktop.healthy()
  const reach = () => desktop.run(({ page }) => page()!.runScript(`fetch('/').then(({ status }) => status, String)`))
  expect(await reach()).toBe(200)
  for (const file of globSync('/proc/[0-9]*/cmdline')) {
    const command = textOf(file)
    if (command.includes(userData) && /type=(gpu-process|network)/.test(command))
      process.kill(Number(file.split('/')[2]), 'SIGKILL')
  }
  await vi.waitFor(() => {
    const causes = reportsIn(userData).map(({ summary }) => summary!.split('｜').at(-1))
    expect(causes.sort()).toEqual(['GPU reason=killed exitCode=unknown', 'Utility reason=killed exitCode=unknown'])
  })
  await vi.waitFor(async () => expect(await reach()).toBe(200))
})

/** Nothing of a process that has ended meanwhile. */
function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
