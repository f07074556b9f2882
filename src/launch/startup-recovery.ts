import { existsSync } from 'node:fs'
import path from 'node:path'
import { PROFILE_PATCH_FILENAME } from '@kestrove-ai/kvr-app-boot'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { messageOf } from '../common/message-of.ts'
import type { ProfileMaterializationOptions } from '../profiles/packages/profile-materializer.ts'
import { manifestPath } from '../profiles/profile-manifest.ts'
import { readDesktopProfileState } from '../profiles/profile-selection-state.ts'
import { listHomeFiles, setHomeFileAside } from '../recovery/home-files.ts'
import type { DesktopInstallRecoveryStore } from '../recovery/install-recovery.ts'
import { isNamedIn } from '../recovery/named-in-failure.ts'
import { profileCheckpoint, RecoveryActions } from '../recovery/recovery-actions.ts'
import { DesktopStartupRecoveryController } from '../recovery/startup-recovery-controller.ts'
import { exportDiagnostics } from '../window/diagnostics-export.ts'
import type { NativeFatalRecoveryOperations } from './recovery-window/native-fatal-recovery.ts'

interface StartupRecoveryOptions {
  userData: string
  generationId: string
  home: string
  profileName: string
  profileDir: string
  installRecovery: DesktopInstallRecoveryStore
  installation: Omit<ProfileMaterializationOptions, 'profileDir'>
  /** Answers whether the host is stopped. */
  stopHost(): Promise<boolean>
  logger: { error(text: string): void }
}

/** What can be done about a start that fails, from the moment on at which its profile is known. */
export type StartupRecovery = ReturnType<typeof createStartupRecovery>

export function createStartupRecovery(options: StartupRecoveryOptions) {
  const { userData, generationId, home, profileName, profileDir, stopHost, logger } = options
  const controller = new DesktopStartupRecoveryController({
    pluginState: { profileName, homeDir: home, userData },
    generationId,
    installRecovery: options.installRecovery,
    currentGeneration: () => ({ profileName: readDesktopProfileState(userData).active, generationId }),
    logger,
  })
  const actions = new RecoveryActions({ ...options, exportDiagnostics })
  const checkpoint = () => profileCheckpoint({ userData, home, profileName, logger })
  const profilePatch = path.join(profileDir, PROFILE_PATCH_FILENAME)
  const formerSettings = path.join(home, 'settings.yaml')
  return {
    controller,
    actions,
    /** Answers whether the profile's packages have to follow its files, which a restore has put back. */
    async finishRestore(): Promise<boolean> {
      // A profile that is still to be made was never restored.
      if (!existsSync(profileDir)) return false
      try {
        const kept = checkpoint()
        if (!kept.wasRestored) return false
        await withFileLock(manifestPath(profileDir), () => kept.finishRestore())
        return true
      } catch (error) {
        logger.error(`kvr-plugin-desktop: a profile restore could not be finished: ${messageOf(error)}`)
        return false
      }
    },
    /** Called when the profile has started well. */
    keepProfile(): void {
      try {
        checkpoint().captureHealthy()
      } catch (error) {
        logger.error(`kvr-plugin-desktop: failed to checkpoint the healthy profile configuration: ${messageOf(error)}`)
      }
    },
    /** For a user who mends the profile by hand. */
    configurationPaths: {
      // The one of earlier versions may still be there to be taken over.
      settingsDocument: existsSync(formerSettings) ? formerSettings : profilePatch,
      profilePatch,
      profileManifest: manifestPath(profileDir),
      profileDirectory: profileDir,
    },
    isNamedIn: (failure: string, packageName: string) => isNamedIn(failure, packageName, profileDir),
    homeFiles: {
      list: () => listHomeFiles(home),
      setAside: (name: string) => setHomeFileAside(home, name),
    },
    /** Answers the change, which is made once the user has confirmed it. That answers where the former files are. */
    async prepareDisable(): Promise<() => Promise<string>> {
      if (!(await stopHost())) throw new Error('Plugin Host did not stop; configuration was not changed.')
      const previewId = await controller.previewDisableAll()
      return async () => {
        const backup = await controller.executeDisableAll(previewId)
        logger.error(`kvr-plugin-desktop: third-party plugin recovery backup: ${backup}`)
        return backup
      }
    },
    /** An install that keeps plugins from being switched off, and the way back from it. */
    async pendingInstall(): Promise<NativeFatalRecoveryOperations['pendingInstall']> {
      const install = (await controller.snapshot().catch(() => undefined))?.pendingInstall
      if (!install?.rollbackAvailable) return undefined
      const restore = async () => {
        const { previewId } = await controller.previewRollback(install.recoveryId)
        await controller.executeInstallAction(previewId)
      }
      return { packageName: install.packageName, restore }
    },
  }
}
