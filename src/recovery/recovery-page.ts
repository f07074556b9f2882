import path from 'node:path'
import type { MessageBoxOptions } from 'desktop-webview'
import { revealFile, showMessageBox } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopStartupStage } from '../health/startup-contract.ts'
import type { DesktopConfigurationPaths } from './configuration-files.ts'
import { openConfigurationPath } from './configuration-files.ts'
import type { DesktopStartupRecoveryController } from './plugin-changes.ts'
import type {
  DesktopStartupRecoveryAction,
  DesktopStartupRecoveryConfirmation,
  DesktopStartupRecoveryNotice,
  DesktopStartupRecoveryPageState,
  DesktopStartupRecoveryProfileEntry,
} from './recovery-page-contract.ts'
import { needsDecision } from './recovery-page-contract.ts'
import { RECOVERY_TEXTS } from './texts.ts'

/** What the launcher lets the recovery do. Whatever is absent isn't offered. */
export interface RecoveryPageOptions {
  /** There when no host can be in the way of a change. */
  controller?: Pick<
    DesktopStartupRecoveryController,
    'snapshot' | 'previewDisable' | 'executeDisable' | 'previewRollback' | 'previewRetry' | 'executeInstallAction'
  >
  locale: DesktopLocale
  failureStage: DesktopStartupStage
  /** Without secrets. */
  failureDetail: string
  /** Whether the failure speaks of this plugin. */
  isSuspect?: (packageName: string) => boolean
  /** Makes everything ready; what it answers switches the plugins off, and says where the former files are. */
  prepareDisableThirdPartyPlugins?: () => Promise<() => Promise<string>>
  /** Answers the archive. */
  exportDiagnostics(signal: AbortSignal): Promise<string>
  openTerminal?: () => void
  profileActions?: {
    /** For the one switch or restore that a start allows. */
    token: string
    list(): DesktopStartupRecoveryProfileEntry[]
    switchProfile(name: string, token: string): void
    /** Hears of each profile that was created, which is then the next one. */
    openCreator(created: (name: string) => void): void
  }
  /** Answers the copies of what was replaced. */
  rollbackLastKnownGood?: (token: string) => Promise<string[]>
  configurationPaths?: DesktopConfigurationPaths
  /** Those that every profile starts with. */
  homeFiles?: {
    list(): string[]
    /** Answers its new place. */
    setAside(name: string): string
  }
}

export interface RecoveryDesktop {
  /** Answers the index of the chosen button. */
  ask(box: MessageBoxOptions): Promise<number>
  reveal(file: string): Promise<void>
  openConfiguration: typeof openConfigurationPath
}

const DESKTOP: RecoveryDesktop = {
  ask: async (box) => (await showMessageBox(box)).response,
  reveal: revealFile,
  openConfiguration: openConfigurationPath,
}

/** The page's address has no room for a whole build log, nor for every name of a list without end. */
const MAX_DETAIL = 32_000
const MAX_ROWS = 1000

/** What the recovery window shows and does, apart from the window. */
export class RecoveryPage {
  readonly #options: RecoveryPageOptions
  /** Shows the state as it is now. */
  readonly #show: () => Promise<void>
  readonly #desktop: RecoveryDesktop
  readonly #closing = new AbortController()
  readonly #state: Pick<
    DesktopStartupRecoveryPageState,
    | 'snapshot'
    | 'snapshotError'
    | 'profiles'
    | 'homeFiles'
    | 'diagnostics'
    | 'confirmation'
    | 'notice'
    | 'busy'
    | 'restartReady'
  >
  #suspects: string[] = []
  #archive: Promise<string> | undefined
  #profileActionUsed = false

  constructor(options: RecoveryPageOptions, show: () => Promise<void>, desktop = DESKTOP) {
    this.#options = options
    this.#show = show
    this.#desktop = desktop
    this.#state = { diagnostics: { status: 'saving' }, busy: false, restartReady: false }
  }

  get pageState(): DesktopStartupRecoveryPageState {
    const options = this.#options
    const state = this.#state
    const { snapshot, profiles } = state
    const { profileActions } = options
    return {
      locale: options.locale,
      failureStage: options.failureStage,
      failureDetail: withinLength(options.failureDetail),
      ...state,
      snapshot: snapshot && { ...snapshot, bundles: snapshot.bundles.slice(0, MAX_ROWS) },
      suspects: this.#suspects,
      bulkRecoveryAvailable: options.prepareDisableThirdPartyPlugins !== undefined && !snapshot?.pendingInstall,
      configurationAvailable: options.configurationPaths !== undefined,
      profiles: profiles?.slice(0, MAX_ROWS),
      profileActionToken: this.#profileActionUsed ? undefined : profileActions?.token,
      terminalAvailable: options.openTerminal && true,
      profileCreatorAvailable: profileActions && true,
      rollbackLastKnownGoodAvailable: options.rollbackLastKnownGood && true,
    }
  }

