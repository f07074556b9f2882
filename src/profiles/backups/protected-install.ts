import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { lstat, rm } from 'node:fs/promises'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { inUserData } from '../../common/user-data.ts'
import { assertDesktopProfileName } from '../profile-name.ts'
import { BackupFolders, isInstallerRunning, noteInstaller } from './backup-folders.ts'
import { assertOpaqueId, InstallLog, identityOf, isTerminal, resolveAbsolute } from './install-log.ts'
import type {
  DesktopInstallFailureReason,
  DesktopInstallRecoveryClaim,
  DesktopInstallRecoveryTransaction,
  DesktopInstallRestoreResult,
} from './install-record.ts'
import { isPackageName, isPackageVersion } from './install-record.ts'
import { backUpProfile, readBackups, readImages, restoreProfile } from './protected-files.ts'
import { WaitingInstalls } from './waiting-installs.ts'

const MAX_DETAIL = 4000

/** There is room for one install, and this profile's is yet to be tried by a start. */
export class PendingInstall extends Error {
  readonly profileName: string

  constructor(profileName: string) {
    super('kvr-plugin-desktop: another plugin install recovery transaction is pending')
    this.profileName = profileName
  }
}

interface StoreOptions {
  userData: string
  profileName: string
  profileDir: string
  /** One start of the application, or one run of the command line. */
  generationId: string
  now?: () => number
}

/**
 * The write-ahead log of one protected plugin install: the profile's package files as they were, and
 * how far the install has come. At every moment a later start can tell what to do: go on, bring the
 * files back byte for byte, or ask.
 *
 * Every writer of the profile takes the manifest's lock first and the log's then.
 */
export class DesktopInstallRecoveryStore {
  readonly #statePath: string
  readonly #log: InstallLog
  readonly #profileName: string
  readonly #profileDir: string
  readonly #generationId: string
  readonly #now: () => number
  readonly #backups: BackupFolders
  readonly #waiting: WaitingInstalls

  constructor({ userData, profileName, profileDir, generationId, now = Date.now }: StoreOptions) {
    this.#statePath = inUserData(resolveAbsolute(userData, 'user data directory'), 'installRecovery')
    this.#backups = new BackupFolders(this.#statePath)
    this.#waiting = new WaitingInstalls(this.#statePath, this.#backups)
    assertDesktopProfileName(profileName)
    this.#profileName = profileName
    this.#profileDir = resolveAbsolute(profileDir, 'plugin install recovery profile directory')
    this.#log = new InstallLog(this.#statePath, profileName, this.#profileDir)
    assertOpaqueId(generationId, 'generation id')
    this.#generationId = generationId
    this.#now = now
  }

  /** Takes no lock: who acts on the answer does it through the other operations, which look again. */
  read(): Promise<DesktopInstallRecoveryTransaction | undefined> {
    return this.#log.read()
  }

