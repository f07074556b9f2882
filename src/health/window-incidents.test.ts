/*
 * Drives WindowIncidents with fake timers and hand-made page, process and request events, and
 * compares the incidents that reach capture. watched() has already begun and loaded a document, so
 * each monitor starts with the long startup countdown running. From there a test moves the clock
 * to just before and exactly onto a limit, which shows both that nothing comes early and that the
 * incident comes on time.
 */
import type { RequestOutcome } from 'desktop-webview'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DesktopIncident } from '../diagnostics/reports/exception-reporter.ts'
import { WindowIncidents } from './window-incidents.ts'

const ORIGIN = 'http://127.0.0.1:4000'
/**
 * A whole minute, so NOW / 60_000 in the expected sign-in key is an integer, and the 1999 ms that
 * pass in that test stay within the same minute.
 */
const NOW = Date.UTC(2027, 0, 1)

beforeEach(() => void vi.useFakeTimers({ now: NOW }))
afterEach(() => void vi.useRealTimers())

/** A window whose document has just loaded, and what is reported of it. */
function watched({ presented = true } = {}) {
  const incidents: DesktopIncident[] = []
  let focused = true
  const monitor = new WindowIncidents({
    origin: ORIGIN,
    capture: (incident) => incidents.push(incident),
    startupMs: 30_000,
    isInForeground: () => focused,
    // For a presented window this follows the focus; for one never shown it stays true, even when
    // unfocused.
    canReportStartup: () => focused || !presented,
  })
  // The order matters: begin() resets the loaded flag, and visibility() starts no countdown until
  // documentLoaded() has set it.
  monitor.begin()
  monitor.documentLoaded()
  return {
    monitor,
    incidents,
    shows: (surface: string) => monitor.evidence({ event: 'surface', surface }),
    fails: (message: string, stack = '') => monitor.evidence({ event: 'error', message, stack }),
    focus(now: boolean) {
      // Set first, because visibility() reads it through isInForeground to decide between starting
      // and cancelling the countdown.
      focused = now
      monitor.visibility()
    },
  }
}

test('a page that shows nothing in time is reported once, with the first error and how it was loaded', () => {
  const { monitor, incidents, fails, focus } = watched()
  const request = { frame: { isMain: true }, method: 'GET' } as RequestOutcome
  const loads = (type: string, path: string, outcome: Partial<RequestOutcome>) =>
    monitor.requested({ ...request, type, url: `${ORIGIN}${path}`, ...outcome })
  loads('document', '/?token=hunter2', { status: 200 })
  // Two of these four scripts count. The aborted one is dropped at once, and the % left in
  // user%20name.js doesn't match the allowed file names. With the 20 stylesheets below that makes
  // observed=22 and failed=2.
  loads('script', '/a/broken.js?x', { status: 500 })
  loads('script', '/a/gone.js', { error: 'net::ERR_CONNECTION_RESET' })
  loads('script', '/a/left.js', { error: 'net::ERR_ABORTED' })
  loads('script', '/a/user%20name.js', { status: 200 })
  loads('fetch', '/data', { status: 200 })
  fails('boom at /home/me/x', 'Error: boom\n    at f (http://127.0.0.1:4000/page.js:1:2)')
  for (let index = 0; index < 20; index += 1)
    monitor.requested({ ...request, type: 'stylesheet', url: `${ORIGIN}/${index}.css`, status: 200 })
  // The page is still empty, so the first error is kept however old it gets, and this one is
  // ignored.
  fails('follows from it')

  vi.advanceTimersByTime(20_000)
  // Losing the foreground cancels the countdown instead of pausing it. The 20 seconds already
  // waited are lost: a full 30 seconds start at second 21 and end at second 51, as the expected
  // log lines show.
  focus(false)
  vi.advanceTimersByTime(1000)
  focus(true)
  vi.advanceTimersByTime(29_999)
  expect(incidents).toEqual([])
  vi.advanceTimersByTime(1)
  expect(incidents).toEqual([
    {
      kind: 'blank',
      stage: 'renderer-startup',
      key: expect.stringMatching(/^[0-9a-f-]{36}$/),
      message: '可见窗口连续 30000ms 没有登录页或工作区｜boom at [path]',
      stackTrace: 'Error: boom\n    at f (page.js:1:2)',
      currentPage: 'unknown',
      recentLogs: [
        '2027-01-01T00:00:00.000Z 主文档 loaded HTTP 200',
        '2027-01-01T00:00:00.000Z 资源 broken.js failed HTTP 500 observed=1 failed=1',
        '2027-01-01T00:00:00.000Z 资源 19.css loaded HTTP 200 observed=22 failed=2',
        '2027-01-01T00:00:21.000Z 开始前台白屏检查 thresholdMs=30000',
        '2027-01-01T00:00:51.000Z 前台检查 page=unknown surface=empty elapsedMs=30000 thresholdMs=30000',
      ],
    },
  ])
  // The document is already reported, so neither a failed boot nor a new look at the window adds
  // an incident until the page is usable or another document begins.
  monitor.boot({ status: 'failed', plugins: [], error: 'late' })
  focus(true)
  vi.advanceTimersByTime(60_000)
  expect(incidents).toHaveLength(1)
})

