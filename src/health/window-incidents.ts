import { randomUUID } from 'node:crypto'
import type { Channels, MessageSender, Release, RequestOutcome, Window } from 'desktop-webview'
import { z } from 'zod'
import { isTrustedSender } from '../common/trusted-sender.ts'
import { formatDesktopExitCode, unexpectedProcessExit } from '../diagnostics/exit-code.ts'
import { technicalText } from '../diagnostics/reports/exception-evidence.ts'
import type { DesktopIncident } from '../diagnostics/reports/exception-reporter.ts'
import { INCIDENT_LOGIN, INCIDENT_SURFACE } from './interaction-contract.ts'
import { LoginFailures } from './login-incident.ts'
import type { RendererBootReport } from './renderer-boot-contract.ts'
import { isInForeground } from './window-interaction.ts'
import { WindowObservations } from './window-observations.ts'

/** How long a window that has been of use may be of none. */
const PATIENCE_MS = 5000
/** An error that is older explains nothing of what happens now. */
const ERROR_AGE_MS = 5000
const ABORTED = -3
const ABORTED_REQUEST = 'net::ERR_ABORTED'
const FILE_NAME = /^[\w.@-]{1,128}$/

const Evidence = z.discriminatedUnion('event', [
  z.object({ event: z.literal('surface'), surface: z.enum(['login', 'workspace', 'empty']) }),
  z.object({ event: z.literal('error'), message: z.string(), stack: z.string() }),
])

interface InstallOptions {
  channels: Channels
  /** The only address whose page may tell anything. */
  origin: string
  capture(incident: DesktopIncident): void
  /** How long the page may take until it shows something. */
  startupMs: number
  isQuitting(): boolean
}

/** Watches a window from now on: what its user can't use, sees vanish or can't sign in with becomes an incident. */
export function installWindowIncidents(window: Window, options: InstallOptions) {
  const { channels, origin, capture, startupMs, isQuitting } = options
  const { page } = window
  let wasPresented = window.visible
  const isForeground = () => isInForeground(window)
  const monitor = new WindowIncidents({
    origin,
    capture,
    startupMs,
    isInForeground: isForeground,
    canReportStartup: () => isForeground() || (!wasPresented && !window.destroyed && !window.minimized),
  })
  const trusted = (hear: (value: unknown) => void) => (sender: MessageSender, value: unknown) => {
    if (isTrustedSender(sender, page, origin)) hear(value)
  }
  const looked = () => {
    wasPresented ||= window.visible
    monitor.visibility()
  }
  const requested = (outcome: RequestOutcome) => {
    if (outcome.page === page) monitor.requested(outcome)
  }
  const urls = [`${origin}/`]
  const releases: Release[] = [
    channels.on(
      INCIDENT_SURFACE,
      trusted((value) => monitor.evidence(value)),
    ),
    channels.on(
      INCIDENT_LOGIN,
      trusted((value) => monitor.login(value)),
    ),
    page.on('rendererGone', ({ reason, exitCode }) => {
      if (!isQuitting()) monitor.gone(reason, exitCode)
    }),
    page.on('loadFailed', ({ mainFrame, code, description }) => {
      if (mainFrame && code !== ABORTED && !isQuitting()) monitor.loadFailed(code, description)
    }),
    page.on('navigationStarted', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) monitor.begin()
    }),
    page.on('loadFinished', () => monitor.documentLoaded()),
    ...(['show', 'hide', 'focus', 'blur', 'minimize', 'restore'] as const).map((event) => window.on(event, looked)),
    window.on('unresponsive', () => monitor.stoppedAnswering()),
    window.on('responsive', () => monitor.answers()),
    page.session.onCompleted(urls, requested),
    page.session.onFailed(urls, requested),
    () => monitor.clear(),
  ]
  const dispose = () => {
    for (const release of releases.splice(0)) release()
  }
  return { monitor, dispose }
}

