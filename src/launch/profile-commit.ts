import { messageOf } from '../common/message-of.ts'
import type { DesktopStartupFailureReason } from '../health/startup-contract.ts'
import type {
  DesktopInstallRecoveryClaim,
  DesktopInstallRecoveryTransaction,
} from '../profiles/backups/install-record.ts'
import type { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import type { beginDesktopProfileStartup } from '../profiles/profile-selection-state.ts'
import { markDesktopProfileFailed, markDesktopProfileHealthy } from '../profiles/profile-selection-state.ts'

export interface DesktopStartupStateCommitOptions {
  profile: ReturnType<typeof beginDesktopProfileStartup>
  userData: string
  installRecovery: Pick<DesktopInstallRecoveryStore, 'markHealthy' | 'recordFailure' | 'clear'>
  /** Answers whether the host is stopped. */
  quiesceForRecovery(): Promise<boolean>
  logger: { error(text: string): void }
}

/** Keeps the order in which one start changes what the next one will read. */
export class DesktopStartupStateCommit {
  readonly #options: DesktopStartupStateCommitOptions
  #verifying: DesktopInstallRecoveryTransaction | undefined
  #verifiedToClear: DesktopInstallRecoveryTransaction | undefined

  constructor(options: DesktopStartupStateCommitOptions) {
    this.#options = options
  }

  observeInstallRecoveryClaim(claim: DesktopInstallRecoveryClaim): void {
    if (claim.action === 'verify') this.#verifying = claim.transaction
    if (claim.action === 'terminal' && claim.transaction.phase === 'verified') this.#verifiedToClear = claim.transaction
  }

  /** Confirms the install first, so that a profile is never promoted with an install that isn't. */
  async commitHealthy(): Promise<void> {
    const { profile, userData, installRecovery, logger } = this.#options
    if (this.#verifying) {
      this.#verifiedToClear = await installRecovery.markHealthy(this.#verifying.transactionId)
      this.#verifying = undefined
    }
    markDesktopProfileHealthy(userData, profile.profileName)
    const verified = this.#verifiedToClear
    if (!verified) return
    try {
      await installRecovery.clear(verified.transactionId)
      this.#verifiedToClear = undefined
    } catch (error) {
      logger.error(`kvr-plugin-desktop: failed to clear verified plugin install recovery state: ${messageOf(error)}`)
    }
  }

  /** Stops the host before anything is written about the failure. */
  async commitFailure(failure: {
    appReady: boolean
    failureReason: DesktopStartupFailureReason
    /** What the user is told of it, also by the next start. */
    detail?: string
  }): Promise<{ route: DesktopStartupFailureRoute; recoveryActionsSafe: boolean }> {
    const { installRecovery, logger } = this.#options
    const verifying = this.#verifying
    const route = routeDesktopStartupFailure({
      appReady: failure.appReady,
      verifyingProtectedInstall: verifying !== undefined,
    })
    if (!(await this.#options.quiesceForRecovery())) return { route, recoveryActionsSafe: false }
    if (route === 'protected-install-recovery' && verifying) {
      const { packageName, transactionId } = verifying
      logger.error(
        `kvr-plugin-desktop: plugin install ${packageName} (${transactionId}) requires recovery after ${failure.failureReason}`,
      )
      try {
        await installRecovery.recordFailure(transactionId, failure.failureReason, failure.detail)
      } catch (error) {
        logger.error(
          `kvr-plugin-desktop: failed to persist plugin recovery choice state for ${packageName}: ${messageOf(error)}`,
        )
      }
    }
    return { route, recoveryActionsSafe: true }
  }

  /** Makes the last good profile the one that starts next; the caller has stopped the host. */
  restoreLastKnownGoodProfile(): string {
    return markDesktopProfileFailed(this.#options.userData, this.#options.profile.profileName).active
  }
}

export type DesktopStartupFailureRoute = 'stderr-only' | 'protected-install-recovery' | 'startup-recovery'

/** Decided from state alone: error texts are diagnostics, never authority for what may be changed. */
export function routeDesktopStartupFailure(context: {
  appReady: boolean
  verifyingProtectedInstall: boolean
}): DesktopStartupFailureRoute {
  if (!context.appReady) return 'stderr-only'
  return context.verifyingProtectedInstall ? 'protected-install-recovery' : 'startup-recovery'
}
