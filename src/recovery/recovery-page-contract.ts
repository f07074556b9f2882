import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopStartupStage } from '../health/startup-contract.ts'
import type { DesktopInstallRecoveryTransaction } from '../profiles/backups/install-record.ts'

/** Everything that the recovery page shows. It travels in the page's own address. */
export interface DesktopStartupRecoveryPageState {
  locale: DesktopLocale
  failureStage: DesktopStartupStage
  failureDetail: string
  /** Absent while nothing may be changed. */
  snapshot?: DesktopStartupRecoverySnapshot
  snapshotError?: string
  /** The added plugins that the failure speaks of. */
  suspects: string[]
  diagnostics: DesktopStartupRecoveryDiagnosticsState
  confirmation?: DesktopStartupRecoveryConfirmation
  notice?: DesktopStartupRecoveryNotice
  busy: boolean
  /** Something was changed that the next start will show. */
  restartReady: boolean
  bulkRecoveryAvailable: boolean
  configurationAvailable: boolean
  /** The names of those that every profile starts with. */
  homeFiles?: string[]
  profiles?: DesktopStartupRecoveryProfileEntry[]
  /** Goes with the one profile action that a start allows, and is gone after it. */
  profileActionToken?: string
  terminalAvailable?: true
  profileCreatorAvailable?: true
  rollbackLastKnownGoodAvailable?: true
}

export type DesktopStartupRecoveryDiagnosticsState =
  { status: 'saving' } | { status: 'saved'; filename: string } | { status: 'failed' }

export type DesktopStartupRecoveryConfirmation =
  | { kind: 'disable'; preview: DesktopStartupRecoveryDisablePreview }
  | { kind: 'rollback' | 'retry'; preview: DesktopStartupRecoveryInstallPreview }

export interface DesktopStartupRecoveryNotice {
  tone: 'success' | 'warning' | 'error'
  title: string
  body: string
}

/** The page refuses a longer state. */
export const MAX_PAGE_STATE_LENGTH = 512_000

/** Tells the page that its address holds another state. */
export const PAGE_STATE_EVENT = 'kvr-recovery-state'

/** The page's title once it shows something. */
export const RECOVERY_READY_TITLE = 'Velquarin Recovery Ready'

/** What the page can ask for, by turning to `kvr-recovery://<action>`. */
export const RECOVERY_ACTIONS = [
  'disable-all',
  'home',
  'preview-disable',
  'confirm-disable',
  'preview-rollback',
  'confirm-rollback',
  'preview-retry',
  'confirm-retry',
  'export-diagnostics',
  'show-diagnostics',
  'open-settings-document',
  'open-profile-patch',
  'open-profile-manifest',
  'open-profile-directory',
  'set-file-aside',
  'open-terminal',
  'open-profile-creator',
  'switch-profile',
  'rollback-last-known-good',
  'restart',
  'quit',
] as const

export type DesktopStartupRecoveryActionName = (typeof RECOVERY_ACTIONS)[number]

/** What a recovery may change of the profile whose start has failed. */
export interface DesktopStartupRecoverySnapshot {
  profileName: string
  /** In the order of the profile's manifest. */
  bundles: DesktopStartupRecoveryBundle[]
  pendingInstall?: DesktopStartupRecoveryPendingInstall
}

export interface DesktopStartupRecoveryBundle {
  /** Names the bundle for the life of the controller. */
  bundleId: string
  packageName: string
  status: 'active' | 'disabled'
  /** The product itself, a market, or the user. */
  owner: 'core' | 'managed' | 'external'
  action: 'disable' | null
}

/** A plugin install that no healthy start has confirmed yet. */
export interface DesktopStartupRecoveryPendingInstall {
  recoveryId: string
  packageName: string
  packageVersion: string
  phase: DesktopInstallRecoveryTransaction['phase']
  rollbackAvailable: boolean
  retryAvailable: boolean
}

/** An install that may be why starts fail keeps the user from the next one. One that no start has tried does not. */
export function needsDecision(install: DesktopStartupRecoveryPendingInstall | undefined): boolean {
  if (!install || install.phase === 'awaiting-restart') return false
  return install.rollbackAvailable || install.retryAvailable
}

/** Each preview can be confirmed once, until `expiresAt`. */
export interface DesktopStartupRecoveryDisablePreview {
  previewId: string
  packageName: string
  expiresAt: string
}

export interface DesktopStartupRecoveryInstallPreview extends DesktopStartupRecoveryDisablePreview {
  packageVersion: string
  action: 'rollback' | 'retry'
}

export type DesktopStartupRecoveryActionResult =
  | { action: 'disable'; packageName: string }
  | { action: 'retry'; packageName: string; status: 'retry-requested' }
  | {
      action: 'rollback'
      packageName: string
      status: 'restored' | 'already-restored'
      /** Copies of what the user or a program had changed since the install, as absolute paths. */
      filesSetAside: string[]
    }

/** A profile that the next start could run. */
export interface DesktopStartupRecoveryProfileEntry {
  name: string
  /** This start's. */
  current: boolean
  selectable: boolean
}

export interface DesktopStartupRecoveryAction {
  action: DesktopStartupRecoveryActionName
  /** What the action is about, or the right to do it. */
  id?: string
  name?: string
}