  /** Whether an install could begin: none is in the log, and the profile's files are of a kind that it can keep. */
  async isFree(): Promise<boolean> {
    try {
      readImages(this.#profileDir)
      return ((await this.read()) ?? (await this.#waiting.read(this.#log.profileIdentity))) === undefined
    } catch {
      return false
    }
  }

  /** Keeps the profile's files before an install changes them. */
  async begin(install: {
    packageName: string
    packageVersion: string
    receiptId: string
  }): Promise<DesktopInstallRecoveryTransaction> {
    const { packageName, packageVersion, receiptId } = install
    if (!isPackageName(packageName)) {
      throw new Error('kvr-plugin-desktop: invalid plugin install recovery package name')
    }
    if (!isPackageVersion(packageVersion)) {
      throw new Error('kvr-plugin-desktop: invalid plugin install recovery package version')
    }
    assertOpaqueId(receiptId, 'receipt id')
    return this.#log.locked(async (found) => {
      const pending = found ?? (await this.#waiting.read(this.#log.profileIdentity))
      if (pending) throw new PendingInstall(pending.profileName)
      if (!(await lstat(this.#profileDir)).isDirectory()) {
        throw new Error('kvr-plugin-desktop: plugin install recovery profile directory must be a real directory')
      }
      await this.#backups.removeAbandoned(await this.#waiting.transactionIds())
      const transactionId = randomUUID()
      const backupDir = this.#backups.before(transactionId)
      this.#backups.make(backupDir)
      try {
        const files = await backUpProfile(this.#profileDir, backupDir)
        await noteInstaller(backupDir)
        // Last, so that a record always has all of its backups.
        return await this.#log.write({
          version: 1,
          transactionId,
          profileName: this.#profileName,
          profileIdentity: this.#log.profileIdentity,
          packageName,
          packageVersion,
          receiptId,
          createdByGeneration: this.#generationId,
          createdAt: this.#time(),
          phase: 'prepared',
          files,
        })
      } catch (error) {
        // The record may stand there although its write has failed, and must not outlive its backups.
        await rm(this.#statePath, { force: true })
          .then(() => rm(backupDir, { recursive: true, force: true }))
          .catch(() => undefined)
        throw error
      }
    })
  }

  /** The install succeeded: the next start verifies it. */
  seal(transactionId: string): Promise<DesktopInstallRecoveryTransaction> {
    return this.#log.change(transactionId, async (record) => {
      if (record.phase === 'awaiting-restart') return record
      if (record.phase !== 'prepared' || record.createdByGeneration !== this.#generationId) {
        throw new Error(
          `kvr-plugin-desktop: plugin install recovery transaction cannot be sealed in phase ${record.phase}`,
        )
      }
      const sealed = await this.#sealed(record)
      if (!sealed.files[0]!.after!.present) {
        throw new Error('kvr-plugin-desktop: installed profile package.json is unavailable')
      }
      return this.#log.write(sealed)
    })
  }

  /** The install that this generation began has failed: what it left is taken back, and forgotten. */
  async takeBack(transactionId: string): Promise<void> {
    await this.restoreCurrentInstall(transactionId, 'install-failed')
    await this.clear(transactionId)
  }

  restoreCurrentInstall(
    transactionId: string,
    failureReason: DesktopInstallFailureReason,
  ): Promise<DesktopInstallRestoreResult> {
    return this.#log.changeProfile(transactionId, async (record) => {
      if (record.phase !== 'prepared') return this.#rollBack(record, failureReason)
      if (record.createdByGeneration !== this.#generationId) {
        throw new Error('kvr-plugin-desktop: plugin install recovery belongs to another generation')
      }
      return this.#rollBack(await this.#log.write(await this.#sealed(record)), failureReason)
    })
  }