  get busy(): boolean {
    return this.#state.busy
  }

  /** Looks at what there is to recover. A failure is shown like everything else. */
  async refresh(): Promise<void> {
    const { controller, homeFiles, profileActions } = this.#options
    try {
      const snapshot = await controller?.snapshot()
      this.#state.snapshot = snapshot
      this.#state.snapshotError = undefined
      this.#suspects = (snapshot?.bundles ?? [])
        .filter(({ owner, packageName }) => owner !== 'core' && this.#options.isSuspect?.(packageName))
        .map(({ packageName }) => packageName)
    } catch (error) {
      this.#state.snapshotError = reasonOf(error)
    }
    try {
      this.#state.profiles = profileActions?.list()
    } catch {
      this.#state.profiles = undefined
    }
    this.#state.homeFiles = homeFiles?.list()
  }

  /** The archive is written once. After a failure the next call tries again; the user is told of it here. */
  saveDiagnostics(): Promise<string> {
    this.#archive ??= this.#export()
    return this.#archive
  }

  /** Carries out what the user has chosen. One change at a time: what comes meanwhile is dropped. */
  async handle(action: DesktopStartupRecoveryAction): Promise<void> {
    if (this.#state.busy || this.#closing.signal.aborted) return
    try {
      await this.#carryOut(action)
    } catch (error) {
      this.#tell('error', this.#texts.title, reasonOf(error))
    }
    await this.#show()
  }

  close(): void {
    this.#closing.abort(new DOMException('Recovery window closed.', 'AbortError'))
  }

  async #carryOut({ action, id = '', name = '' }: DesktopStartupRecoveryAction): Promise<void> {
    const options = this.#options
    const state = this.#state
    switch (action) {
      case 'home':
        state.confirmation = undefined
        state.notice = undefined
        return
      case 'preview-disable':
        return this.#confirm({ kind: 'disable', preview: await this.#controller.previewDisable(id) })
      case 'preview-rollback':
        return this.#confirm({ kind: 'rollback', preview: await this.#controller.previewRollback(id) })
      case 'preview-retry':
        return this.#confirm({ kind: 'retry', preview: await this.#controller.previewRetry(id) })
      case 'confirm-disable':
        return await this.#change(() => this.#disable(id))
      case 'confirm-rollback':
      case 'confirm-retry':
        return await this.#settleInstall(id)
      case 'disable-all':
        return await this.#change(() => this.#disableAll())
      case 'switch-profile':
        return await this.#change(async () => this.#switchProfile(name, id))
      case 'rollback-last-known-good':
        return await this.#change(() => this.#restoreProfile(id))
      case 'export-diagnostics':
        // The failure is shown already.
        await this.saveDiagnostics().catch(() => undefined)
        return
      case 'show-diagnostics':
        if (this.#archive) await this.#desktop.reveal(await this.#archive)
        return
      case 'open-settings-document':
        return await this.#openConfiguration('settingsDocument')
      case 'open-profile-patch':
        return await this.#openConfiguration('profilePatch')
      case 'open-profile-manifest':
        return await this.#openConfiguration('profileManifest')
      case 'open-profile-directory':
        return await this.#openConfiguration('profileDirectory')
      case 'set-file-aside':
        return await this.#change(async () => this.#setFileAside(name))
      case 'open-terminal':
        return available(options.openTerminal, 'KVR Terminal is')()
      case 'open-profile-creator':
        return available(options.profileActions, 'Profile creation is').openCreator((created) => {
          this.#profileChosen(created)
          void this.refresh().then(() => this.#show())
        })
    }
  }

  get #controller() {
    return available(this.#options.controller, 'Desktop plugin recovery actions are')
  }

  get #texts() {
    return RECOVERY_TEXTS[this.#options.locale]
  }

  #confirm(confirmation: DesktopStartupRecoveryConfirmation): void {
    this.#state.confirmation = confirmation
    // It was about something else.
    this.#state.notice = undefined
  }

  async #change(work: () => Promise<void>): Promise<void> {
    this.#state.busy = true
    try {
      await this.#show()
      // Nobody would hear how it ends.
      this.#closing.signal.throwIfAborted()
      await work()
    } finally {
      await this.refresh()
      this.#state.busy = false
    }
  }

  async #disable(previewId: string): Promise<void> {
    const controller = this.#controller
    const texts = this.#texts
    const state = this.#state
    const isUndecided = needsDecision(state.snapshot?.pendingInstall)
    // Spent, whatever follows.
    state.confirmation = undefined
    const { packageName } = await controller.executeDisable(previewId)
    this.#tell('success', packageName, isUndecided ? texts.disabledPending : texts.disabledSuccess)
    state.restartReady = !isUndecided
  }

