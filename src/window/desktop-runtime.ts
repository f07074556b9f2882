import { spawn } from 'node:child_process'
import { app, showErrorBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { builtModule } from '../common/package-paths.ts'
import { desktopProductVersion } from '../common/product-version.ts'
import { packagedDependencyPath } from '../packages/archive-paths.ts'
import { desktopInstallRecoveryStatePath } from '../recovery/install-recovery.ts'
import { desktopTerminalStateDirectory, openDesktopTerminal } from '../terminal/desktop-terminal.ts'
import type { ProfileCreateWindowOptions } from './profile-create-window.ts'
import { ProfileCreateWindow } from './profile-create-window.ts'
import type { FailedRendererBootReport, RendererBootReport } from './renderer-boot-contract.ts'
import type { RendererBootVerdict, RendererFailureReason } from './renderer-health.ts'
import { DesktopRendererHealthGate } from './renderer-health.ts'
import { DesktopShellGeneration } from './shell-generation.ts'
import type { DesktopShellSpec } from './shell-spec.ts'
import type { DesktopTrayItem } from './tray-menu.ts'
import { DesktopMenus } from './tray-menu.ts'

const RENDERER_BOOT_TIMEOUT_MS = 30_000

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Absent when the host runs without the desktop. */
    desktopRuntime: DesktopRuntime
  }
}

interface DesktopTerminalProfile {
  profileName: string
  profileDir: string
  homeDir: string
}

export interface DesktopRuntimeOptions {
  /** Relaunches the application once and shuts down in order. */
  restart(): Promise<void>
  logger: { error(text: string): void }
  quit(code: number): void
}

/** The one desktop capability of the process: everything native that plugins of the host may touch. */
export class DesktopRuntime {
  readonly platform = process.platform as 'win32' | 'darwin' | 'linux'

  private readonly options: DesktopRuntimeOptions
  private readonly menus: DesktopMenus
  private currentLocale: DesktopLocale = 'en'
  private scheduled: DesktopShellSpec | undefined
  private generation: DesktopShellGeneration | undefined
  private mountTask: Promise<void> | undefined
  private healthGate: DesktopRendererHealthGate | undefined
  private terminalProfile: DesktopTerminalProfile | undefined
  private profileCreateWindow: ProfileCreateWindow | undefined
  private quitting = false

  constructor(options: DesktopRuntimeOptions) {
    this.options = options
    this.menus = new DesktopMenus((text) => options.logger.error(text))
  }

  get locale(): DesktopLocale {
    return this.currentLocale
  }

  get rendererBootFailureReason(): RendererFailureReason | undefined {
    return this.healthGate?.failureReason
  }

  /** Registers the one shell of this host generation. The answer takes it away, and may be called again when that failed. */
  schedule(spec: DesktopShellSpec): () => Promise<void> {
    if (this.scheduled || this.mountTask)
      throw new Error('kvr-plugin-desktop: a native shell generation is already registered')
    this.scheduled = spec
    let done = false
    return async () => {
      if (done) return
      const mountFailure = await this.mountTask?.then(
        () => undefined,
        (error) => ({ error }),
      )
      this.stopRendererBootMonitoring()
      try {
        this.profileCreateWindow?.close()
        this.profileCreateWindow = undefined
        await this.generation?.release()
      } catch (error) {
        this.options.logger.error(`kvr-plugin-desktop: shell disposal failed: ${messageOf(error)}`)
        throw new AggregateError([error], 'kvr-plugin-desktop: shell disposal failed')
      }
      done = true
      this.generation = undefined
      this.mountTask = undefined
      this.scheduled = undefined
      if (mountFailure) throw mountFailure.error
    }
  }

  /** Builds and shows the scheduled shell; every later call shares the first one's task. */
  mountScheduled(): Promise<void> {
    const spec = this.scheduled
    if (!spec) return Promise.reject(new Error('kvr-plugin-desktop: the Ravlin shell plugin did not register a window'))
    this.mountTask ??= this.mount(spec)
    return this.mountTask
  }

  async beginRendererBootMonitoring(
    options: { commitHealthy(): Promise<void> },
    timeoutMs = RENDERER_BOOT_TIMEOUT_MS,
  ): Promise<RendererBootVerdict> {
    if (this.healthGate) throw new Error('kvr-plugin-desktop: renderer boot monitoring already started')
    this.healthGate = new DesktopRendererHealthGate(options)
    const verdict = await this.healthGate.begin(timeoutMs)
    this.generation?.finishBootDiagnostics()
    if (verdict.report.status === 'failed') this.handleFailedBoot(verdict.report)
    return verdict
  }

