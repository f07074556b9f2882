import type { Readable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import type { SubprocessExit, SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { type Context, Service } from '@kestrove-ai/ravlin'
import { isPackageChange, pnpmArguments } from '../profiles/packages/pnpm-commands.ts'
import { pnpmEnvironment } from '../profiles/packages/pnpm-environment.ts'
import { takeBackMarks } from '../profiles/plugins/disabled-bundles.ts'
import { manifestPath } from '../profiles/profile-manifest.ts'
import { DesktopInstallRecoveryStore } from '../recovery/install-recovery.ts'
import {
  assertNoNul,
  receiptInstallOptions,
  validatedArgs,
  validateExternalMarketInstallArgs,
} from './install-arguments.ts'
import { assertAbsolutePath, type DesktopPnpmBootstrap, validateBootstrap } from './pnpm-bootstrap.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopPnpm: DesktopPnpmService
  }
}

export const name = 'desktop-pnpm'
export const inject = ['desktopPnpmBootstrap', 'subprocess']

export function apply(ctx: Context): void {
  new DesktopPnpmService(ctx, ctx.desktopPnpmBootstrap)
}

/** A running command. The caller reads the streams; `done` settles when nothing of the command runs any more. */
export interface DesktopPnpmOperation {
  stdout: Readable
  stderr: Readable
  done: Promise<SubprocessExit>
  cancel(): void
}

/** The market's receipt for one install. */
export interface DesktopPluginReceipt {
  packageName: string
  packageVersion: string
  receiptId: string
}

export interface DesktopPluginInstallRequest {
  /** Extra arguments for pnpm. */
  pnpmOptions?: readonly string[]
  invokingDir: string
  recovery: DesktopPluginReceipt
  signal?: AbortSignal
}

interface Command extends Purpose {
  argv: string[]
  cwd: string
  signal?: AbortSignal
}

interface Purpose {
  /** The package that the command adds. */
  packageName?: string
  /** The protected install that it carries out. */
  transactionId?: string
  /** It changes the manifest without the lock that the host's own command takes. */
  isUnlocked?: boolean
}

interface ActiveOperation {
  child: SubprocessHandle
  done: Promise<SubprocessExit>
}

const GRACE_MS = 3_000

/** pnpm and the `kvr plugin` command for the profile of this start, one run at a time. */
export class DesktopPnpmService extends Service {
  private readonly bootstrap: DesktopPnpmBootstrap
  private readonly installRecovery: DesktopInstallRecoveryStore
  private active: ActiveOperation | undefined
  /** A protected install that has been admitted and has no child yet. */
  private preparation: Promise<unknown> | undefined
  private closed = false

  constructor(ctx: Context, bootstrap: DesktopPnpmBootstrap) {
    validateBootstrap(bootstrap)
    const installRecovery = new DesktopInstallRecoveryStore({
      userData: bootstrap.userData,
      profileName: bootstrap.activeProfileName,
      profileDir: bootstrap.activeProfileDir,
      generationId: bootstrap.generationId,
    })
    // Nobody must see a service that its bootstrap can't carry.
    super(ctx, 'desktopPnpm')
    this.bootstrap = bootstrap
    this.installRecovery = installRecovery
    ctx.effect(() => () => this.close(), 'kvr-plugin-desktop: active pnpm operation teardown')
  }

  /** Runs pnpm itself in the profile. */
  run(args: readonly string[], signal?: AbortSignal): DesktopPnpmOperation {
    const { appExecutable, clearEnvironmentPath, pnpmBinPath, activeProfileDir } = this.bootstrap
    const pnpmArgs = pnpmArguments(validatedArgs(args))
    return this.start({
      argv: [appExecutable, '--import', pathToFileURL(clearEnvironmentPath).href, pnpmBinPath, ...pnpmArgs],
      cwd: activeProfileDir,
      signal,
      isUnlocked: isPackageChange(pnpmArgs[0]!),
    })
  }