  /**
   * Makes room at a start: the install of another profile waits beside the log for a start of its own. What has waited
   * there for this one comes back.
   */
  async bringOwn(): Promise<void> {
    // As at nearly every start.
    if (!existsSync(this.#statePath) && !this.#waiting.has(this.#log.profileIdentity)) return
    await this.#log.lock(async () => {
      const record = await this.read()
      if (record) {
        if (this.#log.owns(record) || (record.phase === 'prepared' && (await this.#isInstalling(record)))) return
        if (this.#log.isGone(record)) await this.#forget(record)
        else await this.#waiting.add(record)
      }
      await this.#waiting.bringBack(this.#log.profileIdentity)
    })
  }

  /** For a profile that is deleted. */
  async forgetWaiting(profileDir: string): Promise<void> {
    await this.#log.lock(() => this.#waiting.forget(identityOf(profileDir)))
  }

  /** Takes charge of the log at a start. With the `failure` that the last one has left, it asks, and loads no plugin. */
  claim(failure?: string): Promise<DesktopInstallRecoveryClaim> {
    return this.#log.locked(async (record) => {
      if (!record) return { action: 'none' }
      if (!this.#log.owns(record)) return { action: 'deferred', reason: 'profile-mismatch', transaction: record }
      if (isTerminal(record)) return { action: 'terminal', transaction: record }
      const { phase } = record
      const isVerifyingHere = record.verifyingGeneration === this.#generationId
      if (phase === 'verifying' && isVerifyingHere) return { action: 'verify', transaction: record }
      if (phase === 'verifying' && !record.isChanged) {
        return prompt(await this.#fail(record, 'startup-unconfirmed', failure))
      }
      if (
        record.createdByGeneration === this.#generationId ||
        (phase === 'retry-requested' && isVerifyingHere) ||
        (phase === 'prepared' && (await this.#isInstalling(record)))
      ) {
        return { action: 'deferred', reason: 'origin-generation', transaction: record }
      }
      if (phase === 'recovery-pending' && !record.isChanged) return prompt(record)
      // Half of a rollback is nothing that a start could verify.
      if (phase === 'prepared' || phase === 'manual-recovery-required' || record.rollbackStartedAt) {
        return prompt(await this.#fail(record, 'interrupted-install'))
      }
      // Whoever loads it verifies it.
      if (failure !== undefined) return { action: 'none' }
      const verifying = await this.#log.write({
        ...record,
        phase: 'verifying',
        failureReason: undefined,
        failureDetail: undefined,
        isChanged: undefined,
        verifyingGeneration: this.#generationId,
        verificationStartedAt: this.#time(),
      })
      return { action: 'verify', transaction: verifying }
    })
  }

  /** The start that verifies the install has failed. */
  recordFailure(
    transactionId: string,
    failureReason: DesktopInstallFailureReason,
    detail?: string,
  ): Promise<DesktopInstallRecoveryTransaction> {
    return this.#log.change(transactionId, async (record) => {
      if (record.phase === 'recovery-pending') return record
      this.#assertVerifying(record)
      return this.#fail(record, failureReason, detail)
    })
  }

  /** A plugin was removed, perhaps the one that the user was to decide about: the next start tries what is left. */
  async tryAgain(): Promise<void> {
    await this.#log.locked(async (record) => {
      if (!record || !this.#log.owns(record)) return
      if (record.phase === 'verifying' || record.phase === 'recovery-pending') {
        await this.#log.write({ ...record, isChanged: true })
      }
    })
  }

