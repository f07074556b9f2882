import { readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { Notice, Update } from 'desktop-webview'
import { app, downloadUpdate, installUpdate, readUpdateFeed } from 'desktop-webview'
import { desktopMacDeveloperIdDistribution, PRODUCT_VERSION } from '../common/product-version.ts'
import type { DesktopGenericFeed, DesktopUpdateCheckResult } from './release-feed.ts'
import { packagedDesktopGenericFeed } from './release-feed.ts'
import type { DesktopUpdateProgress } from './updates-contract.ts'
import { compareSemVerVersions, isStableVersion } from './versions.ts'
import { verifyWindowsUpdateSignature } from './windows-signature.ts'
import type { WindowsUpdateCandidate } from './windows-update.ts'
import {
  createWindowsUpdateCandidate,
  DesktopUpdateArtifactError,
  validateWindowsUpdateArtifact,
} from './windows-update.ts'

const webview = { downloadUpdate, installUpdate, readUpdateFeed, relaunch: () => app.relaunch([]) }

/** What a quit may wait for a feed that doesn't answer. */
const EXIT_CHECK_TIMEOUT_MS = 3000

export interface DesktopUpdateFailure {
  code: 'feed' | 'validation' | 'check' | 'download' | 'install'
}

export interface DesktopUpdateAdapterOptions {
  /** Ends the process in order. */
  quit(code: number): void
  isQuitting(): boolean
  notify(notice: Notice): void
  logError(text: string): void
  platform?: NodeJS.Platform
  isPackaged?: boolean
  currentVersion?: string
  readPackagedUpdateFeed?(): DesktopGenericFeed | undefined
  readMacDeveloperIdDistribution?(): boolean
  updater?: typeof webview
  verifySignature?(installer: string, signal: AbortSignal): Promise<boolean>
}

/**
 * The native half of updates: finds a newer release, fetches it, and installs it when the application ends. What has
 * gone wrong is logged by its kind alone.
 */
export class DesktopUpdateAdapter {
  readonly isPackaged: boolean
  /** Whether this build updates itself. */
  readonly automaticCheckEligible: boolean
  readonly currentVersion: string
  /** What it works with. Read at every use, so that another system can stand in for this one while it runs. */
  readonly means: DesktopUpdateAdapterOptions & Required<Pick<DesktopUpdateAdapterOptions, 'platform' | 'updater'>>

  readonly #progressListeners = new Set<(progress: DesktopUpdateProgress) => void>()
  /** Ends with the host generation that looks after the updates, and what it has begun ends too. */
  #generation = new AbortController()
  #found: { feed: DesktopGenericFeed; update: Update; candidate?: WindowsUpdateCandidate } | undefined
  #ready: { version: string; download: string } | undefined
  #restartRequested = false
  #lastCheck: ReturnType<DesktopUpdateAdapter['checkForUpdate']> | undefined
  #lastDownload: Promise<void> = Promise.resolve()

  constructor(options: DesktopUpdateAdapterOptions) {
    this.means = { ...options, platform: options.platform ?? process.platform, updater: options.updater ?? webview }
    this.isPackaged = options.isPackaged ?? app.isPackaged
    this.currentVersion = options.currentVersion ?? PRODUCT_VERSION
    this.automaticCheckEligible = this.isPackaged && this.#hasDistribution() && this.#readFeed() !== undefined
  }

  get canDownload(): boolean {
    return this.automaticCheckEligible
  }

  /** Forgets what the last one has found and fetched. */
  beginGeneration(): void {
    this.#generation.abort()
    this.#generation = new AbortController()
    this.#found = undefined
    this.#ready = undefined
    this.#restartRequested = false
    this.#lastCheck = undefined
  }

  /** Asks whether what is ready may still be installed: when the process ends, the proxy to the feed has gone. */
  endGeneration(): void {
    if (this.#ready && !this.#restartRequested)
      this.#lastCheck = this.checkForUpdate(AbortSignal.timeout(EXIT_CHECK_TIMEOUT_MS))
  }

  /** Null when that could not be told. */
  async checkForUpdate(cancelled: AbortSignal): Promise<DesktopUpdateCheckResult | null> {
    if (!this.automaticCheckEligible) return null
    const signal = AbortSignal.any([cancelled, this.#generation.signal])
    const failed = (code: DesktopUpdateFailure['code']) => {
      if (!signal.aborted) this.recordFailure({ code })
      return null
    }
    const feed = this.#readFeed()
    if (!feed) return failed('feed')
    let update: Update
    try {
      update = await this.means.updater.readUpdateFeed(feed.url, signal)
      signal.throwIfAborted()
    } catch {
      return failed('check')
    }
    const currentVersion = this.currentVersion
    const ready = this.#ready
    const { version: latestVersion } = update
    const order = isStableVersion(latestVersion) ? compareSemVerVersions(latestVersion, currentVersion) : null
    if (order === null) return failed('validation')
    if (order <= 0) {
      this.#found = undefined
      return { status: 'up-to-date', currentVersion, latestVersion }
    }
    const candidate = this.means.platform === 'win32' ? createWindowsUpdateCandidate(update) : undefined
    if (this.means.platform === 'win32' && !candidate) return failed('validation')
    this.#found = { feed, update, candidate }
    if (ready && compareSemVerVersions(latestVersion, ready.version)! > 0) this.#ready = undefined
    return { status: 'update-available', currentVersion, latestVersion }
  }

  /** Settles when the release that the last check has found may be installed. One at a time. */
  downloadUpdate(version: string, cancelled: AbortSignal): Promise<void> {
    const signal = AbortSignal.any([cancelled, this.#generation.signal])
    // One that was cancelled may still hold the file.
    const download = this.#lastDownload.then(() => this.#download(version, signal))
    this.#lastDownload = download.catch(() => undefined)
    return download
  }

  onDownloadProgress(listener: (progress: DesktopUpdateProgress) => void): () => void {
    this.#progressListeners.add(listener)
    return () => void this.#progressListeners.delete(listener)
  }

  requestInstallAndRestart(): void {
    if (this.#restartRequested) return
    if (this.means.isQuitting() || !this.#ready) throw new Error('No update is ready to install.')
    this.#restartRequested = true
    try {
      this.means.quit(0)
    } catch (error) {
      this.#restartRequested = false
      throw error
    }
  }

  /** For the end of the process. True when the updater ends it. */
  async installUpdateOnExit(): Promise<boolean> {
    const ready = this.#ready
    const restartRequested = this.#restartRequested
    if (!ready) return false
    // It may have been withdrawn since it was fetched.
    if (!restartRequested && (await this.#lastCheck)?.latestVersion !== ready.version) return false
    try {
      this.means.updater.installUpdate(ready.download, { relaunch: restartRequested })
      this.#ready = undefined
      return this.means.platform === 'darwin'
    } catch {
      this.recordFailure({ code: 'install' })
      // A user who asked for a new start gets one of the old release.
      if (restartRequested) this.means.updater.relaunch()
      return false
    }
  }

  notify(notice: Notice): void {
    this.means.notify(notice)
  }

  recordFailure({ code }: DesktopUpdateFailure): void {
    this.means.logError(`kvr-plugin-desktop: automatic update ${code} failed`)
  }

  async #download(version: string, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    const found = this.#found
    try {
      if (found?.update.version !== version) throw new DesktopUpdateArtifactError()
      const { feed, update, candidate } = found
      const onProgress = (progress: DesktopUpdateProgress) => this.#tellProgress(progress)
      const download = await this.means.updater.downloadUpdate(feed.url, update, { signal, onProgress })
      if (candidate) await this.#validate(download, candidate, signal)
      signal.throwIfAborted()
      this.#ready = { version, download }
    } catch (error) {
      const code = error instanceof DesktopUpdateArtifactError ? 'validation' : 'download'
      if (!signal.aborted) this.recordFailure({ code })
      throw error
    }
  }

  async #validate(installer: string, candidate: WindowsUpdateCandidate, signal: AbortSignal): Promise<void> {
    const { verifySignature = verifyWindowsUpdateSignature } = this.means
    try {
      await validateWindowsUpdateArtifact(installer, candidate, signal)
      const isSigned = await verifySignature(installer, signal)
      signal.throwIfAborted()
      if (!isSigned) throw new DesktopUpdateArtifactError()
    } catch (error) {
      if (error instanceof DesktopUpdateArtifactError) await discardInvalidCachedUpdate(installer)
      throw error
    }
  }

  #tellProgress(sample: DesktopUpdateProgress): void {
    const progress = sanitizeDesktopUpdateProgress(sample)
    for (const listener of this.#progressListeners) listener(progress)
  }

  #hasDistribution(): boolean {
    const { readMacDeveloperIdDistribution = desktopMacDeveloperIdDistribution } = this.means
    return (
      this.means.platform === 'win32' ||
      (this.means.platform === 'darwin' && orNothing(readMacDeveloperIdDistribution) === true)
    )
  }

  #readFeed(): DesktopGenericFeed | undefined {
    return orNothing(this.means.readPackagedUpdateFeed ?? packagedUpdateFeed)
  }
}

/** Where this build finds newer ones. Packing has written it down. */
export function packagedUpdateFeed(): DesktopGenericFeed | undefined {
  return packagedDesktopGenericFeed(readFileSync(path.join(app.resourcesPath, 'app-update.yml'), 'utf8'))
}

function orNothing<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

/** Else the updater would take it for a release that it needn't fetch again. */
async function discardInvalidCachedUpdate(installer: string): Promise<void> {
  const note = path.join(path.dirname(installer), 'update-info.json')
  await Promise.allSettled([installer, note].map((file) => rm(file, { force: true })))
}

/** At the first moment there is no speed yet, and without a length no share. */
function sanitizeDesktopUpdateProgress(sample: DesktopUpdateProgress): DesktopUpdateProgress {
  const sane = (value: number) => (Number.isFinite(value) && value >= 0 ? value : 0)
  return {
    percent: sane(sample.percent),
    transferred: sane(sample.transferred),
    total: sane(sample.total),
    bytesPerSecond: sane(sample.bytesPerSecond),
  }
}