  reportRendererBoot(report: RendererBootReport): void {
    this.healthGate?.report(report)
  }

  stopRendererBootMonitoring(): void {
    this.healthGate?.stop()
  }

  show(): void {
    this.generation?.show()
  }

  /** Without a preference the application's own language decides. */
  setLocalePreference(preference: DesktopLocale | undefined): void {
    const locale = preference ?? desktopLocaleFromLanguageTag(app.locale)
    if (locale === this.currentLocale) return
    this.currentLocale = locale
    this.rebuildMenus()
  }

  registerTrayItem(item: DesktopTrayItem): { refresh(): void; dispose(): void } {
    const remove = this.menus.add(item)
    this.rebuildMenus()
    let live = true
    return {
      refresh: () => {
        if (live) this.rebuildMenus()
      },
      dispose: () => {
        if (!live) return
        live = false
        remove()
        this.rebuildMenus()
      },
    }
  }

  configureTerminal(profile: DesktopTerminalProfile): void {
    if (this.terminalProfile) throw new Error('kvr-plugin-desktop: terminal profile is already configured')
    this.terminalProfile = { ...profile }
  }

  /** Opens the system's terminal for the running profile. A failure is shown, never thrown. */
  openTerminal(): void {
    try {
      if (!this.terminalProfile) throw new Error('kvr-plugin-desktop: terminal profile is not configured')
      const userData = app.path('userData')
      openDesktopTerminal({
        ...this.terminalProfile,
        platform: this.platform,
        appExecutable: app.executable,
        kvrBootstrapPath: builtModule('desktop-cli'),
        pnpmBinPath: packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs'),
        runtimeVersion: app.version,
        productVersion: desktopProductVersion(),
        installRecoveryStatePath: desktopInstallRecoveryStatePath(userData),
        stateDir: desktopTerminalStateDirectory(userData, this.terminalProfile.profileName),
        spawn,
        onLaunchError: (error) => this.reportTerminalLaunchError(error),
      })
    } catch (error) {
      this.reportTerminalLaunchError(error)
    }
  }

  /** The first caller of a host generation says what happens to the name; later ones bring the same window back. */
  openProfileCreateWindow({ onSubmit }: Pick<ProfileCreateWindowOptions, 'onSubmit'>): void {
    this.profileCreateWindow ??= new ProfileCreateWindow({ onSubmit, locale: this.currentLocale })
    this.profileCreateWindow.open()
  }

  async requestRestart(): Promise<void> {
    await this.options.restart()
  }

  requestQuit(code: number): void {
    this.options.quit(code)
  }

  /** From now on closing the window really closes it. True would mean that an updater owns the exit. */
  prepareToQuit(): boolean {
    this.quitting = true
    this.stopRendererBootMonitoring()
    return false
  }

  private async mount(spec: DesktopShellSpec): Promise<void> {
    this.setLocalePreference(spec.readLocalePreference())
    this.generation = new DesktopShellGeneration({
      spec,
      platform: this.platform,
      isQuitting: () => this.quitting,
      buildTrayTemplate: () =>
        this.menus.tray(this.currentLocale, {
          productName: spec.productName,
          show: () => this.show(),
          quit: () => spec.requestQuit(0),
        }),
      abortRendererBootMonitoring: (cause) => this.healthGate?.stop(cause),
      failRendererBoot: (detail) => this.healthGate?.fail('renderer-failed', detail),
      logError: (text) => this.options.logger.error(text),
    })
    await this.generation.mount()
    this.healthGate?.acceptNativeMount()
  }

  private handleFailedBoot({ plugins, error, failures = [] }: FailedRendererBootReport): void {
    const names = plugins.join(', ') || 'Unknown client plugin'
    this.options.logger.error(
      `kvr-plugin-desktop: renderer boot failed (inactive entries, not confirmed culprits: ${names}): ${error ?? 'The client Loader did not provide an error message.'}`,
    )
    for (const { id, message } of failures) this.options.logger.error(`renderer module ${id}: ${message}`)
    this.generation?.giveUpLoading()
  }

  private reportTerminalLaunchError(cause: unknown): void {
    const { logger } = this.options
    logger.error(`kvr-plugin-desktop: failed to open terminal: ${messageOf(cause)}`)
    showErrorBox('Unable to Open KVR Terminal', messageOf(cause)).catch((error) =>
      logger.error(`kvr-plugin-desktop: failed to show terminal error: ${messageOf(error)}`),
    )
  }

  private rebuildMenus(): void {
    this.generation?.refreshTrayMenu()
  }
}
