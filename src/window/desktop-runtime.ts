import type { Cookie, MessageBoxOptions, Notice, Release, Window } from 'desktop-webview'
import {
  app,
  beep,
  defaultApplicationPath,
  session,
  showMessageBox,
  showNotification,
  showOpenDialog,
  theme,
} from 'desktop-webview'
import { DesktopAgentBrowserRuntime } from '../browser/agent-browser.ts'
import { DesktopBrowserManager } from '../browser/operator-browser.ts'
import type { TabwrightBootstrap } from '../browser/tabwright/browser-bootstrap-desktop.ts'
import { createDesktopTabwrightBootstrap } from '../browser/tabwright/browser-bootstrap-desktop.ts'
import { createTabwrightRuntime, resolveTabwrightCommand } from '../browser/tabwright/tabwright.ts'
import { tabwrightNotices } from '../browser/tabwright/tabwright-notices.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { desktopLocaleFromLanguageTag, desktopTrayLabel } from '../common/native-texts.ts'
import { parseDesktopTrayConversationSnapshot } from '../conversations/tray-conversations.ts'
import type { DesktopTrayConversation } from '../conversations/tray-conversations-contract.ts'
import type { NativeDialog, RecordInteraction } from '../diagnostics/interaction-log.ts'
import { trackNativeDialog } from '../diagnostics/interaction-log.ts'
import type { DesktopIncident } from '../diagnostics/reports/exception-reporter.ts'
import { DesktopFolderOpenQueue } from '../folders/folder-open-queue.ts'
import type { WindowsVolumeQuery } from '../folders/windows-volume.ts'
import type { PickedDirectory } from '../folders/workspace-admission.ts'
import { DesktopWorkspaceAdmission } from '../folders/workspace-admission.ts'
import type { RendererBootVerdict, RendererFailureReason } from '../health/healthy-start.ts'
import { DesktopRendererHealthGate, RENDERER_BOOT_TIMEOUT_MS } from '../health/healthy-start.ts'
import type { FailedRendererBootReport, RendererBootReport } from '../health/renderer-boot-contract.ts'
import { DesktopUpdateAdapter } from '../updates/update-adapter.ts'
import { exportDiagnosticsForUser } from './diagnostics-export.ts'
import type { DesktopAttentionOutcome, DesktopAttentionRequest } from './notification-window.ts'
import { DesktopAttentionWindow } from './notification-window.ts'
import type { DesktopPlatformStrategy } from './platform-strategy.ts'
import { desktopPlatformStrategy } from './platform-strategy.ts'
import type { ProfileCreateWindowOptions } from './profile-create-window.ts'
import { ProfileCreateWindow } from './profile-create-window.ts'
import type { DesktopTerminalProfile } from './profile-terminal.ts'
import { ProfileTerminal } from './profile-terminal.ts'
import { ScheduledShell } from './scheduled-shell.ts'
import { DesktopShellGeneration } from './shell-generation.ts'
import type { DesktopShellSpec } from './shell-spec.ts'
import type { DesktopTrayItem } from './tray-menu.ts'
import { DesktopMenus } from './tray-menu.ts'
import { findUnfinishedBrowsing } from './unfinished-browsing.ts'
import type { FindUnfinished, Interruption } from './unfinished-work.ts'
import { UnfinishedWork } from './unfinished-work.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Absent when the host runs without the desktop. */
    desktopRuntime: DesktopRuntime
  }
}

export interface DesktopRuntimeOptions {
  /** Relaunches the application once and shuts down in order. */
  restart(): Promise<void>
  logger: { error(text: string): void }
  quit(code: number): void
  /** Folders that the system hands over, which outlive every window. */
  folderOpen?: DesktopFolderOpenQueue
  workspaceVolumeQuery?: WindowsVolumeQuery
  /** Hears of what the user of the main window can't use. Without it the window is not watched. */
  captureIncident?(incident: DesktopIncident): void
  recordInteraction?: RecordInteraction
}