test('what happens until the page is of use again is one incident, and what comes after that another', () => {
  const { monitor, incidents, shows } = watched()
  const last = () => [incidents.length, incidents.at(-1)?.kind, incidents.at(-1)?.message]
  shows('workspace')
  // Once a surface has been shown, the limit is 5000 ms instead of startupMs; showing the
  // workspace again one millisecond earlier cancels it.
  shows('empty')
  vi.advanceTimersByTime(4999)
  shows('workspace')
  vi.advanceTimersByTime(10_000)
  expect(incidents).toEqual([])

  shows('empty')
  vi.advanceTimersByTime(5000)
  expect(last()).toEqual([1, 'blank', '可见窗口连续 5000ms 没有登录页或工作区'])
  // Being stuck falls under the blank incident already reported, so no second countdown starts. A
  // crash is still captured, but under the same key.
  monitor.stoppedAnswering()
  vi.advanceTimersByTime(5000)
  expect(incidents).toHaveLength(1)
  monitor.gone('killed', -1073741819)
  // The exit code appears as a signed number and as its unsigned 32-bit form: -1073741819 + 2^32 =
  // 3221225477 = 0xc0000005.
  expect(last()).toEqual([2, 'crash', 'renderer process gone reason=killed exitCode=-1073741819 / 0xc0000005'])
  expect(incidents[1]!.key).toBe(incidents[0]!.key)
  expect(incidents[1]!.recentLogs!.at(-2)).toContain('退出前 page=workspace documentLoaded=true empty=true')
  // gone() has already cleared the stuck state, so this changes nothing and the failed boot still
  // belongs to the reported incident.
  monitor.answers()
  monitor.boot({ status: 'failed', plugins: [] })
  expect(incidents).toHaveLength(2)

  monitor.begin()
  monitor.documentLoaded()
  shows('login')
  monitor.stoppedAnswering()
  vi.advanceTimersByTime(4999)
  monitor.answers()
  vi.advanceTimersByTime(5000)
  expect(incidents, 'as after the machine has slept').toHaveLength(2)
  monitor.stoppedAnswering()
  vi.advanceTimersByTime(5000)
  expect(last()).toEqual([3, 'blank', '可见窗口连续 5000ms 没有响应'])
  // The login page is still in sight, so answering makes the window usable and draws a new key for
  // the blank that follows.
  monitor.answers()
  shows('empty')
  vi.advanceTimersByTime(5000)
  expect(incidents).toHaveLength(4)
  // The first blank and the crash share a key; the hang and the last blank have one each, which
  // makes three for four incidents.
  expect(new Set(incidents.map(({ key }) => key)).size).toBe(3)
  monitor.gone('clean-exit', 0)
  expect(incidents).toHaveLength(4)
})

test('a start that fails is reported before anyone has seen the window, but not behind the user', () => {
  const unseen = watched({ presented: false })
  unseen.focus(false)
  unseen.monitor.boot({ status: 'failed', plugins: ['a'], failures: [{ id: 'a', message: 'broke' }] })
  expect(unseen.incidents).toMatchObject([{ message: 'Renderer Loader 未完成启动' }])
  expect(unseen.incidents[0]!.recentLogs!.join('\n')).toContain('模块 a broke')

  const hidden = watched()
  hidden.focus(false)
  // Dropped, not postponed: a presented window in the background reports nothing, and coming back
  // doesn't replay it. Only the load failure raised after the focus returns becomes an incident.
  hidden.monitor.boot({ status: 'failed', plugins: [] })
  hidden.monitor.loadFailed(-102, 'ERR_CONNECTION_REFUSED')
  expect(hidden.incidents).toEqual([])
  hidden.focus(true)
  hidden.monitor.loadFailed(-102, 'ERR_CONNECTION_REFUSED')
  expect(hidden.incidents).toMatchObject([{ message: '主文档加载失败 -102 ERR_CONNECTION_REFUSED' }])
})

