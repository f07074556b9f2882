import type { DesktopLocale } from '../../common/native-texts.ts'
import type { DesktopStartupStage } from '../../health/startup-contract.ts'
import type {
  DesktopStartupRecoveryDisablePreview,
  DesktopStartupRecoveryInstallPreview,
  DesktopStartupRecoveryProfileEntry,
  DesktopStartupRecoverySnapshot,
} from '../../recovery/startup-recovery-controller-contract.ts'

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

/** The page reads no longer one. */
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
