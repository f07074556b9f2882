import type { Cancellable, MenuItem, Tray, Window } from 'desktop-webview'
import { app, createTray, createWindow, imageFromFile, openExternal } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import { formatDesktopExitCode } from '../diagnostics/exit-code.ts'
import { RendererStartupLog } from '../diagnostics/renderer-startup-log.ts'
import { applicationNeedsReveal, revealApplication } from './native-page.ts'
import type { DesktopShellSpec } from './shell-spec.ts'

export interface DesktopShellGenerationOptions {
  spec: DesktopShellSpec
  platform: 'win32' | 'darwin' | 'linux'
  isQuitting(): boolean
  buildTrayTemplate(): MenuItem[]
  abortRendererBootMonitoring(cause: unknown): void
  failRendererBoot(detail: string): void
  logError(text: string): void
}

const TRAY_DENSITIES = [1.25, 1.5, 2, 3, 4]
const EXTERNAL_SCHEMES = new Set(['https:', 'http:', 'mailto:'])
const MAX_ZOOM_LEVEL = 4
const ABORTED = -3

/** Everything native of one host generation: the main window, its guards and the tray icon. */
export class DesktopShellGeneration {
  private readonly options: DesktopShellGenerationOptions
  private readonly startupLog: RendererStartupLog
  private window: Window | undefined
  private tray: Tray | undefined
  private mounted = false
  /** Undone from the last to the first; what fails stays for the next release. */
  private cleanups: (() => void)[] = []

  constructor(options: DesktopShellGenerationOptions) {
    this.options = options
    this.startupLog = new RendererStartupLog((text) => options.logError(text))
  }

  /** Settles when the first page has loaded and the tray is there. */
  async mount(): Promise<void> {
    if (this.mounted || this.window) throw new Error('kvr-plugin-desktop: native shell generation is already mounted')
    const { spec } = this.options
    const icon = loadImage(spec.iconPath, 'application icon')
    const window = createWindow({
      title: this.options.platform === 'win32' ? spec.windowTitle : '',
      width: spec.width,
      height: spec.height,
      minWidth: spec.minWidth,
      minHeight: spec.minHeight,
      icon,
    })
    this.window = window
    try {
      window.accessibleTitle = spec.windowTitle
      this.listen(window)
      await window.page.load(spec.url).catch((error) => {
        // The address holds the launch token, and a failed start is logged in several places.
        const text = maskSecrets(messageOf(error))
        throw text === messageOf(error) ? error : new Error(text)
      })
      this.tray = createTray(this.trayImage())
      this.tray.setToolTip(spec.productName)
      this.refreshTrayMenu()
      this.cleanups.push(this.tray.on('click', () => this.show()))
      this.mounted = true
    } catch (cause) {
      // Whoever waits for the page's report fails with the same cause, instead of by the deadline.
      this.options.abortRendererBootMonitoring(cause)
      await this.release()
      throw cause
    }
  }

  show(): void {
    if (this.window && !this.window.destroyed) revealApplication(this.window)
  }

  /** Lets a mount fail whose page never finishes loading. */
  giveUpLoading(): void {
    if (!this.mounted) this.window?.destroy()
  }

  /** Whether the page has started well is known: what it writes from now on is its own affair. */
  finishBootDiagnostics(): void {
    this.startupLog.stop()
  }

  refreshTrayMenu(): void {
    this.tray?.setMenu(this.options.buildTrayTemplate())
  }

  /** Attempts every step; what fails is tried again by the next release. */
  async release(): Promise<void> {
    const failures: unknown[] = []
    const attempt = (step: () => unknown): boolean => {
      try {
        step()
        return true
      } catch (error) {
        this.options.logError(`kvr-plugin-desktop: native shell cleanup failed: ${messageOf(error)}`)
        failures.push(error)
        return false
      }
    }
    const { tray, window } = this
    this.cleanups = this.cleanups
      .toReversed()
      .filter((cleanup) => !attempt(cleanup))
      .toReversed()
    if (tray && attempt(() => tray.destroy())) this.tray = undefined
    if (window && attempt(() => window.destroyed || window.destroy())) this.window = undefined
    if (failures.length) throw new AggregateError(failures, 'kvr-plugin-desktop: native shell cleanup failed')
    this.mounted = false
  }

