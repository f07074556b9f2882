import { placeWindow } from '../browser/bounds.ts'
import type { Browser, OpenedPage } from '../browser/browser.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { answerCall, deliver } from '../channels.ts'
import type { ExitReason, Image, KeyPress, Page, PageEvents, Rectangle, Release } from '../contract.ts'
import { cancelled, Emitter } from '../emitter.ts'
import { imageFromPng, partOf } from '../image.ts'
import { appEvents, identity, pages } from '../runtime.ts'
import type { StorageSession } from '../session.ts'
import { watchConsole } from './console.ts'
import { ProtocolClient } from './debugger.ts'
import { Departure } from './departure.ts'
import type { PageFrame } from './frames.ts'
import { FrameTree } from './frames.ts'
import { PageHistory } from './history.ts'
import { pressCommand } from './keyboard.ts'
import type { Editing } from './manners.ts'
import { EDITING } from './manners.ts'
import { watchNavigation } from './navigation.ts'
import { ABORTED, LoadError, loadFailure } from './net-errors.ts'
import { watchDialogs } from './page-dialogs.ts'
import { toBrowser } from './private-address.ts'
import { watchRequests } from './requests.ts'
import { SignIn } from './sign-in.ts'
import type { BridgeScript } from './world/world-link.ts'
import { WorldLink } from './world/world-link.ts'
import { PageZoom } from './zoom.ts'

/** A user needs longer to look at a page, and then to choose a file. */
const FIRST_FILE_MS = 1500

/** So long browsers listen to a page that its user has touched. */
const TOUCH_MS = 5000

/** What a window does for the page that it shows. A page without one answers for itself. */
export interface PageHost {
  /** Whether anybody sees the page, and could answer what the browser asks. */
  visible(): boolean
  /** The page is about to close: answers whether it may. */
  mayClose(): boolean
  painted(): void
  /** Whether the keyboard is with the page or one of its frames. */
  focused(focused: boolean): void
  /** The user does something to a view that the window draws over the page. */
  viewInput(message: unknown[]): void
}

export class DesktopPage extends Emitter<PageEvents> implements Page {
  readonly session: StorageSession
  readonly debugger: ProtocolClient
  readonly zoom: PageZoom
  readonly browser: Promise<Browser>
  readonly frames = new FrameTree()
  readonly history = new PageHistory(this)
  readonly departure = new Departure()
  readonly signIn = new SignIn()
  /** Resolves when the browser has the page, and rejects when it could not be opened. */
  readonly opened: Promise<OpenedPage>
  /** It stands still until somebody has answered it. */
  asking = false
  title = ''
  loading = false
  destroyed = false
  /** How many files it has begun to save since its user touched it last. */
  downloads = 0
  /** Called with each process that draws a part of the page, before that loads. */
  entered = (_session: ProtocolSession) => {}
  /** Called when the main process works with the page. */
  used = () => {}

  readonly #host: PageHost | undefined
  readonly #world = new WorldLink(this.frames, (frame, message) => this.#hear(frame, message))
  #fixedTitle: string | undefined
  #crashed = false
  /** When it wanted a window, unless its user has touched it since. */
  #openedAt = -Infinity
  /** Settles when the next document will find everything that it should. */
  #prepared: Promise<void> | undefined
  #zoomRead: Promise<void> | undefined

