import { existsSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { SubprocessHandle, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import runtimeExecutable from 'desktop-webview/executable'
import type { DesktopNpmRuntimeOptions } from '../runtimes/npm.ts'

/** This process's own program when that is the desktop's, which opens no console and needs a switch to run scripts. */
const appExecutable = process.execPath === runtimeExecutable ? process.execPath : undefined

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

const workflowWorker = findWorkflowWorker()

function findWorkflowWorker(): string | undefined {
  try {
    return fileURLToPath(import.meta.resolve('@kestrove-ai/kvr-ptc-runtime-node/process'))
  } catch {
    // A host without workflows.
    return undefined
  }
}

/** The host starts its workflow worker with its own program, which here runs a script only in plain-script mode. */
export function adaptWorkflowWorker(
  spec: SubprocessSpec,
  executable: string | undefined,
  worker: string | undefined,
): SubprocessSpec {
  const { argv, env = {} } = spec
  const index = worker ? argv.indexOf(worker) : -1
  const start = index - (argv[index - 1] === '--experimental-vm-modules' ? 3 : 2)
  if (!executable || argv[start] !== executable || !argv[start + 1]?.startsWith('--max-old-space-size=')) return spec
  const others = Object.entries(env).filter(([name]) => name.toUpperCase() !== PLAIN_SCRIPT_SWITCH)
  return { ...spec, env: { ...Object.fromEntries(others), [PLAIN_SCRIPT_SWITCH]: '1' } }
}

/** Children of a console program get its console, and no window of their own. */
export function siteNodeRunner(
  site: Pick<DesktopNpmRuntimeOptions, 'nodeExecutable' | 'preloadPath'> | undefined,
): readonly [executable: string, script: string] | undefined {
  if (!site?.nodeExecutable) return undefined
  const script = path.join(path.dirname(site.preloadPath), 'subprocess-runner.js')
  return existsSync(script) ? [site.nodeExecutable, script] : undefined
}
