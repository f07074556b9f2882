import type { Cookie, Image, MenuItem, MessageSender, Notice, Page, Release, Tray, Window } from 'desktop-webview'
import { app, channels, createTray, createWindow, showNotification } from 'desktop-webview'
import { VELQUARIN_AUTH_TRANSPORT_LOGS } from 'kvr-plugin-velquarin-provider/contracts'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { builtModule } from '../common/package-paths.ts'
import { Releases } from '../common/releases.ts'
import { isTrustedSender } from '../common/trusted-sender.ts'
import type { DesktopTrayConversationAction } from '../conversations/tray-conversations-contract.ts'
import { TRAY_CONVERSATIONS_ACTION } from '../conversations/tray-conversations-contract.ts'
import { formatDesktopExitCode } from '../diagnostics/exit-code.ts'
import type { RecordInteraction } from '../diagnostics/interaction-log.ts'
import type { DesktopIncident } from '../diagnostics/reports/exception-reporter.ts'
import { RENDERER_BOOT_TIMEOUT_MS } from '../health/healthy-start.ts'
import type { RendererBootReport } from '../health/renderer-boot-contract.ts'
import { RendererStartupLog } from '../health/renderer-startup-log.ts'
import type { WindowIncidents } from '../health/window-incidents.ts'
import { installWindowIncidents } from '../health/window-incidents.ts'
import { installWindowInteraction } from '../health/window-interaction.ts'
import { systemPermissions } from '../system/system-permissions.ts'
import { AttentionMark } from './attention-mark.ts'
import type { WindowBridgeOptions } from './bridge-channels.ts'
import { answerWindowBridge } from './bridge-channels.ts'
import { asksToQuit } from './missing-tray.ts'
import { applicationNeedsReveal, revealApplication } from './native-page.ts'
import { guardNavigation } from './navigation-guard.ts'
import type { DesktopPlatformStrategy } from './platform-strategy.ts'
import type { DesktopShellSpec } from './shell-spec.ts'
import { loadImage, trayImage } from './tray-image.ts'
import { handleWindowKeys } from './window-keys.ts'
import { desktopWindowOptions } from './window-options.ts'

export interface DesktopShellGenerationOptions {
  spec: DesktopShellSpec
  strategy: DesktopPlatformStrategy
  isQuitting(): boolean
  /** The user wants the application to end. */
  quit(): void
  buildTrayTemplate(): MenuItem[]
  buildApplicationMenuItems(): MenuItem[]
  bridge: Omit<WindowBridgeOptions, 'origin' | 'showWindow' | 'logError'>
  /** Hears of what the user can't use. Without it the window is not watched. */
  captureIncident?(incident: DesktopIncident): void
  recordInteraction?: RecordInteraction
  /** The start, which waits for the page's report, fails with the cause, if there is one, and not by the deadline. */
  stopRendererBootMonitoring(cause?: unknown): void
  failRendererBoot(detail: string): void
  logError(text: string): void
}

const desktopBridgeScriptPath = builtModule('window-bridge')

const ABORTED = -3
/** A window that goes with its browser loses the keyboard at most this long before anybody hears of it. */
const VANISHING_MS = 1000
const AUTH_TRANSPORT_LOGS: readonly string[] = Object.values(VELQUARIN_AUTH_TRANSPORT_LOGS)

/** Everything native of one host generation: the main window, its guards and the tray icon. */
export class DesktopShellGeneration {
  readonly #options: DesktopShellGenerationOptions
  readonly #startupLog: RendererStartupLog
  readonly #releases = new Releases('native shell')
  /** Of the window that is open, which may be followed by another one. */
  readonly #windowReleases = new Releases('main window')
  /** Ends the wait for the first page, however long that still loads. */
  readonly #firstPage = Promise.withResolvers<void>()
  #window: Window | undefined
  #incidents: WindowIncidents | undefined
  #attention: AttentionMark | undefined
  #tray: Tray | undefined
  #mounted = false
  #reopening = false
  /** How the window appears when its page has been painted. */
  #appearance: 'in front' | 'behind others' | 'minimized' | 'in the tray' = 'in front'
  #blurredAt = 0
  #hasOfferedToQuit = false
  /** It has died, or stopped answering, and nothing that the user does in the window would bring it back. */
  #pageLost = false
  /** Chosen in the tray while no page could hear of it. */
  #choice: DesktopTrayConversationAction | undefined