  constructor(opening: Promise<OpenedPage>, session: StorageSession, bridge?: Promise<BridgeScript>, host?: PageHost) {
    super()
    this.session = session
    this.browser = session.browser()
    pages.add(this)
    this.#host = host
    this.opened = Promise.all([opening, bridge]).then(([page, script]) => this.#begin(page, script))
    this.opened.catch(() => this.gone())
    this.debugger = new ProtocolClient(this.opened, () => this.used())
    this.zoom = new PageZoom(this.opened, (on) => this.#world.speak('keysForBrowser', on))
    appEvents.emit('pageCreated', this)
  }

  get url(): string {
    return this.frames.main.url
  }
  get mainFrame(): PageFrame {
    return this.frames.main
  }
  get hasWindow(): boolean {
    return this.#host !== undefined
  }
  get canGoBack(): boolean {
    return this.history.at(-1) !== undefined
  }
  get canGoForward(): boolean {
    return this.history.at(1) !== undefined
  }
  get zoomFactor(): number {
    return this.zoom.factor
  }
  get zoomLevel(): number {
    return this.zoom.level
  }
  set zoomLevel(level: number) {
    this.zoom.level = level
  }

  async load(url: string): Promise<void> {
    // Windows of all partitions share the browser's storage, which private pages have no use for.
    if (this.#host && this.session.partition && /^https?:/i.test(url) && !this.session.answers(url))
      throw new Error(`A window of a partition shows private pages only, not ${url}`)
    const { session } = await this.opened
    this.used()
    const gone = new LoadError('net::ERR_FAILED', url)
    if (this.destroyed) throw gone
    await this.#unless(['rendererGone', 'destroyed'], gone, this.#navigate(session, url))
  }

  reload() {
    this.startedLoading()
    this.#tell('Page.reload')
  }

  back() {
    this.#go(-1)
  }

  forward() {
    this.#go(1)
  }

  mayClose(): Promise<boolean> {
    return this.departure.ask((url) => this.load(url))
  }

  close() {
    this.opened
      .then(async ({ session, targetId }) => {
        await (await this.browser).outliveWindow(targetId)
        session.session().tell('Target.closeTarget', { targetId })
      })
      .catch(() => undefined)
    this.gone()
  }

  async runScript<Value>(script: string, { userGesture = false } = {}): Promise<Value> {
    const { session } = await this.opened
    this.used()
    if (userGesture) this.#touched()
    const gone = new Error('The page has gone')
    if (this.#crashed) throw gone
    const evaluation = { expression: script, userGesture, awaitPromise: true, returnByValue: true }
    for (let attempt = 1; ; attempt += 1)
      try {
        const evaluated = session.send('Runtime.evaluate', evaluation)
        const { result, exceptionDetails } = await this.#unless(['rendererGone'], gone, evaluated)
        if (!exceptionDetails) return result.value
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      } catch (error) {
        // The page went on to another document meanwhile, and the script is meant for that one.
        const left = /context was destroyed|cannot find.*context|navigated or closed/i.test((error as Error).message)
        if (!left || attempt === 3 || this.destroyed) throw error
        await this.#idle()
      }
  }

  async capture(area?: Rectangle): Promise<Image> {
    const { session } = await this.opened
    this.used()
    const { data } = await session.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })
    const whole = imageFromPng(Buffer.from(data, 'base64'))
    if (!area) return whole
    // Asked for a part, the browser would move the page before the user's eyes.
    const { layoutViewport, cssLayoutViewport, cssVisualViewport } = await session.send('Page.getLayoutMetrics')
    return partOf(whole, area, layoutViewport.clientWidth / cssLayoutViewport.clientWidth / cssVisualViewport.zoom)
  }

  toggleDeveloperTools() {
    const toggle = async () => {
      const { session, targetId } = await this.opened
      const browser = session.session()
      const open = await browser.send('Target.getDevToolsTarget', { targetId })
      if (open.targetId) return await browser.send('Target.closeTarget', { targetId: open.targetId })
      const tools = await browser.send('Target.openDevTools', { targetId })
      // Every new window waits out of sight.
      await placeWindow(browser, tools.targetId, { x: 80, y: 80, width: 1100, height: 700 })
    }
    toggle().catch(() => undefined)
  }

  send(channel: string, ...values: unknown[]) {
    this.#world.speak('message', channel, values).catch(() => undefined)
  }

  interceptKeys<Choice extends string>(
    choose: (key: KeyPress) => Choice | undefined,
    act: (choice: Choice) => void,
    { afterPage = false } = {},
  ): Release {
    return this.#world.interceptKeys(choose, act, afterPage)
  }

  // ---- for the rest of the runtime

  /** The window's title, whatever the page says, until one of the page's own is let through. */
  keepTitle(title: string) {
    this.#fixedTitle = title
    this.#world.speak('title', title)
  }

  applyTheme() {
    const features = [{ name: 'prefers-color-scheme', value: identity.theme === 'system' ? '' : identity.theme }]
    this.#tell('Emulation.setEmulatedMedia', { features })
  }

  /** A function that runs in the runtime's own world of the main frame, now and in every later document. */
  extendWorld(name: string, extension: (tell: (...message: unknown[]) => void) => object) {
    this.#world.extend(name, extension)
  }

  /** Calls an operation of such an extension. */
  async callWorld(name: string, operation: string, ...values: unknown[]) {
    await this.#world.call(name, operation, values)
  }

  /** The disk path of a file object that an extension's operation answers, "" when there is none. */
  async filePath(name: string, operation: string, ...values: unknown[]): Promise<string> {
    return await this.#world.filePath(name, operation, values)
  }

  /** As in every browser, one touch is good for one window. */
  wantsWindow(url: string) {
    const now = performance.now()
    if (now < this.#openedAt + TOUCH_MS) return
    this.#openedAt = now
    this.emit('newWindow', { url })
  }

  startedLoading() {
    this.#crashed = false
    if (this.loading) return
    this.loading = true
    this.emit('loadStarted', undefined)
  }

  stoppedLoading() {
    this.departure.isUnderWay = false
    if (!this.loading) return
    this.loading = false
    this.emit('loadStopped', undefined)
  }

  crashed(status: string, exitCode: number) {
    this.#crashed = true
    const known: ExitReason[] = ['oom', 'killed', 'crashed']
    this.emit('rendererGone', { reason: known.find((reason) => reason === status) ?? 'abnormal-exit', exitCode })
    this.stoppedLoading()
  }

  gone() {
    if (this.destroyed) return
    this.destroyed = true
    this.loading = false
    pages.delete(this)
    this.emit('destroyed', undefined)
  }

  // ---- the page in the browser

  #begin(page: OpenedPage, bridge: BridgeScript | undefined): OpenedPage {
    const { session, targetId } = page
    this.frames.begin(targetId)
    if (identity.theme !== 'system') this.applyTheme()
    this.#follow(session, this.frames.main, bridge)
    this.on('navigated', ({ url }) => this.session.permissions.admit(this, url).catch(() => undefined))
    session.on('Inspector.detached', () => this.gone())
    watchDialogs(this, session, this.#host)
    // While the page starts it is costly, and hardly anybody has chosen a file yet.
    if (bridge) this.once('loadFinished', () => setTimeout(() => this.#prepareFilePaths(), FIRST_FILE_MS).unref())
    this.on('navigated', () => {
      this.#zoomRead = this.zoom.read().catch(() => undefined)
    })
    // A page that was never touched may not ask before it goes.
    if (this.#host) this.on('navigated', () => session.tell('Runtime.evaluate', { expression: '0', userGesture: true }))
    return page
  }

  /** Frames of other sites are drawn by processes, and reported by sessions, of their own. */
  #follow(session: ProtocolSession, root: PageFrame, bridge?: BridgeScript) {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const attached = session.session(sessionId)
      // Workers wait too, although there is nothing to prepare.
      if (targetInfo.type !== 'iframe') return attached.tell('Runtime.runIfWaitingForDebugger')
      this.#follow(attached, this.frames.attached(targetInfo.targetId, targetInfo.parentFrameId ?? root.id))
    })
    watchNavigation(this, session, root)
    watchConsole(this, session)
    this.entered(session)
    this.session.watch(this, session)
    const prepared = this.#world.enter(session, this.hasWindow, bridge)
    if (root.isMain) this.#prepared = prepared
    watchRequests(this, session, root, prepared)
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
    session.tell('Runtime.runIfWaitingForDebugger')
  }

  #hear(frame: PageFrame, [kind, ...message]: any[]) {
    const sender = { page: this, frame }
    if (kind === 'key' || kind === 'mouse') this.#touched()
    if (kind === 'call') {
      const [id, channel, values] = message
      answerCall(sender, channel, values)
        .then((value) => this.#world.speak('answer', id, undefined, value))
        .catch((error) => this.#world.speak('answer', id, error instanceof Error ? error.message : String(error)))
    } else if (kind === 'send') deliver(sender, message[0], message[1])
    else if (kind === 'files') this.#prepareFilePaths().finally(() => this.#world.speak('answer', message[0]))
    else if (kind === 'title') this.#changeTitle(message[0])
    else if (kind === 'painted') this.#host?.painted()
    else if (kind === 'focus') this.#host?.focused(message[0])
    else if (kind === 'key') this.emit('keyDown', message[0])
    else if (kind === 'mouse') this.emit('mouseDown', undefined)
    else if (kind === 'edit') this.#edit(message[0]).catch(() => undefined)
    else if (kind === 'record') this.#record(message[0])
    else if (kind === 'open') this.wantsWindow(message[0])
    else if (kind === 'view') this.#host?.viewInput(message)
    else if (kind === 'navigate') {
      const details = { url: message[0], mainFrame: frame.isMain, frame, initiator: frame, redirect: false }
      cancelled(details, (event) => this.emit('willNavigate', event))
    }
  }

  #touched() {
    this.#openedAt = -Infinity
    this.downloads = 0
  }

  /** The bridge finds the paths of files by stopping for a debugger. */
  async #prepareFilePaths() {
    const { session } = await this.opened
    await session.send('Debugger.enable').catch(() => undefined)
  }

  async #edit(editing: Editing) {
    const { session } = await this.opened
    await pressCommand(session, EDITING[editing], editing)
  }

  async #record({ id, mediaTypes }: { id: number; mediaTypes: ('audio' | 'video')[] }) {
    await this.#world.speak('recording', id, await this.session.permissions.admitRecording(this, mediaTypes))
  }