  /** Runs `kvr plugin`. Only a market with its own boundary may add a package this way. */
  runPlugin(args: readonly string[], invokingDir: string, signal?: AbortSignal): DesktopPnpmOperation {
    const pluginArgs = validatedArgs(args)
    if (pluginArgs[0] !== 'add') return this.startPlugin(pluginArgs, invokingDir, signal)
    if (this.bootstrap.externalMarketInstallEnabled) {
      return this.runExternalMarketPluginInstall(pluginArgs, invokingDir, signal)
    }
    throw new Error('kvr-plugin-desktop: plugin add must use the recoverable install boundary')
  }

  runExternalMarketPluginInstall(
    args: readonly string[],
    invokingDir: string,
    signal?: AbortSignal,
  ): DesktopPnpmOperation {
    if (!this.bootstrap.externalMarketInstallEnabled) {
      throw new Error(
        'kvr-plugin-desktop: external Market plugin install is unavailable for the selected Market provider',
      )
    }
    const { pluginArgs, packageName } = validateExternalMarketInstallArgs(args)
    return this.startPlugin(pluginArgs, invokingDir, signal, { packageName })
  }

  /** `installPlugin` for callers that bring the whole argument list. */
  async runPluginInstall(
    args: readonly string[],
    invokingDir: string,
    recovery: DesktopPluginReceipt,
    signal?: AbortSignal,
  ): Promise<DesktopPnpmOperation> {
    const pnpmOptions = receiptInstallOptions(args, `${recovery.packageName}@${recovery.packageVersion}`)
    return this.installPlugin({ pnpmOptions, invokingDir, recovery, signal })
  }

  async canInstallPlugin(): Promise<boolean> {
    return !this.closed && !this.isBusy() && (await this.installRecovery.read()) === undefined
  }

  /** Adds one package so that the next start verifies it. A failed install is taken back before `done` settles. */
  async installPlugin(request: DesktopPluginInstallRequest): Promise<DesktopPnpmOperation> {
    const { pnpmOptions = [], invokingDir, signal } = request
    const options = [...pnpmOptions]
    assertNoNul(options)
    assertAbsolutePath(invokingDir, 'plugin invoking directory')
    this.admit(signal)
    const preparation = this.startInstall(options, { ...request.recovery }, invokingDir, signal)
    this.preparation = preparation
    try {
      return await preparation
    } finally {
      this.preparation = undefined
    }
  }

  /** Receipts whose install was taken back at a start, for the market to forget. */
  async recoveredInstallReceiptIds(): Promise<string[]> {
    const transaction = await this.installRecovery.read()
    return transaction?.phase === 'rolled-back' ? [transaction.receiptId] : []
  }

  async acknowledgeRecoveredInstall(receiptId: string): Promise<void> {
    const transaction = await this.installRecovery.read()
    if (transaction?.phase !== 'rolled-back' || transaction.receiptId !== receiptId) return
    await this.installRecovery.clear(transaction.transactionId)
  }

  /** Takes back an install of this start that the host has found unfit. False when there is none with this receipt. */
  async rollbackPluginInstall(receiptId: string): Promise<boolean> {
    const transaction = await this.installRecovery.read()
    if (transaction?.receiptId !== receiptId) return false
    const { transactionId, createdByGeneration, phase } = transaction
    if (createdByGeneration !== this.bootstrap.generationId) {
      throw new Error('kvr-plugin-desktop: plugin install recovery belongs to another generation')
    }
    if (phase !== 'rolled-back' && phase !== 'prepared' && phase !== 'awaiting-restart') {
      throw new Error(`kvr-plugin-desktop: plugin install recovery cannot roll back phase ${phase}`)
    }
    await this.installRecovery.takeBack(transactionId)
    return true
  }

