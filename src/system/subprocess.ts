import { existsSync } from 'node:fs'
import path from 'node:path'
import type { SubprocessHandle, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import type { DesktopNpmRuntimeOptions } from '../runtimes/npm.ts'
import { appExecutable, hostModuleFile, plainScriptEnvironment } from './plain-script.ts'

const workflowWorker = hostModuleFile('@kestrove-ai/kvr-ptc-runtime-node/process')

/** The host's child processes, started so that the desktop's windowed program can be one of them. */
export class DesktopSubprocessRuntime extends LocalSubprocessRuntime {
  override spawn(spec: SubprocessSpec): SubprocessHandle {
    return super.spawn(adaptWorkflowWorker(spec, appExecutable, workflowWorker))
  }

  protected override windowsRunnerInvocation(): readonly [executable: string, script: string] | undefined {
    return appExecutable ? siteNodeRunner(this.ctx.get('desktopNpm')?.options) : undefined
  }
}

export default DesktopSubprocessRuntime

/** The host starts its workflow worker with its own program, which here runs a script only in plain-script mode. */
export function adaptWorkflowWorker(
  spec: SubprocessSpec,
  executable: string | undefined,
  worker: string | undefined,
): SubprocessSpec {
  const { argv } = spec
  const index = worker ? argv.indexOf(worker) : -1
  const start = index - (argv[index - 1] === '--experimental-vm-modules' ? 3 : 2)
  if (!executable || argv[start] !== executable || !argv[start + 1]?.startsWith('--max-old-space-size=')) return spec
  return { ...spec, env: plainScriptEnvironment(spec.env) }
}

/** Children of a console program get its console, and no window of their own. */
export function siteNodeRunner(
  site: Pick<DesktopNpmRuntimeOptions, 'nodeExecutable' | 'preloadPath'> | undefined,
): readonly [executable: string, script: string] | undefined {
  if (!site?.nodeExecutable) return undefined
  const script = path.join(path.dirname(site.preloadPath), 'subprocess-runner.js')
  return existsSync(script) ? [site.nodeExecutable, script] : undefined
}