test('an error explains what follows within seconds, and nothing later', () => {
  const { monitor, incidents, shows, fails } = watched()
  fails('while it started')
  // The first surface after an empty page clears the startup error, so it can't be blamed for
  // later trouble.
  shows('workspace')
  fails('old', 'old stack')
  // An error counts as old only after more than 5000 ms, so at 5001 the next one may replace it.
  // The one after that comes at once and is ignored.
  vi.advanceTimersByTime(5001)
  fails('new', 'new stack')
  fails('follows from it')
  shows('empty')
  vi.advanceTimersByTime(5000)
  expect(incidents[0]).toMatchObject({ message: expect.stringMatching(/｜new$/), stackTrace: 'new stack' })
  shows('workspace')
  fails('long ago', 'stack')
  // The workspace is in sight and the error is 5001 ms old, so the crash carries no stack. On an
  // empty page the age wouldn't matter.
  vi.advanceTimersByTime(5001)
  monitor.gone('oom', 0)
  expect(incidents[1]).toMatchObject({ kind: 'crash', stackTrace: '' })
})

test('a failed sign-in says what the page and the browser know of it', () => {
  const { monitor, incidents } = watched()
  const route = '/api/velquarin-auth'
  const failure = {
    route,
    action: 'validate',
    method: 'POST',
    durationMs: 12,
    httpStatus: null,
    requestId: 'request-1',
    message: 'TypeError: Failed to fetch',
    stackTrace: 'TypeError: Failed to fetch',
  }
  const fails = (url: string, method = 'POST') =>
    monitor.requested({ url, method, frame: {}, error: 'net::ERR_CONNECTION_TIMED_OUT' } as RequestOutcome)
  // Neither another origin nor another method explains the sign-in failure, so the first report
  // stays TRANSPORT.
  fails(`http://other.test${route}`)
  fails(`${ORIGIN}${route}`, 'GET')
  monitor.login(failure)
  fails(`${ORIGIN}${route}?x=1`)
  vi.advanceTimersByTime(1999)
  monitor.login(failure)
  // The network error was used up by the report before, so the same failure is TRANSPORT again.
  monitor.login(failure)
  expect(incidents.map(({ code }) => code)).toEqual(['TRANSPORT', 'TIMEOUT', 'TRANSPORT'])
  expect(incidents[0]!.key).toBe(incidents[2]!.key)
  expect(incidents[1]).toEqual({
    kind: 'login',
    stage: '主界面→本机Host/validate',
    key: `["validate",null,"net::ERR_CONNECTION_TIMED_OUT",${NOW / 60_000}]`,
    message: `POST ${route} TypeError: Failed to fetch net::ERR_CONNECTION_TIMED_OUT`,
    stackTrace: 'TypeError: Failed to fetch',
    code: 'TIMEOUT',
    currentPage: 'unknown',
    context: { requestId: 'request-1', route, httpStatus: null, durationMs: 12 },
    recentLogs: [
      `2027-01-01T00:00:00.000Z [Chromium] POST ${route} net::ERR_CONNECTION_TIMED_OUT`,
      `2027-01-01T00:00:01.999Z [本机Host] validate POST ${route} 未收到 HTTP 响应 durationMs=12`,
      '2027-01-01T00:00:01.999Z [本机Host] requestId=request-1',
    ],
    time: NOW + 1999,
  })

  // Emptied in place, because the capture callback keeps pushing to this same array.
  incidents.length = 0
  const answered = (httpStatus: unknown) => monitor.login({ ...failure, message: '', httpStatus, stackTrace: 1 })
  for (const status of [503, 408, 429, 200]) answered(status)
  expect(incidents.map(({ code }) => code)).toEqual(['SERVER', 'TIMEOUT', 'RATE_LIMIT', 'TRANSPORT'])
  // One wrong part at a time is enough to have a report ignored, whereas the numeric stackTrace
  // above was accepted.
  const foreign = [{ route: '/api/other' }, { action: 'cancel' }, { method: 'PUT' }, { message: 1 }]
  for (const part of foreign) monitor.login({ ...failure, ...part })
  for (const nothing of [null, 'text', {}]) {
    monitor.login(nothing)
    monitor.evidence(nothing)
  }
  expect(incidents).toHaveLength(4)
})