  async #settleInstall(previewId: string): Promise<void> {
    const texts = this.#texts
    const state = this.#state
    // Takes its time, in which the user can still decide otherwise.
    const isSaved = await this.saveDiagnostics().catch(() => false)
    if (isSaved === false) return this.#tell('error', texts.diagnostics, texts.diagnosticsRequired)
    if (state.busy || state.confirmation?.preview.previewId !== previewId) return
    await this.#change(async () => {
      state.confirmation = undefined
      const result = await this.#controller.executeInstallAction(previewId)
      if (result.action === 'rollback') {
        const { filesSetAside, packageName } = result
        const tone = filesSetAside.length ? 'warning' : 'success'
        this.#tell(tone, packageName, this.#withFiles(texts.rollbackSuccess, filesSetAside))
      } else this.#tell('success', result.packageName, texts.retrySuccess)
      state.restartReady = true
    })
  }

  async #disableAll(): Promise<void> {
    const texts = this.#texts
    const state = this.#state
    const disable = await this.#options.prepareDisableThirdPartyPlugins?.()
    if (!disable) return
    const box = { ...texts.confirmDisableAll, type: 'warning', defaultId: 0, cancelId: 0 } as const
    if ((await this.#desktop.ask(box)) !== 1) return
    const backup = await disable()
    // It asked about one of these plugins.
    state.confirmation = undefined
    this.#tell('success', texts.plugins, [texts.disabledSuccess, texts.backup, backup].join('\n'))
    state.restartReady = true
  }

  #switchProfile(name: string, token: string): void {
    const { switchProfile } = available(this.#options.profileActions, 'Profile switching is')
    this.#profileActionUsed = true
    switchProfile(name, token)
    this.#profileChosen(name)
  }

  #profileChosen(name: string): void {
    this.#tell('success', name, this.#texts.profileChosen)
    this.#state.restartReady = true
  }

  async #restoreProfile(token: string): Promise<void> {
    const restore = available(this.#options.rollbackLastKnownGood, 'Last-known-good Profile recovery is')
    this.#profileActionUsed = true
    const { title, body } = this.#texts.restored
    this.#tell('success', title, this.#withFiles(body, await restore(token)))
    this.#state.restartReady = true
  }

  #setFileAside(name: string): void {
    const place = available(this.#options.homeFiles, 'Desktop home configuration is').setAside(name)
    this.#tell('success', name, [this.#texts.fileSetAside, place].join('\n'))
    // Otherwise the install is to be decided about first.
    this.#state.restartReady ||= !needsDecision(this.#state.snapshot?.pendingInstall)
  }

  async #openConfiguration(kind: keyof DesktopConfigurationPaths): Promise<void> {
    const paths = available(this.#options.configurationPaths, 'Desktop profile configuration is')
    await this.#desktop.openConfiguration(paths, kind)
  }

  async #export(): Promise<string> {
    const options = this.#options
    const state = this.#state
    state.diagnostics = { status: 'saving' }
    await this.#show()
    try {
      const archive = await options.exportDiagnostics(this.#closing.signal)
      state.diagnostics = { status: 'saved', filename: path.basename(archive) }
      return archive
    } catch (error) {
      this.#archive = undefined
      state.diagnostics = { status: 'failed' }
      this.#tell('error', this.#texts.diagnostics, reasonOf(error))
      throw error
    } finally {
      await this.#show()
    }
  }

  #withFiles(text: string, filesSetAside: readonly string[]): string {
    return filesSetAside.length ? [text, this.#texts.filesSetAside, ...filesSetAside].join('\n') : text
  }

  #tell(tone: DesktopStartupRecoveryNotice['tone'], title: string, body: string): void {
    this.#state.notice = { tone, title, body }
  }
}

function available<T>(value: T | undefined, what: string): T {
  if (value === undefined) throw new Error(`${what} unavailable for this startup stage.`)
  return value
}

/** With what lies behind it, such as a full disk: the user may be able to do something about that. */
function reasonOf(error: unknown): string {
  const reasons = error instanceof Error && error.cause ? [error, error.cause] : [error]
  return reasons.map((reason) => maskSecrets(messageOf(reason))).join('\n')
}

/** The cause stands at one end of a long text, often with its reason at the other. */
function withinLength(text: string): string {
  if (text.length <= MAX_DETAIL) return text
  return `${text.slice(0, MAX_DETAIL / 2)}\n…\n${text.slice(-MAX_DETAIL / 2)}`
}
