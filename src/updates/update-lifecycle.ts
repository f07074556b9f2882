/*
 * Looks for updates during one host generation: a timer or the tray item starts a check, what it
 * finds is downloaded, and a ready release is installed on request. The adapter does the work on
 * network and files. The owner keeps the versions, the last failure and the running tasks, from
 * which it derives the phase in its snapshots and the tray label. Callers share a running task
 * instead of starting a second one. Disposal aborts a signal common to the checks and downloads,
 * then waits for them.
 */
import type { DesktopLocale } from '../common/native-texts.ts'
import { desktopTrayLabel } from '../common/native-texts.ts'
import type { DesktopUpdateAdapter } from './update-adapter.ts'
import { UPDATE_NOTICES } from './update-notices.ts'
import type { DesktopUpdateProgress, DesktopUpdatesView, PluginUpdateStatus } from './updates-contract.ts'
import { compareSemVerVersions } from './versions.ts'

/** In milliseconds. */
export interface DesktopUpdatePolicy {
  initialDelayMs: number
  /** From the end of one check to the next. */
  intervalMs: number
  /**
   * Limits the check for a release, not a download or the check of plugins.
   */
  requestTimeoutMs: number
}

/** Longer ones would fire at once. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1

interface TrayItem {
  group: 'status'
  order: number
  label(): string
  invoke(): Promise<void>
}

export interface DesktopUpdateLifecycleOptions {
  adapter: DesktopUpdateAdapter
  /** Beside each check. Nothing without an installed market that could tell. */
  checkPluginUpdates?(signal: AbortSignal): Promise<PluginUpdateStatus | undefined>
  policy: DesktopUpdatePolicy
  locale(): DesktopLocale
  registerTrayItem(item: TrayItem): { refresh(): void; dispose(): void }
}

interface Download {
  version: string
  progress?: DesktopUpdateProgress
  /**
   * Calls off this download alone; the end of the owner reaches it through `#life`.
   */
  cancel: AbortController
  task: Promise<void>
}

/**
 * Checks the policy first, because constructing the owner already makes the adapter forget what it
 * had found and fetched.
 */
export function startDesktopUpdateLifecycle(options: DesktopUpdateLifecycleOptions): DesktopUpdateLifecycleOwner {
  const { initialDelayMs, intervalMs, requestTimeoutMs } = options.policy
  const check = (name: string, value: number, least: number) => {
    // Fractions, NaN and numeric strings fail too. The longest delay allowed is 2,147,483,647 ms,
    // nearly 25 days.
    if (!Number.isInteger(value) || value < least || value > MAX_TIMER_DELAY_MS)
      throw new Error(`update ${name} is invalid`)
  }
  check('initial delay', initialDelayMs, 0)
  check('interval', intervalMs, 1)
  check('request timeout', requestTimeoutMs, 1)
  return new DesktopUpdateLifecycleOwner(options)
}

/** What is known of updates during one host generation, and what becomes of it. */
export class DesktopUpdateLifecycleOwner {
  readonly #options: DesktopUpdateLifecycleOptions
  /**
   * Aborted once, at disposal. Code that resumes after an await asks it before changing what is
   * known.
   */
  readonly #life = new AbortController()
  readonly #trayItem: ReturnType<DesktopUpdateLifecycleOptions['registerTrayItem']>
  readonly #endProgress: () => void
  #timer: ReturnType<typeof setTimeout> | undefined

  #pluginUpdate: PluginUpdateStatus | undefined
  #availableVersion: string | undefined
  /**
   * Never set together with `#availableVersion`: a finished download clears that one, and a newer
   * find clears this one.
   */
  #readyVersion: string | undefined
  #isUpToDate = false
  #failure: DesktopUpdatesView['failure']
  #notifiedVersion: string | undefined
  /**
   * Stays true once the quit was accepted, so later calls answer true without another check.
   */
  #installRequested = false

  #pluginTask: Promise<void> | undefined
  #checkTask: Promise<void> | undefined
  #manualTask: Promise<void> | undefined
  #installTask: Promise<boolean> | undefined
  #download: Download | undefined
  /** Also of a download that was cancelled and hasn't let go yet. */
  #downloadTask: Promise<void> | undefined
  #disposeTask: Promise<void> | undefined

