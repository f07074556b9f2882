import type { DesktopMarketSnapshot } from '../profiles/composition/market-provider-contract.ts'

export const DESKTOP_SETTINGS_PATH = '/api/desktop/settings'
export const DESKTOP_PROFILE_CREATE_PATH = '/api/desktop/profiles/create'
export const DESKTOP_PROFILE_CREATE_WINDOW_PATH = '/api/desktop/profiles/create-window'
export const DESKTOP_PROFILE_DELETE_PATH = '/api/desktop/profiles/delete'
export const DESKTOP_PROFILE_ROLLBACK_PATH = '/api/desktop/profiles/rollback'
export const DESKTOP_PROFILE_SELECT_PATH = '/api/desktop/profiles/select'
export const DESKTOP_MARKET_SELECT_PATH = '/api/desktop/market/select'
export const DESKTOP_TERMINAL_OPEN_PATH = '/api/desktop/terminal/open'
export const DESKTOP_DIAGNOSTICS_EXPORT_PATH = '/api/desktop/diagnostics/export'

/** What the settings page shows. It says nothing of where things are on the disk. */
export interface DesktopSettingsView {
  /** The profile that runs, also when another one is chosen for the next start. */
  readonly current: string
  readonly profiles: readonly DesktopSettingsProfile[]
  readonly market: DesktopMarketSnapshot
}

export interface DesktopSettingsProfile {
  readonly name: string
  /** False for "desktop" and "web" until they first start. */
  readonly exists: boolean
  /** Whether the profile can back the desktop's window. */
  readonly webCapable: boolean
  readonly selectable: boolean
  readonly deletable: boolean
}

/** A choice was stored. It may count only after a restart, which then follows by itself. */
export interface DesktopRestartAcceptance {
  readonly accepted: true
  readonly restartRequired: boolean
}

export interface DesktopRollbackAcceptance extends DesktopRestartAcceptance {
  readonly targetProfile: string
}

export interface DesktopActionAcceptance {
  readonly accepted: true
}
