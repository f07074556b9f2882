/*
 * Lets a recovery page change a profile's bundles after a failed start, in two steps: a preview
 * checks the target and yields a short-lived id, and executing that id checks again and makes the
 * change. `snapshot` comes first, since it gives out the ids that the previews for one bundle or
 * an install take. Three confirmation stores feed one executor, which admits a single operation at
 * a time. Reads of bundles and installs are framed by a check that this start is still the current
 * one. Outside the bulk path, failures leave as errors with a code and a text fit for the page.
 */
import { randomBytes } from 'node:crypto'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { messageOf } from '../common/message-of.ts'
import type { DesktopInstallRecoveryTransaction } from '../profiles/backups/install-record.ts'
import { isOpaqueId } from '../profiles/backups/install-record.ts'
import type { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { recoverDesktopProfileBundles } from '../profiles/plugins/bundle-recovery.ts'
import { Confirmations } from '../profiles/plugins/confirmations.ts'
import type { DesktopBundleInventoryItem } from '../profiles/plugins/disabled-bundles.ts'
import {
  bundleMarkFiles,
  DesktopPluginsError,
  disableDesktopProfileBundle,
  readDesktopProfileBundleInventory,
  setDamagedMarksAside,
} from '../profiles/plugins/disabled-bundles.ts'
import type { DesktopPluginStateBootstrap } from '../profiles/profile-bundles.ts'
import { isSafePackageName } from '../profiles/profile-bundles.ts'
import { assertDesktopProfileName } from '../profiles/profile-name.ts'
import type {
  DesktopStartupRecoveryActionResult,
  DesktopStartupRecoveryBundle,
  DesktopStartupRecoveryDisablePreview,
  DesktopStartupRecoveryInstallPreview,
  DesktopStartupRecoveryPendingInstall,
  DesktopStartupRecoverySnapshot,
} from './recovery-page-contract.ts'

export interface DesktopStartupRecoveryControllerOptions {
  pluginState: DesktopPluginStateBootstrap
  generationId: string
  installRecovery: Pick<
    DesktopInstallRecoveryStore,
    'read' | 'requestRetry' | 'restore' | 'filesSetAside' | 'rewriteProfile'
  >
  /** The packages that a market has installed. */
  managedPackageNames?: () => Promise<string[]>
  /** The start that counts at this moment. */
  currentGeneration(): { profileName: string; generationId: string }
  logger: { error(text: string): void }
  now?: () => number
}

/**
 * The keys double as the error codes. `#refusing` also looks up the codes of `DesktopPluginsError`
 * here: one that is a key passes with its own text, another one is replaced. Removing a key
 * therefore changes what the page gets to see.
 */
const MESSAGES = {
  'state-unavailable': 'Desktop recovery state is unavailable.',
  'invalid-target': 'The Desktop plugin target is no longer available.',
  'immutable-target': 'This Desktop bundle cannot be disabled.',
  'already-disabled': 'This Desktop bundle is already disabled.',
  'preview-expired': 'The Desktop recovery confirmation expired or was already used.',
  'operation-in-progress': 'Another Desktop recovery operation is already running.',
  'operation-failed': 'Unable to apply the Desktop recovery operation.',
  'generation-changed': 'This Desktop recovery generation is no longer active.',
}

/** Callers tell it apart by its code; its text can be shown as it stands. */
export class DesktopStartupRecoveryControllerError extends Error {
  override readonly name = 'DesktopStartupRecoveryControllerError'
  readonly code: keyof typeof MESSAGES

  constructor(code: keyof typeof MESSAGES, message = MESSAGES[code], options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/**
 * A longer list is dropped as a whole and not cut. At 1,024 names it still counts; at 1,025 no
 * package shows as managed.
 */
const MAX_MANAGED_PACKAGES = 1024

/** Phases in which the user can still decide against an install. */
const ROLLBACK_PHASES: readonly DesktopInstallRecoveryTransaction['phase'][] = [
  'prepared',
  'awaiting-restart',
  'verifying',
  'recovery-pending',
  'manual-recovery-required',
]

interface InstallAction {
  action: 'rollback' | 'retry'
  /** The install as the user has seen it. */
  seen: DesktopInstallRecoveryTransaction
}

/**
 * The one authority that may change a profile while no host runs. It belongs to one start: a preview
 * names the change, and executing it, once, makes it. Nothing here loads a plugin or reads its files.
 */
export class DesktopStartupRecoveryController {
  readonly #options: DesktopStartupRecoveryControllerOptions
  readonly #profileName: string
  /**
   * From package name to the random id that the page knows it by. Snapshots fill it and drop
   * packages that are no longer listed.
   */
  readonly #bundleIds = new Map<string, string>()
  readonly #disablePreviews: Confirmations<string>
  readonly #installPreviews: Confirmations<InstallAction>
  /** A new one voids the one before. */
  readonly #bulkPreview: Confirmations<true>
  /**
   * Shared by all three kinds of confirmation, so a running rollback also keeps a bundle from
   * being disabled meanwhile.
   */
  #operationActive = false
  #disposed = false

  constructor(options: DesktopStartupRecoveryControllerOptions) {
    const { pluginState, generationId, now = Date.now } = options
    assertDesktopProfileName(pluginState.profileName)
    if (!isOpaqueId(generationId)) throw new Error('kvr-plugin-desktop: invalid startup recovery generation id')
    for (const [what, value] of Object.entries({
      'Vantrel home': pluginState.homeDir,
      'user data directory': pluginState.userData,
    })) {
      if (isAbsolutePath(value)) continue
      throw new Error(`kvr-plugin-desktop: startup recovery ${what} must be an absolute path without NUL`)
    }
    this.#options = options
    this.#profileName = pluginState.profileName
    this.#disablePreviews = new Confirmations(now)
    this.#installPreviews = new Confirmations(now)
    this.#bulkPreview = new Confirmations(now, 1)
  }

  snapshot(): Promise<DesktopStartupRecoverySnapshot> {
    return this.#refusing('state-unavailable', async () => {
      // Three separate reads, one after the other; a failure of the managed names is the one that
      // doesn't fail the snapshot. Ids are given out after the last read, so a failed snapshot
      // leaves the known ids as they were.
      const inventory = await this.#current(() => this.#inventory())
      const managed = await this.#managedPackageNames()
      const install = await this.#current(() => this.#pendingInstall())
      return {
        profileName: this.#profileName,
        bundles: this.#projectBundles(inventory, managed),
        ...(install && { pendingInstall: projectInstall(install) }),
      }
    })
  }

  /** Only for a bundle that a snapshot has listed. */
  previewDisable(bundleId: string): Promise<DesktopStartupRecoveryDisablePreview> {
    return this.#refusing('state-unavailable', async () => {
      this.#assertCurrentGeneration()
      // The map runs from name to id, so the id has to be searched for. One that was not handed
      // out, or that a later snapshot dropped, finds nothing and ends as `invalid-target`.
      const packageName = [...this.#bundleIds].find(([, id]) => id === bundleId)?.[0]
      if (packageName === undefined) throw new DesktopStartupRecoveryControllerError('invalid-target')
      await this.#authorizeDisable(packageName)
      return { packageName, ...this.#disablePreviews.add('disable', packageName) }
    })
  }

  executeDisable(previewId: string): Promise<DesktopStartupRecoveryActionResult> {
    return this.#refusing('operation-failed', () =>
      this.#execute(this.#disablePreviews, previewId, async (packageName) => {
        // The preview may be minutes old, so the target is checked anew. The same check goes along
        // as a callback, which lets the disabling code repeat it at its own moment.
        await this.#authorizeDisable(packageName)
        // Remote control is switched in the profile's manifest, which the install log watches.
        await this.#options.installRecovery.rewriteProfile(() =>
          disableDesktopProfileBundle(
            this.#options.pluginState,
            packageName,
            () => this.#authorizeDisable(packageName),
            'startupRecovery',
          ),
        )
        return { action: 'disable', packageName }
      }),
    )
  }

  /** The way back to the product's own bundles. Answers the id for `executeDisableAll`. */
  async previewDisableAll(): Promise<string> {
    // Stands outside `#refusing`, as `executeDisableAll` does, so an error reaches the caller with
    // its own text and without a log line from there.
    await this.#authorizeDisableAll()
    return this.#bulkPreview.add('disable', true).previewId
  }

  /** Answers the folder that keeps the former files. Failures name it too, so they pass unchanged. */
  executeDisableAll(previewId: string): Promise<string> {
    const { logger, pluginState } = this.#options
    const [own, recovery] = bundleMarkFiles(pluginState.userData)
    const work = async () => {
      // The order matters: the bulk disabling leaves its marks in the recovery file, so a damaged
      // one has to go first. The own file follows after success; if the step between throws, it
      // stays where it was.
      setDamagedMarksAside(recovery, this.#profileName, logger)
      const backup = await recoverDesktopProfileBundles(pluginState, () => this.#authorizeDisableAll())
      // No start needs them once all that was added is off.
      setDamagedMarksAside(own, this.#profileName, logger)
      return backup
    }
    return this.#execute(this.#bulkPreview, previewId, work, 'Another recovery operation is running.')
  }

  previewRollback(recoveryId: string): Promise<DesktopStartupRecoveryInstallPreview> {
    return this.#previewInstallAction('rollback', recoveryId)
  }

  previewRetry(recoveryId: string): Promise<DesktopStartupRecoveryInstallPreview> {
    return this.#previewInstallAction('retry', recoveryId)
  }

  executeInstallAction(previewId: string): Promise<DesktopStartupRecoveryActionResult> {
    return this.#refusing('operation-failed', () =>
      this.#execute(this.#installPreviews, previewId, async ({ action, seen }) => {
        const { transactionId, packageName } = seen
        // Read anew and compared by phase: a confirmation given for `recovery-pending` must not
        // act on an install that has moved to `retry-requested`.
        const found = await this.#requirePendingInstall(transactionId)
        // Another process has gone on with it.
        if (found.phase !== seen.phase) throw new DesktopStartupRecoveryControllerError('preview-expired')
        const { installRecovery } = this.#options
        if (action === 'retry') {
          await installRecovery.requestRetry(transactionId)
          return { action, packageName, status: 'retry-requested' }
        }
        // A record without a reason is restored as `startup-failed`. The reason comes from the
        // fresh record, not from the one seen at the preview.
        const { status } = await installRecovery.restore(transactionId, found.failureReason ?? 'startup-failed')
        return { action, packageName, status, filesSetAside: installRecovery.filesSetAside(transactionId) }
      }),
    )
  }

  dispose(): void {
    // From here on each generation check fails, so later calls are refused. Work under way is not
    // awaited; its next check stops it, if one is still to come.
    this.#disposed = true
    this.#bundleIds.clear()
    for (const previews of [this.#disablePreviews, this.#installPreviews, this.#bulkPreview]) previews.clear()
  }

  #previewInstallAction(
    action: InstallAction['action'],
    recoveryId: string,
  ): Promise<DesktopStartupRecoveryInstallPreview> {
    return this.#refusing('state-unavailable', async () => {
      const seen = await this.#requirePendingInstall(recoveryId)
      const { packageName, packageVersion, rollbackAvailable, retryAvailable } = projectInstall(seen)
      // The rule is the one the page was shown. `verifying` allows a rollback but no retry,
      // `recovery-pending` allows both, `retry-requested` neither.
      if (!(action === 'rollback' ? rollbackAvailable : retryAvailable)) {
        throw new DesktopStartupRecoveryControllerError('invalid-target')
      }
      return { packageName, packageVersion, action, ...this.#installPreviews.add(action, { action, seen }) }
    })
  }

  /** One at a time. From the moment it is taken a confirmation is spent, whatever follows. */
  async #execute<Change, Result>(
    previews: Confirmations<Change>,
    previewId: string,
    work: (change: Change) => Promise<Result>,
    busy?: string,
  ): Promise<Result> {
    // The order protects the confirmation: a start that is over or a busy controller refuses
    // before `take`, so the id isn't spent. No await lies between testing the flag and setting it,
    // so two calls can't both get through.
    this.#assertCurrentGeneration()
    if (this.#operationActive) throw new DesktopStartupRecoveryControllerError('operation-in-progress', busy)
    const change = previews.take(previewId)
    if (change === undefined) throw new DesktopStartupRecoveryControllerError('preview-expired')
    this.#operationActive = true
    try {
      // The await keeps the flag set until the work has settled; returning the bare promise would
      // run `finally` at once.
      return await work(change)
    } finally {
      this.#operationActive = false
    }
  }

  async #authorizeDisable(packageName: string): Promise<void> {
    const inventory = await this.#current(() => this.#inventory())
    const item = inventory.find((other) => other.packageName === packageName)
    // Absent, then immutable, then disabled: a core bundle is refused with `immutable-target`
    // whatever its status.
    if (!item) throw new DesktopStartupRecoveryControllerError('invalid-target')
    if (!item.mutable) throw new DesktopStartupRecoveryControllerError('immutable-target')
    if (item.status === 'disabled') throw new DesktopStartupRecoveryControllerError('already-disabled')
  }

  async #authorizeDisableAll(): Promise<void> {
    if (!(await this.#current(() => this.#pendingInstall()))) return
    throw new DesktopStartupRecoveryControllerError(
      'operation-failed',
      'Resolve the protected installation by rollback or retry before resetting third-party plugins.',
    )
  }

  async #requirePendingInstall(recoveryId: string): Promise<DesktopInstallRecoveryTransaction> {
    const install = await this.#current(() => this.#pendingInstall())
    // Without a pending install the left side is undefined and equals no id, so that case ends as
    // `invalid-target` too.
    if (install?.transactionId === recoveryId) return install
    throw new DesktopStartupRecoveryControllerError('invalid-target')
  }

  async #pendingInstall(): Promise<DesktopInstallRecoveryTransaction | undefined> {
    const record = await this.#options.installRecovery.read()
    if (record?.profileName !== this.#profileName) return undefined
    return record.phase === 'verified' || record.phase === 'rolled-back' ? undefined : record
  }

  #inventory(): DesktopBundleInventoryItem[] {
    return readDesktopProfileBundleInventory(this.#options.pluginState)
  }

  /** Says only whose a bundle is, so a list that can't be used counts as none. */
  async #managedPackageNames(): Promise<Set<string>> {
    // No function, or a rejected promise, gives undefined. One unacceptable name empties the set
    // as well, and then managed packages show as `external`.
    const names = await this.#options.managedPackageNames?.().catch(() => undefined)
    const isUsable = names && names.length <= MAX_MANAGED_PACKAGES && names.every(isSafePackageName)
    return new Set(isUsable ? names : [])
  }

  #projectBundles(
    inventory: readonly DesktopBundleInventoryItem[],
    managed: ReadonlySet<string>,
  ): DesktopStartupRecoveryBundle[] {
    // Forgetting absent packages keeps the map no larger than the list, and a package that returns
    // gets a new id. A Map allows deleting while its keys are walked.
    const listed = new Set(inventory.map(({ packageName }) => packageName))
    for (const packageName of this.#bundleIds.keys()) if (!listed.has(packageName)) this.#bundleIds.delete(packageName)
    return inventory.map(({ packageName, status, mutable }) => ({
      bundleId: this.#bundleId(packageName),
      packageName,
      status,
      owner: !mutable ? 'core' : managed.has(packageName) ? 'managed' : 'external',
      action: mutable && status === 'active' ? 'disable' : null,
    }))
  }

  #bundleId(packageName: string): string {
    // 24 random bytes become 32 base64url characters. The id is kept from its first use, so the
    // ids on an open page survive another snapshot.
    const id = this.#bundleIds.get(packageName) ?? `bundle_${randomBytes(24).toString('base64url')}`
    this.#bundleIds.set(packageName, id)
    return id
  }

  /** What was read counts only if this start is the current one before and after. */
  async #current<T>(read: () => Promise<T> | T): Promise<T> {
    // The first check saves reading for a start that is over; the second drops a value if another
    // start took over during the read.
    this.#assertCurrentGeneration()
    const value = await read()
    this.#assertCurrentGeneration()
    return value
  }

  #assertCurrentGeneration(): void {
    const { currentGeneration, generationId } = this.#options
    try {
      // `#disposed` is asked first, so a disposed controller doesn't call out any more. Name and
      // id must both match, and a thrown error counts as no match.
      const current = this.#disposed ? undefined : currentGeneration()
      if (current?.profileName === this.#profileName && current.generationId === generationId) return
    } catch {
      // The selection can't be read, so it doesn't tell which start is the current one.
    }
    throw new DesktopStartupRecoveryControllerError('generation-changed')
  }

  /** Turns every failure into one that can be shown; what that hides stands in the log. */
  async #refusing<T>(otherwise: keyof typeof MESSAGES, work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (error) {
      if (error instanceof DesktopStartupRecoveryControllerError) throw error
      if (error instanceof DesktopPluginsError && error.code in MESSAGES) {
        throw new DesktopStartupRecoveryControllerError(error.code as keyof typeof MESSAGES, error.message)
      }
      const cause = error instanceof DesktopPluginsError ? (error.cause ?? error) : error
      this.#options.logger.error(`kvr-plugin-desktop: startup recovery operation failed: ${messageOf(cause)}`)
      // A `DesktopPluginsError` with a code that the table lacks becomes `operation-failed` even
      // in a snapshot, where a plain error becomes `state-unavailable`.
      const code = error instanceof DesktopPluginsError ? 'operation-failed' : otherwise
      throw new DesktopStartupRecoveryControllerError(code, undefined, { cause })
    }
  }
}

/**
 * The single place where phases become choices: the snapshot shows these two flags and the install
 * previews enforce them, so what is offered and what is accepted stay the same.
 */
function projectInstall(install: DesktopInstallRecoveryTransaction): DesktopStartupRecoveryPendingInstall {
  const { transactionId, packageName, packageVersion, phase } = install
  return {
    recoveryId: transactionId,
    packageName,
    packageVersion,
    phase,
    rollbackAvailable: ROLLBACK_PHASES.includes(phase),
    retryAvailable: phase === 'recovery-pending',
  }
}