  constructor(options: DesktopShellGenerationOptions) {
    this.#options = options
    this.#startupLog = new RendererStartupLog((text) => options.logError(text))
    this.#firstPage.promise.catch(() => undefined)
  }

  /** The window that is there, if any, for what is shown in it or beside it. */
  get mainWindow(): Window | undefined {
    return this.#window?.destroyed ? undefined : this.#window
  }

  /** Settles when the first page runs and the tray is there. */
  async mount(): Promise<void> {
    if (this.#mounted || this.#window) throw new Error('kvr-plugin-desktop: native shell generation is already mounted')
    const { spec, strategy } = this.#options
    const icon = loadImage(spec.iconPath, 'application icon')
    strategy.configureApplication(icon, spec.productName, () => this.#options.buildApplicationMenuItems())
    this.#releases.add(() => this.#windowReleases.all())
    try {
      await Promise.race([this.#openWindow(icon), this.#firstPage.promise])
      this.#showTray()
      this.#mounted = true
    } catch (cause) {
      this.#options.stopRendererBootMonitoring(cause)
      await this.release().catch(() => undefined)
      throw cause
    }
  }

  /** The page says that it runs. One slow picture in it must not fail the start. */
  acceptPage(): void {
    this.#firstPage.resolve()
    if (this.#choice) this.mainWindow?.page.send(TRAY_CONVERSATIONS_ACTION, this.#choice)
    this.#choice = undefined
  }

  /** Lets a mount fail whose page never finishes loading. */
  giveUpLoading(): void {
    this.#firstPage.reject(new Error('kvr-plugin-desktop: the main window was given up while it loaded'))
  }

  show(): void {
    const { mainWindow } = this
    this.#appearance = 'in front'
    if (!mainWindow || (this.#pageLost && this.#mounted)) {
      this.#reopen().catch((error) => this.#tellNotOpened(error))
      return
    }
    this.#attention?.clear()
    revealApplication(mainWindow)
  }

  /** The window has gone with its browser, and comes back as the user had it. Fails when it can't. */
  async restore(): Promise<void> {
    if (this.#appearance !== 'in the tray') {
      const wasInFront = performance.now() - this.#blurredAt < VANISHING_MS
      this.#appearance = this.#window?.minimized ? 'minimized' : wasInFront ? 'in front' : 'behind others'
    }
    await this.#reopen()
  }

  /** Whether the user is somewhere else, so that there is a point in asking for attention. The window may be gone. */
  canPresentAttention(): boolean {
    return !this.mainWindow?.focused
  }

  requestAttention(): void {
    if (this.canPresentAttention()) this.#attention?.raise()
  }

  notifyAttention(notice: Notice): void {
    if (!this.canPresentAttention()) return
    this.requestAttention()
    showNotification(notice, () => this.show())
  }

  dispatchTrayConversationAction(action: DesktopTrayConversationAction): void {
    const page = this.#pageLost ? undefined : this.mainWindow?.page
    this.show()
    if (page) page.send(TRAY_CONVERSATIONS_ACTION, action)
    else this.#choice = action
  }

  /** Whether the page has started well is known: what it writes from now on is its own affair. */
  finishBootDiagnostics(report: RendererBootReport): void {
    this.#startupLog.stop()
    this.#incidents?.boot(report)
  }

  refreshTrayMenu(): void {
    this.#tray?.setMenu(this.#options.buildTrayTemplate())
  }

  /** Attempts every step; what fails is tried again by the next release. */
  async release(): Promise<void> {
    this.#mounted = false
    this.#options.stopRendererBootMonitoring()
    try {
      await this.#releases.all()
    } catch (cause) {
      const failures = (cause as AggregateError).errors.flatMap((error) => error.errors ?? error)
      for (const failure of failures)
        this.#options.logError(`kvr-plugin-desktop: native shell cleanup failed: ${messageOf(failure)}`)
      throw new AggregateError(failures, 'kvr-plugin-desktop: native shell cleanup failed')
    }
  }

  /** Shows itself as soon as its page has been painted. */
  async #openWindow(icon: Image): Promise<void> {
    const { spec, strategy } = this.#options
    const window = createWindow(desktopWindowOptions(spec, icon, strategy.platform, desktopBridgeScriptPath))
    this.#window = window
    this.#pageLost = false
    this.#windowReleases.add(() => {
      if (!window.destroyed) window.destroy()
      this.#window = undefined
    })
    this.#furnish(window)
    await this.#load(window.page)
  }

  #appear(window: Window): void {
    const appearance = this.#appearance
    if (appearance === 'in front') this.show()
    // Whatever the user is typing into keeps the keyboard.
    else if (appearance !== 'in the tray') window.showInactive()
    if (appearance === 'minimized') window.minimize()
  }

  /**
   * A user who looks for the window finds it working. One whose page has died can't be kept from closing, too. Fails
   * when there is no browser for another one.
   */
  async #reopen(): Promise<void> {
    if (!this.#mounted || this.#reopening) return
    this.#reopening = true
    try {
      await this.#windowReleases.all().finally(() => {
        this.#reopening = false
      })
      if (this.#mounted) await this.#openWindow(loadImage(this.#options.spec.iconPath, 'application icon'))
    } catch (error) {
      if (!this.#mounted) return
      // Its browser has ended once more, of which everybody hears as of the first end.
      if ((error as Error).name !== 'LoadError') throw error
      this.#tellNotOpened(error)
    }
  }

  #tellNotOpened(error: unknown): void {
    this.#options.logError(`kvr-plugin-desktop: the window could not be opened again: ${messageOf(error)}`)
  }

  /** What works around the page from its first moment on. Each part answers how to take it away. */
  #furnish(window: Window): void {
    const { spec, strategy, logError } = this.#options
    const { origin } = new URL(spec.url)
    const { platform } = strategy
    window.accessibleTitle = spec.windowTitle
    const attention = new AttentionMark(window, platform)
    this.#attention = attention
    const parts: Release[] = [
      systemPermissions.bind(window.page.session, window.page, origin),
      ...this.#watchUse(window, origin),
      ...this.#followWindow(window),
      ...this.#watchPage(window.page),
      ...this.#keepAdmission(window.page),
      ...answerWindowBridge(window, { ...this.#options.bridge, origin, logError, showWindow: () => this.show() }),
      ...guardNavigation(window.page, spec.url, logError),
      ...handleWindowKeys(window.page, platform, () => this.#options.quit()),
      () => attention.clear(),
    ]
    for (const part of parts) this.#windowReleases.add(part)
  }

  /** Whether the user can use the window. */
  #watchUse(window: Window, origin: string): Release[] {
    const { captureIncident: capture, recordInteraction: record, isQuitting } = this.#options
    if (!capture) return []
    const startupMs = RENDERER_BOOT_TIMEOUT_MS
    const { monitor, dispose } = installWindowIncidents(window, { channels, origin, capture, startupMs, isQuitting })
    this.#incidents = monitor
    if (!record) return [dispose]
    const isTrusted = (sender: MessageSender) => isTrustedSender(sender, window.page, origin)
    return [dispose, installWindowInteraction(window, { channels, isTrusted, record })]
  }

  #followWindow(window: Window): Release[] {
    const pageIsLost = (lost: boolean) => () => {
      this.#pageLost = lost
    }
    return [
      app.on('activated', () => {
        if (applicationNeedsReveal(window)) this.show()
      }),
      window.on('close', (event) => {
        // The application goes on in the tray, and the next start shows this window again.
        if (this.#options.isQuitting()) return
        event.cancel()
        this.#appearance = 'in the tray'
        window.hide()
        void this.#offerToQuit()
      }),
      window.on('focus', () => this.#attention?.clear()),
      window.on('blur', () => {
        this.#blurredAt = performance.now()
      }),
      window.once('readyToShow', () => this.#appear(window)),
      window.page.on('titleChanged', (event) => event.cancel()),
      window.page.on('rendererGone', pageIsLost(true)),
      window.page.on('loadStarted', pageIsLost(false)),
      window.on('unresponsive', pageIsLost(true)),
      window.on('responsive', pageIsLost(false)),
    ]
  }

  /** Once: whoever has chosen knows. */
  async #offerToQuit(): Promise<void> {
    const tray = this.#tray
    const options = this.#options
    if (this.#hasOfferedToQuit || !tray || (await tray.isShown())) return
    this.#hasOfferedToQuit = true
    const locale = options.spec.readLocalePreference() ?? desktopLocaleFromLanguageTag(app.locale)
    if (await asksToQuit(locale, options.spec.productName)) options.quit()
  }

  #watchPage(page: Page): Release[] {
    const { failRendererBoot, logError } = this.#options
    return [
      page.on('console', ({ level, text }) => {
        this.#startupLog.append(level, text)
        if (AUTH_TRANSPORT_LOGS.includes(text)) logError(`${new Date().toISOString()} ${text}`)
      }),
      page.on('loadFailed', ({ code, description, mainFrame }) => {
        // A frame goes elsewhere, or is kept from it.
        if (code === ABORTED && !mainFrame) return
        logError(`kvr-plugin-desktop: renderer failed to load (${code}: ${description})`)
        if (mainFrame && code !== ABORTED)
          failRendererBoot(`renderer main frame failed to load (${code}: ${description})`)
      }),
      page.on('rendererGone', ({ reason, exitCode }) => {
        const detail = `renderer process gone (reason: ${reason}, exitCode: ${formatDesktopExitCode(exitCode)})`
        logError(`kvr-plugin-desktop: ${detail}`)
        failRendererBoot(detail)
      }),
    ]
  }

  /** The cookie that lets the page in dies with one of the browser's processes, which the browser only replaces. */
  #keepAdmission(page: Page): Release[] {
    const { spec, logError } = this.#options
    let cookies: Cookie[] = []
    const remember = async () => {
      cookies = await page.session.cookies(spec.url)
    }
    const restore = async () => {
      for (const cookie of cookies) await page.session.setCookie(cookie)
    }
    const failed = (error: unknown) =>
      logError(`kvr-plugin-desktop: the page can't be kept connected: ${messageOf(error)}`)
    return [
      page.once('loadFinished', () => void remember().catch(failed)),
      app.on('childGone', ({ type }) => {
        if (type === 'Utility') restore().catch(failed)
      }),
    ]
  }

  async #load(page: Page): Promise<void> {
    try {
      await page.load(this.#options.spec.url)
    } catch (error) {
      // The address holds the launch token, and a failed start is logged in several places.
      const text = maskSecrets(messageOf(error))
      throw text === messageOf(error) ? error : Object.assign(new Error(text), { name: (error as Error).name })
    }
  }

  #showTray(): void {
    const { spec } = this.#options
    const tray = createTray(trayImage(spec.trayIcons.bluePath))
    this.#tray = tray
    this.#releases.add(() => {
      tray.destroy()
      this.#tray = undefined
    })
    tray.setToolTip(spec.productName)
    this.refreshTrayMenu()
    this.#releases.add(tray.on('click', () => this.show()))
  }
}
