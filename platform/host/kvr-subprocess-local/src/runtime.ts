import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { proxyEnvironmentForChild } from '@kestrove-ai/kvr-http-proxy'
import type { SubprocessHandle, SubprocessService, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { scrubbedParentEnv } from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'
import { overlay } from './environment.ts'
import { findExecutable } from './executables.ts'
import { Guard } from './guard.ts'
import { ProcessTree, TREE_ENV } from './process-tree.ts'
import { Subprocess } from './subprocess.ts'

/** Runs children on this machine and takes their whole trees along when it stops. */
export class LocalSubprocessRuntime extends Service implements SubprocessService {
  readonly #running = new Set<Subprocess>()
  readonly #guard = new Guard()
  #stopping = false

  constructor(ctx: Context) {
    super(ctx, 'subprocess')
    // Whoever leaves without stopping its services must not leave processes behind either.
    process.on('exit', this.#endNow)
  }

  spawn(spec: SubprocessSpec): SubprocessHandle {
    if (this.#stopping) throw new Error('the subprocess service has stopped')
    spec.signal?.throwIfAborted()
    const runner = process.platform === 'win32' ? this.windowsRunnerInvocation() : undefined
    const [executable = '', ...args] = [...(runner ?? []), ...spec.argv]
    const tree = randomUUID()
    const child = spawn(executable, args, {
      cwd: spec.cwd,
      env: { ...overlay(overlay(scrubbedParentEnv(), proxyEnvironmentForChild()), spec.env), [TREE_ENV]: tree },
      stdio: [spec.stdio.stdin, 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    if (child.pid === undefined) {
      child.once('error', () => undefined)
      const missing = existsSync(spec.cwd) ? executable : spec.cwd
      throw Object.assign(new Error(`could not start ${executable}: ${missing} is missing or not accessible`), {
        code: 'ENOENT',
      })
    }
    const release = spec.isGuarded && process.platform !== 'win32' ? this.#guard.watch(child.pid) : undefined
    const subprocess = new Subprocess(child, new ProcessTree(child.pid, tree, release), spec)
    this.#running.add(subprocess)
    void subprocess.gone.then(() => {
      this.#running.delete(subprocess)
      release?.()
    })
    return subprocess
  }

  resolveExecutable(
    name: string,
    environment: Readonly<Record<string, string | undefined>> = process.env,
  ): Promise<string> {
    return findExecutable(name, environment)
  }

  override async [Service.stop](): Promise<void> {
    this.#stopping = true
    await Promise.all([...this.#running].map((subprocess) => subprocess.end()))
    process.off('exit', this.#endNow)
  }

  /**
   * A console program and its script that start the children on Windows. They get the whole command
   * line as arguments, run it with their own folder, environment and streams, and end with its exit code.
   */
  protected windowsRunnerInvocation(): readonly [executable: string, script: string] | undefined {
    return undefined
  }

  readonly #endNow = () => {
    for (const subprocess of this.#running) subprocess.endNow()
  }
}
