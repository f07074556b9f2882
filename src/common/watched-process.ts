import { type ChildProcess, execFile, type SpawnOptions, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { windowsProgram } from './windows-program.ts'

export type Spawn = (command: string, args: string[], options: SpawnOptions) => ChildProcess

export interface WatchedProcessOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** What the program reads; without it, its input is closed. Pieces are asked for as the program takes them. */
  input?: string | Uint8Array | AsyncIterable<Uint8Array>
  timeoutMs: number
  /** For each of the two streams. */
  maxOutputBytes: number
  signal?: AbortSignal
  spawn?: Spawn
}

export interface WatchedProcessResult {
  exitCode: number | null
  signal: NodeJS.Signals | null
  stdout: string
  stderr: string
  /** Why the program did not come to its own end. */
  stopped?: 'timeout' | 'output' | 'abort' | 'unreadable' | Error
}

const TERMINATION_GRACE_MS = 3000

/**
 * Runs a program to its end and collects what it says. One that takes too long, says too much or is
 * not wanted any more ends with everything that it started. Never fails: the result tells.
 */
export async function runToEnd(
  command: string,
  args: string[],
  options: WatchedProcessOptions,
): Promise<WatchedProcessResult> {
  const { cwd, env, input, timeoutMs, maxOutputBytes, signal } = options
  const nothing = { exitCode: null, signal: null, stdout: '', stderr: '' }
  if (signal?.aborted) return { ...nothing, stopped: 'abort' }
  let child: ChildProcess
  try {
    child = (options.spawn ?? spawn)(command, args, {
      cwd,
      env,
      shell: false,
      windowsHide: true,
      // Its own process group, which is ended as one.
      detached: process.platform !== 'win32',
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    })
  } catch (error) {
    return { ...nothing, stopped: error as Error }
  }

  let stopped: WatchedProcessResult['stopped']
  let killTimer: NodeJS.Timeout | undefined
  const stop = (reason: NonNullable<typeof stopped>) => {
    if (stopped !== undefined) return
    stopped = reason
    signalTree(child, 'SIGTERM')
    killTimer = setTimeout(() => signalTree(child, 'SIGKILL'), TERMINATION_GRACE_MS)
  }
  const closed = new Promise<Pick<WatchedProcessResult, 'exitCode' | 'signal'>>((resolve) => {
    child.once('close', (exitCode, endSignal) => resolve({ exitCode, signal: endSignal }))
    child.on('error', (error) => {
      stop(error)
      // A program that never started has nothing to close.
      if (child.pid === undefined) resolve(nothing)
    })
  })
  const stdout = collect(child.stdout, maxOutputBytes, () => stop('output'))
  const stderr = collect(child.stderr, maxOutputBytes, () => stop('output'))
  // Only a substitute for `spawn` can leave them out.
  if (!child.stdout || !child.stderr) stop('unreadable')
  if (child.stdin) feed(child.stdin, input).catch(stop)

  const timeout = setTimeout(() => stop('timeout'), timeoutMs)
  const abort = () => stop('abort')
  signal?.addEventListener('abort', abort)
  const end = await closed
  clearTimeout(timeout)
  clearTimeout(killTimer)
  signal?.removeEventListener('abort', abort)
  return { ...end, stdout: stdout(), stderr: stderr(), stopped }
}

/** Fails when the input does. A program may end without reading all of it. */
async function feed(stdin: Writable, input: WatchedProcessOptions['input']): Promise<void> {
  const closed = new Promise((resolve) => stdin.once('close', resolve))
  stdin.on('error', () => undefined)
  if (input === undefined || typeof input === 'string' || input instanceof Uint8Array) return void stdin.end(input)
  for await (const piece of input) {
    if (stdin.destroyed) return
    if (!stdin.write(piece)) await Promise.race([new Promise((resolve) => stdin.once('drain', resolve)), closed])
  }
  stdin.end()
}

/** The answer reads what came so far; from the first chunk over the limit on, nothing is kept. */
function collect(stream: Readable | null, limit: number, tooLong: () => void): () => string {
  const chunks: Buffer[] = []
  let size = 0
  stream?.on('data', (chunk: Buffer) => {
    size += chunk.length
    if (size > limit) tooLong()
    else chunks.push(chunk)
  })
  return () => Buffer.concat(chunks).toString('utf8')
}

function signalTree(child: ChildProcess, signal: NodeJS.Signals): void {
  const alone = () => {
    try {
      child.kill(signal)
    } catch {
      // Nothing is left to stop.
    }
  }
  const { pid } = child
  if (pid === undefined) alone()
  else if (process.platform === 'win32') {
    // There are no groups, and what is left behind would hold the output open for as long as it likes.
    const end = ['/PID', `${pid}`, '/T', '/F']
    execFile(windowsProgram('taskkill.exe'), end, { windowsHide: true }, (error) => error && alone())
  } else {
    try {
      process.kill(-pid, signal)
    } catch {
      // The group is gone, or was never made.
      alone()
    }
  }
}
