import type { Readable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import type { SubprocessExit, SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { type Context, Service } from '@kestrove-ai/ravlin'
import { DESKTOP_INSTALL_RECOVERY_STATE_ENV, userDataOfInstallLog } from '../profiles/backups/install-log.ts'
import { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { isPackageChange, pnpmArguments } from '../profiles/packages/pnpm-commands.ts'
import { pnpmEnvironment } from '../profiles/packages/pnpm-environment.ts'
import { installRestoredPackages } from '../profiles/packages/profile-materializer.ts'
import { addPlugins, type InstallingProfile, type PluginReceipt } from '../profiles/plugins/plugin-changes.ts'
import { manifestPath } from '../profiles/profile-manifest.ts'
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

export interface DesktopPluginInstallRequest {
  /** Extra arguments for pnpm. */
  pnpmOptions?: readonly string[]
  invokingDir: string
  recovery: PluginReceipt
  signal?: AbortSignal
}

interface Command {
  argv: string[]
  cwd: string
  signal?: AbortSignal
}

/** What a command belongs to, from its start until nothing of it is left. Settles like the command. */
type Course = (end: Promise<SubprocessExit>) => Promise<SubprocessExit>

const GRACE_MS = 3_000

/** pnpm and the `kvr plugin` command for the profile of this start, one run at a time. */
export class DesktopPnpmService extends Service {
  readonly #bootstrap: DesktopPnpmBootstrap
  readonly #userData: string
  readonly #installRecovery: DesktopInstallRecoveryStore
  /** The one operation, until nothing of it is left. */
  #active: Promise<unknown> | undefined
  #child: SubprocessHandle | undefined
  #closed = false

  constructor(ctx: Context, bootstrap: DesktopPnpmBootstrap) {
    validateBootstrap(bootstrap)
    const userData = userDataOfInstallLog(bootstrap.installRecoveryStatePath)
    const installRecovery = new DesktopInstallRecoveryStore({
      userData,
      profileName: bootstrap.activeProfileName,
      profileDir: bootstrap.activeProfileDir,
      generationId: bootstrap.generationId,
    })
    // No plugin must see a service that its bootstrap can't carry.
    super(ctx, 'desktopPnpm')
    this.#bootstrap = bootstrap
    this.#userData = userData
    this.#installRecovery = installRecovery
    ctx.effect(() => () => this.#close(), 'kvr-plugin-desktop: active pnpm operation teardown')
  }

  /** Runs pnpm itself in the profile. */
  run(args: readonly string[], signal?: AbortSignal): DesktopPnpmOperation {
    const { appExecutable, clearEnvironmentPath, pnpmBinPath, activeProfileDir } = this.#bootstrap
    const pnpmArgs = pnpmArguments(validatedArgs(args))
    const command = {
      argv: [appExecutable, '--import', pathToFileURL(clearEnvironmentPath).href, pnpmBinPath, ...pnpmArgs],
      cwd: activeProfileDir,
      signal,
    }
    if (!isPackageChange(pnpmArgs[0]!)) return this.#start(command)
    // The host's own command takes this lock itself.
    return this.#start(command, (end) =>
      withFileLock(manifestPath(activeProfileDir), () => this.#followed(end)).catch(() => end),
    )
  }

  /** Runs `kvr plugin`. Only a market with its own boundary may add a package this way. */
  runPlugin(args: readonly string[], invokingDir: string, signal?: AbortSignal): DesktopPnpmOperation {
    const pluginArgs = validatedArgs(args)
    if (pluginArgs[0] !== 'add') return this.#start(this.#pluginCommand(pluginArgs, invokingDir, signal))
    if (this.#bootstrap.externalMarketInstallEnabled) {
      return this.runExternalMarketPluginInstall(pluginArgs, invokingDir, signal)
    }
    throw new Error('kvr-plugin-desktop: plugin add must use the recoverable install boundary')
  }

  runExternalMarketPluginInstall(
    args: readonly string[],
    invokingDir: string,
    signal?: AbortSignal,
  ): DesktopPnpmOperation {
    if (!this.#bootstrap.externalMarketInstallEnabled) {
      throw new Error(
        'kvr-plugin-desktop: external Market plugin install is unavailable for the selected Market provider',
      )
    }
    const { pluginArgs, packageName } = validateExternalMarketInstallArgs(args)
    return this.#start(this.#pluginCommand(pluginArgs, invokingDir, signal), async (end) => {
      const added = addPlugins(this.#profile, { targets: [packageName] }, () => end.then(isSuccess))
      // Whatever the profile is like, the command has to end first.
      await Promise.allSettled([added, end])
      await added
      return end
    })
  }

  /** `installPlugin` for callers that bring the whole argument list. */
  async runPluginInstall(
    args: readonly string[],
    invokingDir: string,
    recovery: PluginReceipt,
    signal?: AbortSignal,
  ): Promise<DesktopPnpmOperation> {
    const pnpmOptions = receiptInstallOptions(args, `${recovery.packageName}@${recovery.packageVersion}`)
    return this.installPlugin({ pnpmOptions, invokingDir, recovery, signal })
  }

  async canInstallPlugin(): Promise<boolean> {
    return !this.#closed && !this.#active && (await this.#installRecovery.read()) === undefined
  }

  /** Adds one package so that the next start verifies it. A failed install is taken back before `done` settles. */
  async installPlugin(request: DesktopPluginInstallRequest): Promise<DesktopPnpmOperation> {
    const { pnpmOptions = [], invokingDir, signal } = request
    const options = [...pnpmOptions]
    assertNoNul(options)
    assertAbsolutePath(invokingDir, 'plugin invoking directory')
    const recovery = { ...request.recovery }
    const { packageName, packageVersion } = recovery
    this.#admit(signal)
    const started = Promise.withResolvers<SubprocessHandle>()
    const install = async () => {
      let exit: SubprocessExit | undefined
      await addPlugins(this.#profile, { targets: [packageName], receipt: recovery }, async () => {
        const args = ['add', ...options, `${packageName}@${packageVersion}`]
        const child = this.#spawn(this.#pluginCommand(args, invokingDir, signal))
        started.resolve(child)
        exit = await endOf(child)
        return isSuccess(exit)
      })
      return exit!
    }
    const done = this.#occupy(install())
    done.catch(started.reject)
    return operationOf(await started.promise, done)
  }

  /** Receipts whose install was taken back at a start, for the market to forget. */
  async recoveredInstallReceiptIds(): Promise<string[]> {
    const transaction = await this.#installRecovery.read()
    return transaction?.phase === 'rolled-back' ? [transaction.receiptId] : []
  }

  async acknowledgeRecoveredInstall(receiptId: string): Promise<void> {
    const transaction = await this.#installRecovery.read()
    if (transaction?.phase !== 'rolled-back' || transaction.receiptId !== receiptId) return
    await this.#installRecovery.clear(transaction.transactionId)
  }

  /** Takes back an install of this start that the host has found unfit. False when there is none with this receipt. */
  async rollbackPluginInstall(receiptId: string): Promise<boolean> {
    const transaction = await this.#installRecovery.read()
    if (transaction?.receiptId !== receiptId) return false
    const { transactionId, createdByGeneration, phase } = transaction
    if (createdByGeneration !== this.#bootstrap.generationId) {
      throw new Error('kvr-plugin-desktop: plugin install recovery belongs to another generation')
    }
    if (phase !== 'rolled-back' && phase !== 'prepared' && phase !== 'awaiting-restart') {
      throw new Error(`kvr-plugin-desktop: plugin install recovery cannot roll back phase ${phase}`)
    }
    await this.#installRecovery.takeBack(transactionId)
    await this.#profile.restorePackages()
    return true
  }

  get #profile(): InstallingProfile {
    const bootstrap = this.#bootstrap
    const installRecovery = this.#installRecovery
    const ctx = this.ctx
    const { activeProfileName: profileName, activeProfileDir: profileDir } = bootstrap
    const userData = this.#userData
    const restorePackages = () => installRestoredPackages({ ...bootstrap, profileDir }, ctx.logger)
    return { profileName, profileDir, userData, installRecovery, restorePackages }
  }

  #pluginCommand(args: readonly string[], invokingDir: string, signal?: AbortSignal): Command {
    const { appExecutable, kvrBootstrapPath, activeProfileName } = this.#bootstrap
    assertAbsolutePath(invokingDir, 'plugin invoking directory')
    return {
      argv: [appExecutable, '--expose-internals', kvrBootstrapPath, 'plugin', '--profile', activeProfileName, ...args],
      cwd: invokingDir,
      signal,
    }
  }

  /** Lock and log of a course are ready long before its command can write. */
  #start(command: Command, course: Course = (end) => this.#followed(end)): DesktopPnpmOperation {
    this.#admit(command.signal)
    const child = this.#spawn(command)
    return operationOf(child, this.#occupy(course(endOf(child))))
  }

  /** An earlier install that still awaits its restart is taken back together with what this command changes. */
  #followed(end: Promise<SubprocessExit>): Promise<SubprocessExit> {
    return this.#installRecovery.rewriteProfile(() => end)
  }

  /** Tested and taken without any wait in between, so that only one gets through. */
  #admit(signal: AbortSignal | undefined): void {
    if (this.#closed) throw new Error('kvr-plugin-desktop: desktop pnpm generation is closed')
    if (this.#active) throw new Error('kvr-plugin-desktop: another desktop pnpm operation is already running')
    signal?.throwIfAborted()
  }

  #occupy(operation: Promise<SubprocessExit>): Promise<SubprocessExit> {
    const done = operation.finally(() => {
      this.#active = undefined
      this.#child = undefined
    })
    // The caller hears of a failure through the operation, or has lost interest.
    done.catch(() => undefined)
    this.#active = done
    return done
  }

  #spawn({ argv, cwd, signal }: Command): SubprocessHandle {
    // An install may have been prepared meanwhile.
    if (this.#closed) throw new Error('kvr-plugin-desktop: desktop pnpm generation is closed')
    signal?.throwIfAborted()
    const child = this.ctx.subprocess.spawn({
      argv,
      cwd,
      stdio: { stdin: 'ignore', stdout: 'pipe', stderr: 'pipe' },
      graceMs: GRACE_MS,
      signal,
      // The command leaves the install log to this process.
      env: { ...pnpmEnvironment(this.#bootstrap), [DESKTOP_INSTALL_RECOVERY_STATE_ENV]: '' },
    })
    if (!child.stdout || !child.stderr) {
      child.terminate()
      throw new Error('kvr-plugin-desktop: desktop pnpm subprocess did not expose piped output')
    }
    this.#child = child
    return child
  }

  async #close(): Promise<void> {
    this.#closed = true
    this.#child?.terminate()
    await this.#active?.catch(() => undefined)
  }
}

function operationOf(child: SubprocessHandle, done: Promise<SubprocessExit>): DesktopPnpmOperation {
  return { stdout: child.stdout!, stderr: child.stderr!, done, cancel: () => child.terminate() }
}

async function endOf(child: SubprocessHandle): Promise<SubprocessExit> {
  try {
    return await child.done
  } finally {
    // What still runs could still write to the profile.
    await child.waitForExit()
  }
}

function isSuccess({ exitCode, signal }: SubprocessExit): boolean {
  return exitCode === 0 && signal === null
}
