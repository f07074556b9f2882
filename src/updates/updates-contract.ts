/** Where the page reads what is known of updates, by GET, and says what shall happen, by POST of `{}`. */
export const desktopUpdatesPaths = Object.freeze({
  updates: '/api/desktop/updates',
  check: '/api/desktop/updates/check',
  download: '/api/desktop/updates/download',
  cancel: '/api/desktop/updates/cancel',
  install: '/api/desktop/updates/install',
})

export const DESKTOP_UPDATE_PHASES = [
  /** No check has ended yet. */
  'idle',
  'checking',
  'up-to-date',
  'available',
  'downloading',
  /** Installed when the application ends, or at once if the user wishes. */
  'ready',
  'error',
  /** This build doesn't update itself. */
  'unavailable',
] as const

type DesktopUpdatePhase = (typeof DESKTOP_UPDATE_PHASES)[number]

/** How far the updates of the Market's plugins are, which come beside the application's own. */
export const PLUGIN_UPDATE_STATUSES = ['checking', 'updated', 'waiting-restart', 'up-to-date', 'error'] as const

export type PluginUpdateStatus = (typeof PLUGIN_UPDATE_STATUSES)[number]

export interface DesktopUpdateProgress {
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}

export interface DesktopUpdatesView {
  currentVersion: string
  pluginUpdate?: PluginUpdateStatus
  phase: DesktopUpdatePhase
  canDownload: boolean
  /** The newer one that is known. */
  latestVersion?: string
  progress?: DesktopUpdateProgress
  /** What has led to the phase "error". */
  failure?: 'check' | 'download'
}

/** An install that isn't accepted has found a newer release, and fetches that first. */
export type DesktopUpdateInstallAnswer = { accepted: true } | { accepted: false; view: DesktopUpdatesView }