interface MonitorOptions {
  /** Of the page's host, where its sign-in requests go. */
  origin: string
  capture(incident: DesktopIncident): void
  startupMs: number
  /** The user looks at the window. */
  isInForeground(): boolean
  /** A window that was never shown may fail too. */
  canReportStartup?(): boolean
}

/** What one window goes through. All that befalls one document, until it is of use again, is one incident. */
export class WindowIncidents {
  readonly #options: MonitorOptions
  readonly #logins: LoginFailures
  #key = randomUUID()
  #observations = new WindowObservations()
  #shown: 'unknown' | 'login' | 'workspace' = 'unknown'
  /** There is nothing in sight that could be used. */
  #isEmpty = true
  #isStuck = false
  #isReported = false
  #isLoaded = false
  /** The first one says most: others often follow from it. */
  #error: { message: string; stack: string; time: number } | undefined
  #interruptions = 0
  #check: ReturnType<typeof setTimeout> | undefined

  constructor(options: MonitorOptions) {
    this.#options = options
    this.#logins = new LoginFailures(options.origin)
  }

  /** The window goes on to another document. */
  begin(): void {
    this.clear()
    this.#key = randomUUID()
    this.#observations = new WindowObservations()
    this.#shown = 'unknown'
    this.#isEmpty = true
    this.#isStuck = false
    this.#isReported = false
    this.#isLoaded = false
    this.#error = undefined
    this.#interruptions = 0
    this.#observations.note('主文档开始导航')
  }

  documentLoaded(): void {
    this.#isLoaded = true
    this.#observations.note('主文档加载完成')
    this.visibility()
  }

