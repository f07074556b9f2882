import { randomUUID } from 'node:crypto'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { messageOf } from '../common/message-of.ts'
import { type DesktopProfileCheckpoint, profileCheckpoint } from '../profiles/backups/profile-checkpoint.ts'
import type { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import type { ProfileMaterializationOptions } from '../profiles/packages/profile-materializer.ts'
import { installRestoredPackages } from '../profiles/packages/profile-materializer.ts'
import { bundleMarkFiles, setDamagedMarksAside } from '../profiles/plugins/disabled-bundles.ts'
import { createDesktopWebProfile, isSelectable, listDesktopProfiles } from '../profiles/profile-manager.ts'
import { manifestPath } from '../profiles/profile-manifest.ts'
import { assertDesktopProfileName } from '../profiles/profile-name.ts'
import { readDesktopProfileState, selectDesktopProfile } from '../profiles/profile-selection-state.ts'
import type { DesktopStartupRecoveryProfileEntry } from './recovery-page-contract.ts'

export interface NextProfileOptions {
  userData: string
  home: string
  /** The profile that this start runs. */
  profileName: string
  generationId: string
  installRecovery: Pick<DesktopInstallRecoveryStore, 'read' | 'restore'>
  installation: Omit<ProfileMaterializationOptions, 'profileDir'>
  /** Answers whether the host is stopped. */
  stopHost(): Promise<boolean>
  /** Answers the archive. */
  exportDiagnostics?: () => Promise<string>
  logger: Logger
}

interface Logger {
  error(text: string): void
}

/** A restore of the profile that last started well, which waits until the request for it was answered. */
export interface PreparedProfileRollback {
  targetProfile: string
  /** Answers the copies of what was replaced. The caller makes the profile the next one. */
  run(): Promise<string[]>
}

/** The profile that last started well, with the checkpoint that brings its files back. */
interface RestorableProfile {
  profileName: string
  profileDir: string
  checkpoint: DesktopProfileCheckpoint
}

const APP = 'kvr-plugin-desktop'

/** What one start can do about which profile the next one runs, and how that profile looks then. */
export class NextProfile {
  /** The recovery window hands it back with the one profile action that this start allows. */
  readonly token = randomUUID()
  readonly #options: NextProfileOptions
  #used = false
  #rollbackPrepared = false

  constructor(options: NextProfileOptions) {
    this.#options = options
  }

  /** Whether there is a profile to go back to. */
  get canRestore(): boolean {
    try {
      return !this.#used && this.#restorable() !== undefined
    } catch {
      return false
    }
  }

  list(): DesktopStartupRecoveryProfileEntry[] {
    return listDesktopProfiles(this.#options.home).map(({ name, webCapable, problem }) => ({
      name,
      current: name === this.#options.profileName,
      selectable: webCapable && problem === undefined,
    }))
  }

  switchProfile(name: string, token: string): void {
    const { home, userData } = this.#options
    this.#use(token)
    assertDesktopProfileName(name)
    this.#lastKnownGood()
    if (!isSelectable(home, name)) throw new Error(`${APP}: Profile ${JSON.stringify(name)} is unavailable`)
    this.#setDamagedMarksAside(name)
    selectDesktopProfile(userData, home, name)
  }

  createProfile(name: string): void {
    const { home, userData } = this.#options
    assertDesktopProfileName(name)
    this.#lastKnownGood()
    createDesktopWebProfile(home, name)
    this.#setDamagedMarksAside(name)
    selectDesktopProfile(userData, home, name)
  }

  /** From the recovery window. Answers the copies of what was replaced. */
  async restoreLastKnownGoodProfile(token: string): Promise<string[]> {
    this.#use(token)
    const { generationId, home, userData } = this.#options
    const target = this.#restorable()
    const filesSetAside = await this.#restore(target, `manual-${generationId}-${randomUUID()}`)
    selectDesktopProfile(userData, home, target.profileName)
    return filesSetAside
  }

  /** For the settings page. Refuses at once what can't be done. */
  prepareRollback(): PreparedProfileRollback {
    if (this.#rollbackPrepared) throw new Error(`${APP}: a last-known-good Profile restore is already pending`)
    const { generationId, profileName, userData } = this.#options
    const target = this.#restorable()
    this.#rollbackPrepared = true
    return {
      targetProfile: target.profileName,
      run: async () => {
        const { active, lastKnownGood } = readDesktopProfileState(userData)
        if (active !== profileName || lastKnownGood !== target.profileName) {
          throw new Error(`${APP}: Profile selection changed before recovery`)
        }
        return await this.#restore(target, `manual-${generationId}`)
      },
    }
  }

  #use(token: string): void {
    if (token !== this.token || this.#used) {
      throw new Error(`${APP}: the Profile recovery action is no longer valid`)
    }
    this.#used = true
  }

  /** Nothing is done to a profile that this start does not run. */
  #lastKnownGood(): string {
    const { active, lastKnownGood } = readDesktopProfileState(this.#options.userData)
    if (active !== this.#options.profileName) throw new Error(`${APP}: active Profile changed before recovery`)
    return lastKnownGood
  }

  /** The profile's own files may be what is broken, so they are not asked: a restore mends them. */
  #restorable(): RestorableProfile {
    const { userData, home, logger } = this.#options
    const profileName = this.#lastKnownGood()
    const profile = listDesktopProfiles(home).find(({ name }) => name === profileName)
    if (!profile) throw new Error(`${APP}: last-known-good Profile is unavailable`)
    const checkpoint = profile.exists ? profileCheckpoint({ userData, home, profileName, logger }) : undefined
    if (!checkpoint?.inspectRestore().snapshotExists) {
      throw new Error(`${APP}: no healthy configuration snapshot is available`)
    }
    return { profileName, profileDir: profile.dir, checkpoint }
  }

  async #restore({ profileName, profileDir, checkpoint }: RestorableProfile, attemptId: string): Promise<string[]> {
    const { installation, logger, stopHost } = this.#options
    if (!(await stopHost())) throw new Error(`${APP}: Host could not be stopped safely for Profile recovery`)
    await this.#saveDiagnostics()
    await this.#takeBackInstall(profileName)
    this.#setDamagedMarksAside(profileName)
    // The terminal may be installing something.
    const { status, filesSetAside } = await withFileLock(manifestPath(profileDir), () =>
      checkpoint.restoreLatest(attemptId),
    )
    if (status !== 'restored' || !(await installRestoredPackages({ ...installation, profileDir }, logger))) {
      throw new Error(`${APP}: healthy Profile snapshot was not restored`)
    }
    return filesSetAside
  }

  /** They would fail whatever profile starts next. */
  #setDamagedMarksAside(profileName: string): void {
    const { logger, userData } = this.#options
    for (const file of bundleMarkFiles(userData)) setDamagedMarksAside(file, profileName, logger)
  }

  async #saveDiagnostics(): Promise<void> {
    const { exportDiagnostics, logger } = this.#options
    if (!exportDiagnostics) return
    try {
      const archive = await exportDiagnostics()
      logger.error(`${APP}: startup diagnostics saved before profile restore: ${archive}`)
    } catch (error) {
      logger.error(`${APP}: failed to export diagnostics before profile restore: ${messageOf(error)}`)
    }
  }

  /** The next start would ask about an install whose changes are gone, and could bring back what was before it. */
  async #takeBackInstall(profileName: string): Promise<void> {
    const { installRecovery, logger } = this.#options
    try {
      const install = await installRecovery.read()
      if (install?.profileName !== profileName || install.phase === 'verified') return
      await installRecovery.restore(install.transactionId, install.failureReason ?? 'startup-failed')
    } catch (error) {
      logger.error(`${APP}: failed to take back a plugin install before profile restore: ${messageOf(error)}`)
    }
  }
}
