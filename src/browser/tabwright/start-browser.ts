import { spawn } from 'node:child_process'
import type { Spawn } from '../../common/watched-process.ts'

export interface StartBrowserOptions {
  signal?: AbortSignal
  spawn?: Spawn
  cancellation(): Error
  /** Said when the system gives no reason. */
  failure: string
}

/** Settles as soon as the program runs. It belongs to the user from then on, and nothing here ends it. */
export async function startBrowser(command: string, args: string[], options: StartBrowserOptions): Promise<void> {
  const { signal, cancellation, failure } = options
  const child = (options.spawn ?? spawn)(command, args, { shell: false, detached: true, stdio: 'ignore' })
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const abort = () => reject(cancellation())
  signal?.addEventListener('abort', abort)
  child.once('spawn', resolve)
  child.on('error', (error?: Error) => reject(error ?? new Error(failure)))
  try {
    await promise
  } finally {
    signal?.removeEventListener('abort', abort)
    child.unref()
  }
}