  /** The user wants to start with the changed profile once more. */
  requestRetry(transactionId: string): Promise<DesktopInstallRecoveryTransaction> {
    return this.#log.change(transactionId, async (record) => {
      if (record.phase !== 'recovery-pending') {
        throw new Error('kvr-plugin-desktop: plugin install recovery transaction is not awaiting a recovery choice')
      }
      return this.#log.write({
        ...record,
        phase: 'retry-requested',
        verifyingGeneration: this.#generationId,
        rollbackStartedAt: undefined,
      })
    })
  }

  markRollbackNotified(transactionId: string): Promise<DesktopInstallRecoveryTransaction> {
    return this.#log.change(transactionId, async (record) => {
      if (record.phase !== 'rolled-back') {
        throw new Error('kvr-plugin-desktop: only a rolled-back plugin install can be marked notified')
      }
      return record.rollbackNotifiedAt ? record : this.#log.write({ ...record, rollbackNotifiedAt: this.#time() })
    })
  }

  markHealthy(transactionId: string): Promise<DesktopInstallRecoveryTransaction> {
    return this.#log.change(transactionId, async (record) => {
      if (record.phase === 'verified') return record
      this.#assertVerifying(record)
      return this.#log.write({ ...record, phase: 'verified', verifiedAt: this.#time() })
    })
  }

  /**
   * Brings the profile's files back to how they were before the install. Those that someone else has
   * changed are set aside first.
   */
  restore(transactionId: string, failureReason?: DesktopInstallFailureReason): Promise<DesktopInstallRestoreResult> {
    return this.#log.changeProfile(transactionId, (record) => this.#rollBack(record, failureReason))
  }

  /** The files that a rollback has set aside. They outlast the record. */
  filesSetAside(transactionId: string): string[] {
    return this.#backups.filesSetAside(transactionId)
  }

  /** Forgets an install that has ended well or was taken back. */
  clear(transactionId: string): Promise<void> {
    return this.#log.change(transactionId, async ({ phase }) => {
      if (phase !== 'verified' && phase !== 'rolled-back') {
        throw new Error('kvr-plugin-desktop: non-terminal plugin install recovery transaction cannot be cleared')
      }
      await this.#forget({ transactionId })
    })
  }

  /** Puts a record that can't be read out of the way of starts and installs; answers its new place. */
  setRecordAside(): Promise<string> {
    return this.#log.setAside()
  }

  /** Runs a change that the application itself makes to the profile, so that it isn't taken for one of somebody else. */
  rewriteProfile<T>(work: () => T | Promise<T>): Promise<T> {
    return this.#log.rewriteProfile(work)
  }

  async #rollBack(
    record: DesktopInstallRecoveryTransaction,
    failureReason: DesktopInstallFailureReason | undefined,
  ): Promise<DesktopInstallRestoreResult> {
    if (record.phase === 'rolled-back') return { status: 'already-restored', transaction: record }
    if (record.phase === 'verified') {
      throw new Error('kvr-plugin-desktop: verified plugin install recovery transaction cannot be restored')
    }
    const { transactionId, files } = record
    const backups = readBackups(this.#backups.before(transactionId), files)
    const begun = await this.#log.write({ ...record, rollbackStartedAt: this.#time() })
    await restoreProfile(this.#profileDir, files, backups, () =>
      this.#backups.make(this.#backups.setAside(transactionId)),
    )
    const transaction = await this.#log.write({
      ...begun,
      phase: 'rolled-back',
      rollbackStartedAt: undefined,
      restoredAt: this.#time(),
      failureReason,
      mismatchedFiles: [],
    })
    return { status: 'restored', transaction }
  }

  /** The record with the profile's files as the install has left them. */
  async #sealed(record: DesktopInstallRecoveryTransaction): Promise<DesktopInstallRecoveryTransaction> {
    const images = readImages(this.#profileDir)
    const files = record.files.map((file, index) => ({ ...file, after: images[index]! }))
    return { ...record, phase: 'awaiting-restart', files, sealedAt: this.#time() }
  }

  #fail(record: DesktopInstallRecoveryTransaction, failureReason: DesktopInstallFailureReason, detail?: string) {
    const failureDetail = detail && maskSecrets(detail).slice(0, MAX_DETAIL)
    return this.#log.write({ ...record, phase: 'recovery-pending', failureReason, failureDetail })
  }

  #assertVerifying({ phase, verifyingGeneration }: DesktopInstallRecoveryTransaction): void {
    if (phase === 'verifying' && verifyingGeneration === this.#generationId) return
    throw new Error('kvr-plugin-desktop: plugin install recovery transaction is not verifying in this generation')
  }

  async #forget({ transactionId }: { transactionId: string }): Promise<void> {
    await rm(this.#statePath)
    await rm(this.#backups.before(transactionId), { recursive: true, force: true })
  }

  #isInstalling({ transactionId, createdAt }: DesktopInstallRecoveryTransaction): Promise<boolean> {
    return isInstallerRunning(this.#backups.before(transactionId), this.#now() - Date.parse(createdAt))
  }

  #time(): string {
    return new Date(this.#now()).toISOString()
  }
}

function prompt(transaction: DesktopInstallRecoveryTransaction): DesktopInstallRecoveryClaim {
  const reason = transaction.failureReason === 'interrupted-install' ? 'interrupted-install' : 'startup-unconfirmed'
  return { action: 'prompt', reason, transaction }
}