  #changeTitle(title: string) {
    const stays = cancelled({ title }, (event) => this.emit('titleChanged', event))
    if (!stays) this.title = title
    // In place of no title at all the window would show the page's address.
    if ((stays || !title) && this.#fixedTitle !== undefined) this.keepTitle(this.#fixedTitle)
  }

  async #navigate(session: ProtocolSession, url: string) {
    let finished = false
    this.startedLoading()
    this.session.permissions.admit(this, url).catch(() => undefined)
    const address = toBrowser(url)
    // What is requested waits for this by itself, and has then been on its way already.
    if (!address.startsWith('http')) await this.#prepared
    const { errorText } = await session.send('Page.navigate', { url: address })
    const release = this.once('loadFinished', () => {
      finished = true
    })
    // A load that a newer one has overtaken ends with that one, and one that failed with the browser's page about it.
    await this.#idle()
    release()
    await this.history.isRead
    await this.#zoomRead
    // A crash ends the load too, a moment before anyone is told of the crash.
    if (!finished) await session.send('Runtime.evaluate', { expression: '0' }).catch(() => undefined)
    if (errorText && loadFailure(errorText).code !== ABORTED) throw new LoadError(errorText, url)
  }

  /** The browser keeps silent about what it was asked of a page that dies meanwhile. */
  async #unless<Value>(ends: ('rendererGone' | 'destroyed')[], gone: Error, work: Promise<Value>): Promise<Value> {
    const { promise, reject } = Promise.withResolvers<never>()
    const releases = ends.map((event) => this.once(event, () => reject(gone)))
    try {
      return await Promise.race([work, promise])
    } finally {
      for (const release of releases) release()
    }
  }

  #go(steps: -1 | 1) {
    const document = this.history.at(steps)
    if (!document) return
    this.startedLoading()
    this.#tell('Page.navigateToHistoryEntry', { entryId: document.id })
  }

  #tell(method: string, params?: Record<string, unknown>) {
    this.opened.then(({ session }) => session.tell(method, params)).catch(() => undefined)
  }

  #idle(): Promise<void> {
    return this.loading ? new Promise((resolve) => this.once('loadStopped', () => resolve())) : Promise.resolve()
  }
}