/**
 * The one desktop capability of the process: everything native that plugins of the host may touch. It owns the
 * parts that do the work, and passes on.
 */
export class DesktopRuntime {
  readonly #options: DesktopRuntimeOptions
  readonly #strategy: DesktopPlatformStrategy = desktopPlatformStrategy()
  readonly #menus: DesktopMenus
  readonly #terminal: ProfileTerminal
  /** What the system has handed over, for the page to open. */
  readonly folderOpen: DesktopFolderOpenQueue
  readonly #workspaces: DesktopWorkspaceAdmission
  readonly #unfinished = new UnfinishedWork({
    window: () => this.#mainWindow,
    locale: () => this.#currentLocale,
    logError: (text) => this.logError(text),
  })
  /** The operator's own, laid over a part of the main window. */
  readonly browser = new DesktopBrowserManager(() => this.#mainWindow)
  /** Pages that agents drive, in the same place. */
  readonly agentBrowser = new DesktopAgentBrowserRuntime(() => this.#mainWindow, {
    keep: (download) => void this.browser.downloads.keep(download),
  })
  /** The browser that the user has open, driven by an outside program. */
  readonly tabwright = createTabwrightRuntime({
    command: resolveTabwrightCommand(process.env, app.isPackaged ? app.resourcesPath : undefined),
  })
  /** Starts that browser, where it may be started. */
  readonly tabwrightBootstrap: TabwrightBootstrap | undefined
  readonly updates: DesktopUpdateAdapter
  #currentLocale: DesktopLocale = 'en'
  #shell: ScheduledShell | undefined
  #attentionWindow: DesktopAttentionWindow | undefined
  #profileCreateWindow: ProfileCreateWindow | undefined
  #shownConversation: string | undefined
  #trayConversations: readonly DesktopTrayConversation[] = []
  #healthGate: DesktopRendererHealthGate | undefined
  #diagnosticsExport: Promise<void> | undefined
  #hasMounted = false
  #quitting = false

  constructor(options: DesktopRuntimeOptions) {
    this.#options = options
    const logError = (text: string) => this.logError(text)
    this.#unfinished.register(findUnfinishedBrowsing(this.browser, () => this.#mainWindow))
    this.#menus = new DesktopMenus(() => this.#rebuildMenus(), logError)
    this.#terminal = new ProfileTerminal(this.platform, logError)
    this.folderOpen = options.folderOpen ?? new DesktopFolderOpenQueue(this.platform)
    this.#workspaces = new DesktopWorkspaceAdmission({
      platform: this.platform,
      canPickDirectory: this.#strategy.canPickDirectory,
      locale: () => this.#currentLocale,
      showOpenDialog: (dialog) =>
        this.#trackDialog('workspace-folder-picker', () => showOpenDialog(dialog, this.#mainWindow)),
      showMessageBox: (box) => this.#trackDialog('workspace-volume-check', () => showMessageBox(box)),
      logError,
      volumeQuery: options.workspaceVolumeQuery,
    })
    this.tabwrightBootstrap = createDesktopTabwrightBootstrap({
      platform: this.platform,
      tabwright: this.tabwright,
      getDefaultBrowserPath: () => defaultApplicationPath('https://example.com/'),
      onStatus: tabwrightNotices(
        () => this.#currentLocale,
        (notice) => this.showNotification(notice),
      ),
    })
    this.updates = new DesktopUpdateAdapter({
      quit: (code) => this.requestQuit(code),
      isQuitting: () => this.#quitting,
      notify: (notice) => this.showNotification(notice),
      logError,
    })
  }

  get platform(): DesktopPlatformStrategy['platform'] {
    return this.#strategy.platform
  }

  get locale(): DesktopLocale {
    return this.#currentLocale
  }

  logError(text: string): void {
    this.#options.logger.error(text)
  }

  /** Writes down what happens to the user of the window, where that is kept. */
  recordInteraction(...[event, details]: Parameters<RecordInteraction>): void {
    this.#options.recordInteraction?.(event, details)
  }

  // ---- the shell of a host generation

  /** Registers the one shell of this host generation. The answer takes it away, and may be called again when that failed. */
  schedule(spec: DesktopShellSpec): () => Promise<void> {
    if (this.#shell) throw new Error('kvr-plugin-desktop: a native shell generation is already registered')
    const shell = new ScheduledShell({
      build: () => this.#buildGeneration(spec),
      mounted: () => {
        this.#hasMounted = true
        this.#healthGate?.acceptNativeMount()
      },
      logError: (text) => this.logError(text),
    })
    this.#shell = shell
    this.#trayConversations = []
    // The start mounts the first one, and is over when the plugin is loaded anew.
    if (this.#hasMounted) setImmediate(() => shell.mountUnwatched())
    return async () => {
      if (this.#shell !== shell) return
      const mountFailure = await shell.dispose()
      this.#shell = undefined
      if (mountFailure) throw mountFailure.error
    }
  }

  /** Builds and shows the scheduled shell; every later call shares the first one's task. */
  mountScheduled(): Promise<void> {
    const shell = this.#shell
    if (!shell)
      return Promise.reject(new Error('kvr-plugin-desktop: the Ravlin shell plugin did not register a window'))
    return shell.mount()
  }

  show(): void {
    const shell = this.#shell
    if (shell?.generation) shell.generation.show()
    else if (this.#hasMounted) shell?.mountUnwatched()
  }

  /** Whether the user looks at the window. */
  get isInFront(): boolean {
    return this.#mainWindow?.focused ?? false
  }

  /** Its browser has ended, and everything else goes on. */
  async restoreWindow(): Promise<void> {
    await this.#shell?.generation?.restore()
  }

  /** Also while the user looks at the window. Where the system shows none, the window asks to be looked at. */
  showNotification(notice: Notice): void {
    showNotification(
      this.#named(notice),
      () => this.show(),
      () => this.#shell?.generation?.requestAttention(),
    )
  }

  /** Only while the user is somewhere else. */
  notifyAttention(notice: Notice): void {
    this.#shell?.generation?.notifyAttention(this.#named(notice))
  }

  /** Asks for a decision on a card of its own, also only while the user is somewhere else: else the answer is null. */
  async notifyInteractive(
    request: DesktopAttentionRequest,
    signal?: AbortSignal,
  ): Promise<DesktopAttentionOutcome | null> {
    const shell = this.#shell
    if (!shell?.generation?.canPresentAttention()) return null
    this.#attentionWindow ??= this.#openAttentionWindow(shell)
    return await this.#attentionWindow.present(request, signal)
  }

  /** The user sees this conversation, and in it whatever it asks: its cards end. */
  showsConversation(id: string): void {
    this.#shownConversation = id
    this.#attentionWindow?.endShown()
  }

  // ---- whether the page has started well

  get rendererBootFailureReason(): RendererFailureReason | undefined {
    return this.#healthGate?.failureReason
  }

  async beginRendererBootMonitoring(
    options: { commitHealthy(): Promise<void> },
    timeoutMs = RENDERER_BOOT_TIMEOUT_MS,
  ): Promise<RendererBootVerdict> {
    if (this.#healthGate) throw new Error('kvr-plugin-desktop: renderer boot monitoring already started')
    this.#healthGate = new DesktopRendererHealthGate(options)
    const verdict = await this.#healthGate.begin(timeoutMs)
    this.#shell?.generation?.finishBootDiagnostics(verdict.report)
    if (verdict.report.status === 'failed') this.#handleFailedBoot(verdict.report)
    return verdict
  }

  reportRendererBoot(report: RendererBootReport): void {
    this.#healthGate?.report(report)
    if (report.status === 'healthy') this.#shell?.generation?.acceptPage()
  }

  stopRendererBootMonitoring(): void {
    this.#healthGate?.stop()
  }

  // ---- menus, language and windows of their own

  registerTrayItem(item: DesktopTrayItem): { refresh(): void; dispose(): void } {
    return this.#menus.register(item)
  }

  /** The page tells of its conversations. */
  updateTrayConversations(snapshot: unknown): void {
    const { conversations } = parseDesktopTrayConversationSnapshot(snapshot)
    this.#trayConversations = conversations
    this.#shell?.generation?.refreshTrayMenu()
  }

  /** Without a preference the application's own language decides. */
  setLocalePreference(preference: DesktopLocale | undefined): void {
    const locale = preference ?? desktopLocaleFromLanguageTag(app.locale)
    app.language = locale
    if (locale === this.#currentLocale) return
    this.#currentLocale = locale
    this.#rebuildMenus()
  }

  /** What dialogs, cards and pages of the web take for light or dark: as the user has chosen for the window. */
  setThemePreference(preference: unknown): void {
    theme.source = preference === 'light' || preference === 'dark' ? preference : 'system'
  }

  /** The first caller of a host generation says what happens to the name; later ones bring the same window back. */
  openProfileCreateWindow({ onSubmit }: Pick<ProfileCreateWindowOptions, 'onSubmit'>): void {
    this.#profileCreateWindow ??= this.#buildProfileCreateWindow({ onSubmit, locale: this.#currentLocale })
    this.#profileCreateWindow.open()
  }

  configureTerminal(profile: DesktopTerminalProfile): void {
    this.#terminal.configure(profile)
  }

  get canOpenTerminal(): boolean {
    return this.#terminal.available
  }

  openTerminal(): void {
    this.#terminal.open()
  }

  /** Settles when the user has the archive, didn't want it, or knows why there is none. One at a time: callers share it. */
  exportDiagnostics(): Promise<void> {
    this.#diagnosticsExport ??= exportDiagnosticsForUser({
      locale: this.#currentLocale,
      showMessageBox: (box) => this.#trackDialog('diagnostic-export', () => showMessageBox(box)),
      logError: (text) => this.logError(text),
    }).finally(() => {
      this.#diagnosticsExport = undefined
    })
    return this.#diagnosticsExport
  }

  // ---- folders

  /** Lets the user choose a folder, without saying whether it may become a workspace. */
  async pickDirectory(): Promise<PickedDirectory | null> {
    return await this.#workspaces.pickDirectory()
  }

  /** Whether a folder may be stored as a workspace. May ask the user, or tell them why not. */
  async validateDirectory(folder: string): Promise<boolean> {
    return await this.#workspaces.validateDirectory(folder)
  }

  /** Whether the user trusts a repository that has come from others. The first button of the box says so. */
  async trustsRepository(box: MessageBoxOptions): Promise<boolean> {
    if (!app.hasDisplay) return false
    this.show()
    const { response } = await this.#trackDialog('repository-trust', () => showMessageBox(box, this.#mainWindow))
    return response === 0
  }

  // ---- the main window's storage

  async setWebCookie(cookie: Cookie): Promise<void> {
    await session().setCookie(cookie)
  }

  async removeWebCookie(url: string, name: string): Promise<void> {
    await session().removeCookie(url, name)
  }

  // ---- the end

  /** Whoever does something that the user would miss says so here, and is asked before it is broken off. */
  registerUnfinishedWork(find: FindUnfinished): Release {
    return this.#unfinished.register(find)
  }

  /** To be asked before anything changes: asks the user where something would be lost. */
  async mayInterrupt(by: Interruption): Promise<boolean> {
    return await this.#unfinished.mayInterrupt(by)
  }

  async requestRestart(): Promise<void> {
    await this.#options.restart()
  }

  requestQuit(code: number): void {
    this.#options.quit(code)
  }

  /** From now on closing the window really closes it. True when the updater ends the process. */
  async prepareToQuit(code: number, { relaunch = false }: { relaunch?: boolean } = {}): Promise<boolean> {
    this.#quitting = true
    this.stopRendererBootMonitoring()
    return code === 0 && !relaunch && (await this.updates.installUpdateOnExit())
  }

  /** Where the system shows a button for the click, it says what that does. */
  #named(notice: Notice): Notice {
    return { action: desktopTrayLabel(this.#currentLocale, 'openDesktop', app.title), ...notice }
  }

  get #mainWindow(): Window | undefined {
    return this.#shell?.generation?.mainWindow
  }

  /** While it is open, the user can't use the window. */
  #trackDialog<Answer>(dialog: NativeDialog, open: () => Promise<Answer>): Promise<Answer> {
    return trackNativeDialog(this.#options.recordInteraction, dialog, open)
  }

  #buildGeneration(spec: DesktopShellSpec): DesktopShellGeneration {
    this.setLocalePreference(spec.readLocalePreference())
    this.#shell?.releases.add(() => this.tabwright.destroy())
    this.#shell?.releases.add(() => this.agentBrowser.destroy())
    this.#shell?.releases.add(() => this.browser.destroy())
    const quit = async () => {
      if (await this.mayInterrupt('quit')) spec.requestQuit(0)
    }
    const generation = new DesktopShellGeneration({
      spec,
      quit,
      strategy: this.#strategy,
      isQuitting: () => this.#quitting,
      buildTrayTemplate: () =>
        this.#menus.tray(this.#currentLocale, this.#trayConversations, {
          productName: spec.productName,
          show: () => this.show(),
          quit,
          dispatch: (action) => generation.dispatchTrayConversationAction(action),
        }),
      buildApplicationMenuItems: () => this.#menus.application(),
      bridge: {
        folderOpen: this.folderOpen,
        browser: this.browser,
        agentBrowser: this.agentBrowser,
        validateFolderOpen: (folder) => this.validateDirectory(folder),
        updateTrayConversations: (snapshot) => this.updateTrayConversations(snapshot),
        trackDialog: (dialog, open) => this.#trackDialog(dialog, open),
      },
      captureIncident: this.#options.captureIncident,
      recordInteraction: this.#options.recordInteraction,
      stopRendererBootMonitoring: (cause) => this.#healthGate?.stop(cause),
      failRendererBoot: (detail) => this.#healthGate?.fail('renderer-failed', detail),
      logError: (text) => this.logError(text),
    })
    return generation
  }

  #openAttentionWindow({ releases }: ScheduledShell): DesktopAttentionWindow {
    const window = new DesktopAttentionWindow({
      getMainWindow: () => this.#mainWindow,
      getLocale: () => this.#currentLocale,
      getConversation: () => this.#shownConversation,
      requestAttention: () => this.#shell?.generation?.requestAttention(),
      playAlert: beep,
      reveal: () => this.show(),
      logError: (text) => this.logError(text),
    })
    releases.add(() => {
      window.dispose()
      this.#attentionWindow = undefined
    })
    return window
  }

  #buildProfileCreateWindow(options: ProfileCreateWindowOptions): ProfileCreateWindow {
    const window = new ProfileCreateWindow(options)
    this.#shell?.releases.add(() => {
      window.close()
      this.#profileCreateWindow = undefined
    })
    return window
  }

  #handleFailedBoot({ plugins, error, failures = [] }: FailedRendererBootReport): void {
    const names = plugins.join(', ') || 'Unknown client plugin'
    this.logError(
      `kvr-plugin-desktop: renderer boot failed (inactive entries, not confirmed culprits: ${names}): ${error ?? 'The client Loader did not provide an error message.'}`,
    )
    for (const { id, message } of failures) this.logError(`renderer module ${id}: ${message}`)
    this.#shell?.generation?.giveUpLoading()
  }

  #rebuildMenus(): void {
    this.#shell?.generation?.refreshTrayMenu()
    this.#strategy.refreshApplicationMenu(() => this.#menus.application())
  }
}