  constructor(options: DesktopUpdateLifecycleOptions) {
    this.#options = options
    const { adapter, policy } = options
    adapter.beginGeneration()
    // Samples that arrive while no download is listed are dropped.
    this.#endProgress = adapter.onDownloadProgress((progress) => {
      if (this.#download) this.#download.progress = progress
    })
    this.#trayItem = options.registerTrayItem({
      group: 'status',
      order: 10,
      label: () => this.#trayLabel(),
      invoke: () => this.#runManualCheck(),
    })
    // The tray item is registered in any case, so that a build without updates can say so when
    // asked.
    if (adapter.automaticCheckEligible) this.#scheduleBackgroundCheck(policy.initialDelayMs)
  }

  snapshot(): DesktopUpdatesView {
    const { currentVersion, canDownload } = this.#options.adapter
    const { phase, ...found } = this.#state()
    return { currentVersion, pluginUpdate: this.#pluginUpdate, phase, canDownload, ...found }
  }

  /** Settles with what the check has found. Callers share one. */
  async checkNow(): Promise<DesktopUpdatesView> {
    if (this.#options.adapter.automaticCheckEligible && !this.#life.signal.aborted) {
      // Isn't awaited, so the snapshot may still call the plugins 'checking'.
      this.#startPluginCheck()
      // During a download no release check starts, and the phase stays 'downloading'.
      if (!this.#download) await this.#startCheck()
    }
    return this.snapshot()
  }

  /** Settles when the download has ended, in whatever way. */
  async downloadNow(): Promise<DesktopUpdatesView> {
    // It may be about to find something newer.
    await this.#checkTask
    const availableVersion = this.#availableVersion
    if (availableVersion && !this.#life.signal.aborted) await this.#startDownload(availableVersion)
    return this.snapshot()
  }

  /**
   * The available version is kept, so the phase falls back to 'available' and a new download may
   * begin at once; the adapter queues it behind the old one.
   */
  cancelDownload(): DesktopUpdatesView {
    if (this.#download) {
      this.#download.cancel.abort()
      this.#download = undefined
      this.#trayItem.refresh()
    }
    return this.snapshot()
  }

  /** Whether the application now ends to be replaced. If not, a newer release has turned up and is being fetched. */
  installNow(): Promise<boolean> {
    // Cleared afterwards, so an attempt that threw can be repeated.
    this.#installTask ??= this.#install().finally(() => {
      this.#installTask = undefined
    })
    return this.#installTask
  }

  dispose(): Promise<void> {
    this.#disposeTask ??= this.#end()
    return this.#disposeTask
  }

  /**
   * The order decides what is shown when several things hold. If the download of 1.1.0 failed,
   * that version is still available, but the phase is 'error' with `latestVersion` 1.1.0. A ready
   * release hides a failure.
   */
  #state(): Omit<DesktopUpdatesView, 'currentVersion' | 'canDownload'> {
    const download = this.#download
    const readyVersion = this.#readyVersion
    const availableVersion = this.#availableVersion
    const failure = this.#failure
    if (!this.#options.adapter.automaticCheckEligible) return { phase: 'unavailable' }
    if (download) return { phase: 'downloading', latestVersion: download.version, progress: download.progress }
    if (this.#checkTask) return { phase: 'checking' }
    if (readyVersion) return { phase: 'ready', latestVersion: readyVersion }
    if (failure) return { phase: 'error', latestVersion: availableVersion, failure }
    if (availableVersion) return { phase: 'available', latestVersion: availableVersion }
    return { phase: this.#isUpToDate ? 'up-to-date' : 'idle' }
  }

  #startCheck(): Promise<void> {
    if (!this.#checkTask) {
      // Callers get the promise that settles after this field is cleared; otherwise the snapshot
      // they take next would still say 'checking'.
      this.#checkTask = this.#check().finally(() => {
        this.#checkTask = undefined
        this.#trayItem.refresh()
      })
      this.#trayItem.refresh()
    }
    return this.#checkTask
  }

  async #check(): Promise<void> {
    const { adapter, policy } = this.#options
    this.#failure = undefined
    const late = AbortSignal.timeout(policy.requestTimeoutMs)
    const found = await adapter.checkForUpdate(AbortSignal.any([this.#life.signal, late]))
    if (this.#life.signal.aborted) return
    // A timeout ends up here as well, since the adapter answers null for it.
    if (!found) {
      this.#failure = 'check'
      return
    }
    const { status, latestVersion } = found
    // With 1.1.0 ready, an answer of 1.0.0 is a failure, 1.1.0 changes nothing, and 1.2.0 takes
    // its place as available, to be downloaded anew.
    if (this.#readyVersion) {
      const order = compareSemVerVersions(latestVersion, this.#readyVersion)!
      // The release that waits has been withdrawn.
      if (order < 0) this.#failure = 'check'
      if (order <= 0) return
      this.#readyVersion = undefined
    }
    this.#isUpToDate = status === 'up-to-date'
    this.#availableVersion = this.#isUpToDate ? undefined : latestVersion
  }

  #startDownload(version: string): Promise<void> {
    if (!this.#download) {
      const cancel = new AbortController()
      const task = this.#fetch(version, AbortSignal.any([this.#life.signal, cancel.signal]))
      // Set in time for the first progress, because the adapter begins its work in a later
      // microtask.
      this.#download = { version, cancel, task }
      // The latest task is enough for disposal: the adapter runs downloads in turn, so this one
      // settles last.
      this.#downloadTask = task
      this.#trayItem.refresh()
    }
    return this.#download.task
  }

  async #fetch(version: string, signal: AbortSignal): Promise<void> {
    this.#failure = undefined
    // The adapter has logged the reason, so a rejection becomes false and those who wait get a
    // snapshot instead of an error.
    const isReady = await this.#options.adapter.downloadUpdate(version, signal).then(
      () => true,
      () => false,
    )
    // Cancelling has already removed the entry, and another download may have taken its place,
    // which must not be cleared here.
    if (signal.aborted) return
    this.#download = undefined
    if (isReady) {
      this.#readyVersion = version
      this.#availableVersion = undefined
    } else this.#failure = 'download'
    this.#trayItem.refresh()
  }

  async #install(): Promise<boolean> {
    if (this.#installRequested) return true
    const version = this.#readyVersion
    if (!version || this.#life.signal.aborted) throw new Error('No update is ready to install.')
    // Looks again, as the release may have been withdrawn or replaced since it was fetched.
    await this.checkNow()
    if (this.#failure || this.#life.signal.aborted) throw new Error('Update check could not be completed.')
    if (this.#readyVersion !== version) {
      // With 1.1.0 ready and 1.2.0 found, this starts fetching 1.2.0 without waiting for it.
      if (this.#availableVersion) void this.#startDownload(this.#availableVersion)
      return false
    }
    this.#options.adapter.requestInstallAndRestart()
    // Comes after the request, so that one that throws can be made again.
    this.#installRequested = true
    return true
  }

  #scheduleBackgroundCheck(delayMs: number): void {
    // The next timer is set when the check and its download have ended, so rounds don't overlap. A
    // round is skipped while another check runs, and the timer alone doesn't keep the process
    // alive.
    this.#timer = setTimeout(async () => {
      if (!this.#checkTask) await this.#checkAndDownload((version) => this.#announce(version))
      // Disposal may have happened during the wait, and its `clearTimeout` would miss a timer set
      // now.
      if (!this.#life.signal.aborted) this.#scheduleBackgroundCheck(this.#options.policy.intervalMs)
    }, delayMs).unref()
  }

  #runManualCheck(): Promise<void> {
    // Passes no announcement, since the user is already looking.
    this.#manualTask ??= this.#checkAndDownload()
      .then((phase) => this.#answer(phase))
      .finally(() => {
        this.#manualTask = undefined
      })
    return this.#manualTask
  }

  /** Nothing else shows what the user has asked for in the tray's menu; a download shows there. */
  #answer(phase: DesktopUpdatesView['phase']): void {
    if (this.#life.signal.aborted) return
    const { adapter, locale } = this.#options
    if (phase === 'unavailable' || phase === 'up-to-date' || phase === 'error') {
      adapter.notify(UPDATE_NOTICES[locale()].checked[phase])
    }
  }

  /** Answers what the check has found. */
  async #checkAndDownload(announce?: (version: string) => void): Promise<DesktopUpdatesView['phase']> {
    const { phase, latestVersion } = await this.checkNow()
    if (phase === 'available' && latestVersion) {
      announce?.(latestVersion)
      await this.downloadNow()
    }
    // This is the phase from before the download, so a manual check stays silent when the download
    // fails.
    return phase
  }

  #announce(version: string): void {
    // Hourly checks find the same release again; a different version is announced anew.
    if (version === this.#notifiedVersion) return
    this.#notifiedVersion = version
    const { adapter, locale } = this.#options
    adapter.notify(UPDATE_NOTICES[locale()].available(version))
  }

  #startPluginCheck(): void {
    const { checkPluginUpdates } = this.#options
    if (this.#pluginTask || !checkPluginUpdates) return
    this.#pluginUpdate = 'checking'
    this.#pluginTask = checkPluginUpdates(this.#life.signal).then((status) => {
      this.#pluginUpdate = status
      this.#pluginTask = undefined
    })
  }

  /**
   * Unlike in `#state`, a ready release comes before a running check, so its label stays during
   * one.
   */
  #trayLabel(): string {
    const locale = this.#options.locale()
    if (this.#download) return desktopTrayLabel(locale, 'downloadingUpdate', this.#download.version)
    if (this.#readyVersion) return desktopTrayLabel(locale, 'updateReadyOnExit', this.#readyVersion)
    return desktopTrayLabel(locale, this.#checkTask ? 'checkingForUpdates' : 'checkForUpdates')
  }

  async #end(): Promise<void> {
    clearTimeout(this.#timer)
    this.#life.abort()
    this.#endProgress()
    this.#trayItem.dispose()
    // The adapter's last check has its own time limit and doesn't listen to `#life`, so the abort
    // above leaves it running.
    this.#options.adapter.endGeneration()
    await Promise.allSettled([this.#pluginTask, this.#checkTask, this.#downloadTask])
  }
}