  private listen(window: Window): void {
    const { page } = window
    const { spec, failRendererBoot, logError } = this.options
    const trustedOrigin = new URL(spec.url).origin
    this.cleanups.push(
      app.on('activated', () => {
        if (applicationNeedsReveal(window)) this.show()
      }),
      window.on('close', (event) => {
        // The application goes on in the tray, and the next start shows this window again.
        if (this.options.isQuitting()) return
        event.cancel()
        window.hide()
      }),
      window.once('readyToShow', () => this.show()),
      page.on('titleChanged', (event: Cancellable) => event.cancel()),
      page.on('willNavigate', (event) => {
        if (event.mainFrame && originOf(event.url) !== trustedOrigin) event.cancel()
      }),
      page.on('console', ({ level, text }) => this.startupLog.append(level, text)),
      page.on('newWindow', ({ url }) => this.openOutside(url)),
      page.on('loadFailed', ({ code, description, mainFrame }) => {
        logError(`kvr-plugin-desktop: renderer failed to load (${code}: ${description})`)
        if (mainFrame && code !== ABORTED)
          failRendererBoot(`renderer main frame failed to load (${code}: ${description})`)
      }),
      page.on('rendererGone', ({ reason, exitCode }) => {
        const detail = `renderer process gone (reason: ${reason}, exitCode: ${formatDesktopExitCode(exitCode)})`
        logError(`kvr-plugin-desktop: ${detail}`)
        failRendererBoot(detail)
      }),
      page.interceptKeys(this.options.platform === 'darwin' ? zoomKey : windowKey, (action) => {
        if (action === 'tools') page.toggleDeveloperTools()
        else if (action === 'reset') page.zoomLevel = 0
        else page.zoomLevel = clampZoom(page.zoomLevel + (action === 'in' ? 1 : -1))
      }),
    )
  }

  /** The page never gets a window of its own; what a browser or mail program can open goes there. */
  private openOutside(url: string): void {
    if (!URL.canParse(url) || !EXTERNAL_SCHEMES.has(new URL(url).protocol)) return
    openExternal(url).catch((error) =>
      this.options.logError(`kvr-plugin-desktop: failed to open external link: ${messageOf(error)}`),
    )
  }

  private trayImage() {
    const { bluePath } = this.options.spec.trayIcons
    const image = loadImage(bluePath, 'tray icon')
    for (const scale of TRAY_DENSITIES) {
      image.addRepresentation(scale, loadImage(bluePath.replace(/\.png$/, `@${scale}x.png`), 'tray icon'))
    }
    return image
  }
}

function loadImage(path: string, what: string) {
  const image = imageFromFile(path)
  if (image.isEmpty) throw new Error(`kvr-plugin-desktop: failed to load ${what} ${path}`)
  return image
}

function originOf(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).origin : undefined
}

function clampZoom(level: number): number {
  return Math.max(-MAX_ZOOM_LEVEL, Math.min(MAX_ZOOM_LEVEL, level))
}

interface Key {
  key: string
  control: boolean
  shift: boolean
  alt: boolean
  meta: boolean
}

// Both run inside the page and may use nothing but their argument.
function zoomKey({ key, control, alt, meta }: Key): 'in' | 'out' | 'reset' | undefined {
  if ((!control && !meta) || alt) return undefined
  if (key === '+' || key === '=') return 'in'
  if (key === '-' || key === '_') return 'out'
  return key === '0' ? 'reset' : undefined
}

function windowKey({ key, control, shift, alt, meta }: Key): 'in' | 'out' | 'reset' | 'tools' | undefined {
  if (!alt && !meta && ((key === 'F12' && !control && !shift) || (control && shift && key.toLowerCase() === 'i')))
    return 'tools'
  if ((!control && !meta) || alt) return undefined
  if (key === '+' || key === '=') return 'in'
  if (key === '-' || key === '_') return 'out'
  return key === '0' ? 'reset' : undefined
}
