import type { DesktopInstallRecoveryTransaction } from './install-recovery.ts'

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
