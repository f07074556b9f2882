import { existsSync } from 'node:fs'
import path from 'node:path'
import type { PwshConfig, PwshSpec } from '@kestrove-ai/kvr-pwsh-sandbox'
import { SandboxPwshExecutor } from '@kestrove-ai/kvr-pwsh-sandbox'
import type { Context } from '@kestrove-ai/ravlin'
import { builtModule } from '../common/package-paths.ts'
import { appExecutable, hostModuleFile, plainScriptEnvironment } from './plain-script.ts'

type ExecuteArgv = SandboxPwshExecutor['executeArgv']

/** The host's PowerShell, which is never one that merely lies on the search path, in a sandbox that the desktop's program can start. */
export class DesktopWindowsPwshSandbox extends SandboxPwshExecutor {
  constructor(ctx: Context, config: PwshConfig) {
    super(ctx, desktopWindowsPwshConfig(config))
  }

  override executeArgv(...[spec, argv, started]: Parameters<ExecuteArgv>): ReturnType<ExecuteArgv> {
    const adapted = { ...spec }
    const adapt = (list: readonly string[]) => {
      const execution = adaptWindowsAclExecution(adapted, list)
      Object.assign(adapted, execution.spec)
      return execution.argv
    }
    const prepared = typeof argv === 'function' ? async (signal: AbortSignal) => adapt(await argv(signal)) : adapt(argv)
    return super.executeArgv(adapted, prepared, started)
  }
}

export default DesktopWindowsPwshSandbox

/** What tells a start of the host's sandbox from any other command. */
interface RunnerIdentities {
  platform: NodeJS.Platform
  appExecutable: string | undefined
  runner: string | undefined
  trampoline: string
}

const identities: RunnerIdentities = {
  platform: process.platform,
  appExecutable,
  runner: hostModuleFile('@kestrove-ai/kvr-sandbox-windows-acl/runner'),
  trampoline: builtModule('windows-acl-runner'),
}

/** The host starts its runner with its own program, which here runs a script only in plain-script mode. */
export function adaptWindowsAclExecution(
  spec: PwshSpec,
  argv: readonly string[],
  { platform, appExecutable: executable, runner, trampoline } = identities,
): { spec: PwshSpec; argv: readonly string[] } {
  if (platform !== 'win32' || !executable || !runner || argv[0] !== executable || argv[1] !== runner)
    return { spec, argv }
  return {
    spec: { ...spec, env: plainScriptEnvironment(spec.env) },
    // What runs in the sandbox must not inherit that mode.
    argv: [executable, trampoline, ...argv.slice(1)],
  }
}

export function desktopWindowsPwshConfig(
  config: PwshConfig,
  ...system: Parameters<typeof desktopWindowsPwshPath>
): PwshConfig {
  const { pwshPath } = config
  const found = pwshPath.get() ? undefined : desktopWindowsPwshPath(...system)
  return found ? { ...config, pwshPath: { get: () => pwshPath.get() || found } } : config
}

export function desktopWindowsPwshPath(
  { ProgramFiles = 'C:\\Program Files', SystemRoot = 'C:\\Windows' }: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (file: string) => boolean = existsSync,
): string | undefined {
  if (platform !== 'win32') return undefined
  return [
    path.win32.join(ProgramFiles, 'PowerShell', '7', 'pwsh.exe'),
    path.win32.join(SystemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
  ].find(exists)
}