  loadFailed(code: number, description: string): void {
    if (this.#canReportStartup()) this.#blank(`主文档加载失败 ${code} ${description}`)
  }

  /** What the page tells of itself. */
  evidence(value: unknown): void {
    const { data } = Evidence.safeParse(value)
    if (data?.event === 'error') this.#heardError(data.message, data.stack)
    else if (data?.surface === 'empty') this.#vanished()
    else if (data) this.#appeared(data.surface)
  }

  /** Gives a window that is of no use some time, as long as its user looks at it. */
  visibility(): void {
    const { isInForeground, startupMs } = this.#options
    if (!isInForeground()) {
      if (!this.#check) return
      this.#interruptions += 1
      this.#observations.noteForeground('interrupted', `窗口离开前台，白屏计时中断 count=${this.#interruptions}`)
      this.clear()
      return
    }
    if (!this.#isLoaded || !this.#isUseless() || this.#isReported || this.#check) return
    const threshold = this.#shown === 'unknown' ? startupMs : PATIENCE_MS
    this.#observations.noteForeground('started', `开始前台白屏检查 thresholdMs=${threshold}`)
    const began = Date.now()
    this.#check = setTimeout(() => {
      this.#check = undefined
      if (!isInForeground() || !this.#isUseless()) return
      const surface = this.#isStuck ? 'unresponsive' : 'empty'
      const elapsed = Date.now() - began
      this.#observations.note(
        `前台检查 page=${this.#shown} surface=${surface} elapsedMs=${elapsed} thresholdMs=${threshold}`,
      )
      this.#blank(`可见窗口连续 ${threshold}ms ${this.#isStuck ? '没有响应' : '没有登录页或工作区'}`)
    }, threshold)
  }

  /** The page does nothing any more, whatever it shows. */
  stoppedAnswering(): void {
    this.#isStuck = true
    this.#observations.note('页面停止响应')
    this.visibility()
  }

  answers(): void {
    if (!this.#isStuck) return
    this.#isStuck = false
    this.#observations.note('页面恢复响应')
    if (!this.#isEmpty) this.#usableAgain()
  }

  /** The page's plugins have started, or not. */
  boot(report: RendererBootReport): void {
    this.#observations.note(`Loader ${report.status}`)
    if (report.status !== 'failed' || !this.#isEmpty || !this.#canReportStartup()) return
    for (const { id, message } of report.failures ?? []) this.#observations.note(`模块 ${id} ${message}`)
    this.#blank(report.error || 'Renderer Loader 未完成启动')
  }

  gone(reason: string, exitCode: number): void {
    this.clear()
    const wasLoaded = this.#isLoaded
    this.#isLoaded = false
    this.#isStuck = false
    if (!unexpectedProcessExit(reason)) return
    const detail = `reason=${reason} exitCode=${formatDesktopExitCode(exitCode)}`
    this.#observations.note(`退出前 page=${this.#shown} documentLoaded=${wasLoaded} empty=${this.#isEmpty}`)
    this.#observations.note(`desktop-webview render-process-gone ${detail}`)
    this.#isReported = true
    const error = this.#error
    this.#capture({
      kind: 'crash',
      stage: 'renderer',
      message: `renderer process gone ${detail}`,
      stackTrace: error && (this.#isEmpty || !isOld(error)) ? error.stack : '',
    })
  }

  /** A request of the page has come to its end. */
  requested({ url, method, frame, type, status = 0, error }: RequestOutcome): void {
    if (error === ABORTED_REQUEST) return
    if (error) this.#logins.requestFailed(url, method, error)
    if (!frame.isMain) return
    const outcome = error ? `failed ${error}` : `${status < 400 ? 'loaded' : 'failed'} HTTP ${status}`
    const file = new URL(url).pathname.split('/').at(-1)!
    if (type === 'document') this.#observations.noteDocument(outcome)
    else if (['script', 'stylesheet'].includes(type) && FILE_NAME.test(file))
      this.#observations.noteResource(file, outcome)
  }

  /** A sign-in request of the page got no usable answer. */
  login(failure: unknown): void {
    const incident = this.#logins.incidentOf(failure)
    if (incident) this.#options.capture({ ...incident, currentPage: this.#shown })
  }

  /** Nothing is reported any more that hasn't happened yet. */
  clear(): void {
    clearTimeout(this.#check)
    this.#check = undefined
  }

  #heardError(message: string, stack: string): void {
    if (this.#error && (this.#isEmpty || !isOld(this.#error))) return
    this.#error = {
      message: technicalText(message.slice(0, 1024)),
      stack: technicalText(stack.slice(0, 8192)),
      time: Date.now(),
    }
    this.#observations.note(`首个页面 JS 错误 ${this.#error.message}`)
  }

  #appeared(surface: 'login' | 'workspace'): void {
    if (this.#isEmpty || surface !== this.#shown) this.#error = undefined
    this.#shown = surface
    this.#isEmpty = false
    this.#usableAgain()
    this.#observations.note(`显示 ${surface}`)
  }

  #vanished(): void {
    if (!this.#isEmpty) {
      if (this.#error && isOld(this.#error)) this.#error = undefined
      this.#observations.note('页面可见内容消失')
    }
    this.#isEmpty = true
    this.visibility()
  }

  /** The next failure is another one. */
  #usableAgain(): void {
    if (this.#isReported) this.#key = randomUUID()
    this.#isReported = false
    this.clear()
  }

  #isUseless(): boolean {
    return this.#isEmpty || this.#isStuck
  }

  #canReportStartup(): boolean {
    const { canReportStartup, isInForeground } = this.#options
    return (canReportStartup ?? isInForeground)()
  }

  #blank(reason: string): void {
    if (this.#isReported) return
    this.clear()
    this.#isReported = true
    const error = this.#error
    this.#capture({
      kind: 'blank',
      stage: this.#shown === 'unknown' ? 'renderer-startup' : 'renderer-runtime',
      message: error ? `${reason}｜${error.message}` : reason,
      stackTrace: error?.stack ?? '',
    })
  }

  #capture(incident: DesktopIncident): void {
    const recentLogs = this.#observations.lines(this.#options.startupMs)
    this.#options.capture({ ...incident, key: this.#key, currentPage: this.#shown, recentLogs })
  }
}

function isOld({ time }: { time: number }): boolean {
  return Date.now() - time > ERROR_AGE_MS
}
