import type { SubprocessExit, SubprocessHandle, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live, Service } from '@kestrove-ai/ravlin'
import { z } from 'zod'

export type PwshSpec = Omit<SubprocessSpec, 'argv'>

/** The service `commandSandbox`, where a plugin brings one. */
export interface CommandSandbox {
  /** The command line that runs `argv` with fewer rights. */
  confine(argv: readonly string[], spec: PwshSpec, signal: AbortSignal): Promise<readonly string[]>
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Runs the commands of agents on Windows. */
    pwsh: SandboxPwshExecutor
    commandSandbox: CommandSandbox
  }
}

const Config = defineConfig({
  /** Without one, the first PowerShell of the search path. */
  pwshPath: live(z.string().default('')),
})

export type PwshConfig = ConfigOf<typeof Config>

/** Windows' own PowerShell writes in the system's code page, and hands other programs no more than ASCII. */
const SPEAK_UTF8 = 'try { $OutputEncoding = [Console]::OutputEncoding = [Text.UTF8Encoding]::new() } catch {}'

export class SandboxPwshExecutor extends Service {
  static readonly inject = ['subprocess']
  static readonly Config = Config
  readonly #config: PwshConfig

  constructor(ctx: Context, config: PwshConfig) {
    super(ctx, 'pwsh')
    this.#config = config
  }

  /** Settles when the command runs, in a PowerShell of its own. */
  start(command: string, spec: PwshSpec): Promise<SubprocessHandle> {
    const prepare = async (signal: AbortSignal) => {
      const script = `${SPEAK_UTF8}; ${command}`
      const argv = [await this.#findPwsh(), '-NoLogo', '-NoProfile', '-NonInteractive', '-Command', script]
      return (await this.ctx.get('commandSandbox')?.confine(argv, spec, signal)) ?? argv
    }
    return new Promise((resolve, reject) => {
      this.executeArgv(spec, prepare, resolve).catch(reject)
    })
  }

  /** Runs a command line, or the one that `argv` prepares, to its end. */
  async executeArgv(
    spec: PwshSpec,
    argv: readonly string[] | ((signal: AbortSignal) => Promise<readonly string[]>),
    started?: (handle: SubprocessHandle) => void,
  ): Promise<SubprocessExit> {
    const prepared = typeof argv === 'function' ? await argv(spec.signal ?? new AbortController().signal) : argv
    const handle = this.ctx.subprocess.spawn({ ...spec, argv: prepared })
    started?.(handle)
    return handle.done
  }

  async #findPwsh(): Promise<string> {
    const { subprocess } = this.ctx
    return this.#config.pwshPath.get() || (await subprocess.resolveExecutable('pwsh').catch(() => 'powershell.exe'))
  }
}