  private startPlugin(
    args: readonly string[],
    invokingDir: string,
    signal?: AbortSignal,
    purpose?: Purpose,
  ): DesktopPnpmOperation {
    const { appExecutable, kvrBootstrapPath, activeProfileName } = this.bootstrap
    assertAbsolutePath(invokingDir, 'plugin invoking directory')
    return this.start({
      argv: [appExecutable, '--expose-internals', kvrBootstrapPath, 'plugin', '--profile', activeProfileName, ...args],
      cwd: invokingDir,
      signal,
      ...purpose,
    })
  }

  private async startInstall(
    options: readonly string[],
    recovery: DesktopPluginReceipt,
    invokingDir: string,
    signal?: AbortSignal,
  ): Promise<DesktopPnpmOperation> {
    const { transactionId } = await this.installRecovery.begin(recovery)
    try {
      const { packageName, packageVersion } = recovery
      const args = ['add', ...options, `${packageName}@${packageVersion}`]
      return this.startPlugin(args, invokingDir, signal, { packageName, transactionId })
    } catch (error) {
      await this.installRecovery.takeBack(transactionId)
      throw error
    }
  }

  private start({ argv, cwd, signal, ...purpose }: Command): DesktopPnpmOperation {
    this.admit(signal, purpose.transactionId !== undefined)
    const child = this.ctx.subprocess.spawn({
      argv,
      cwd,
      stdio: { stdin: 'ignore', stdout: 'pipe', stderr: 'pipe' },
      graceMs: GRACE_MS,
      signal,
      env: pnpmEnvironment(this.bootstrap),
    })
    const { stdout, stderr } = child
    if (!stdout || !stderr) {
      child.terminate()
      throw new Error('kvr-plugin-desktop: desktop pnpm subprocess did not expose piped output')
    }
    const done = this.settle(child, purpose)
    // The caller hears of a failure through `done`, or has lost interest.
    done.catch(() => undefined)
    this.active = { child, done }
    return { stdout, stderr, done, cancel: () => child.terminate() }
  }

  /** Tested and taken without any wait in between, so that only one gets through. */
  private admit(signal: AbortSignal | undefined, isPrepared = false): void {
    if (this.closed) throw new Error('kvr-plugin-desktop: desktop pnpm generation is closed')
    if (isPrepared ? this.active : this.isBusy()) {
      throw new Error('kvr-plugin-desktop: another desktop pnpm operation is already running')
    }
    signal?.throwIfAborted()
  }

  private isBusy(): boolean {
    return this.active !== undefined || this.preparation !== undefined
  }

  private async settle(child: SubprocessHandle, purpose: Purpose): Promise<SubprocessExit> {
    const finished = this.finish(child, purpose)
    // An earlier install that still awaits its restart is taken back together with what this command changes.
    // Lock and log are ready long before the command can write.
    const follow = () => this.installRecovery.rewriteProfile(() => finished)
    const manifest = manifestPath(this.bootstrap.activeProfileDir)
    const followed = purpose.isUnlocked ? withFileLock(manifest, follow) : !purpose.transactionId && follow()
    await Promise.allSettled([finished, followed])
    this.active = undefined
    return finished
  }

  private async finish(child: SubprocessHandle, { packageName, transactionId }: Purpose): Promise<SubprocessExit> {
    let exit: SubprocessExit | undefined
    try {
      exit = await child.done
      return exit
    } finally {
      // What still runs could still write to the profile.
      await child.waitForExit()
      const isDone = exit?.exitCode === 0 && exit.signal === null
      if (transactionId && isDone) await this.installRecovery.seal(transactionId)
      else if (transactionId) await this.installRecovery.takeBack(transactionId)
      if (isDone && packageName)
        await takeBackMarks(this.bootstrap.userData, this.bootstrap.activeProfileName, [packageName])
    }
  }

  private async close(): Promise<void> {
    this.closed = true
    await this.preparation?.catch(() => undefined)
    this.active?.child.terminate()
    await this.active?.done.catch(() => undefined)
  }
}
