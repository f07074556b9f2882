import { messageOf } from '../common/message-of.ts'
import type { PreparedProfileRollback } from '../recovery/recovery-actions.ts'
import { showProfileCheckpointRestoreNotice } from '../recovery/startup-notices.ts'
import { nativeDialogs } from './native-application.ts'
import type { Startup } from './startup.ts'
import type { StartupRecovery } from './startup-recovery.ts'

/** For the settings page: ends this start for the profile that last started well, once the page has its answer. */
export function prepareProfileRollback(start: Startup, recovery: StartupRecovery) {
  const rollback = recovery.actions.prepareRollback()
  const { targetProfile } = rollback
  return {
    response: { accepted: true, restartRequired: true, targetProfile } as const,
    afterResponse: () => restoreProfile(start, rollback),
  }
}

async function restoreProfile(
  { logger, progress, question }: Startup,
  { targetProfile, run }: PreparedProfileRollback,
): Promise<void> {
  try {
    const filesSetAside = await run()
    progress.stateCommit?.restoreLastKnownGoodProfile()
    await showProfileCheckpointRestoreNotice(targetProfile, { ...nativeDialogs(), logger }, filesSetAside)
    await question.follow('restart')
  } catch (error) {
    const message = messageOf(error)
    logger.error(`kvr-plugin-desktop: explicit last-known-good Profile restore failed: ${message}`)
    await question.interrupt(`The requested last-known-good Profile restore could not be completed: ${message}`)
  }
}
