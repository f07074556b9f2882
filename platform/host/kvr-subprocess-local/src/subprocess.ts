import type { ChildProcess } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises'
import type { SubprocessExit, SubprocessHandle, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { OutputTail } from './output-tail.ts'
import type { ProcessTree } from './process-tree.ts'

/** Time for the last output to arrive when a descendant holds the stream open after the child's end. */
const DRAIN_MS = 200
/** No pipe holds more. */
const MAX_PIPE_BYTES = 4 * 1024 * 1024
/** Time for the forced end. */
const KILL_MS = 5_000

/** One started child with its tree. */
export class Subprocess implements SubprocessHandle {
  readonly stdin?: Writable
  readonly stdout?: Readable
  readonly stderr?: Readable
  readonly collected: { stdout?: OutputTail; stderr?: OutputTail }
  readonly done: Promise<SubprocessExit>
  /** Settles when nothing of the tree runs any more. */
  readonly gone: Promise<void>
  readonly #tree: ProcessTree
  readonly #graceMs: number
  #finished = false
  #ending: Promise<void> | undefined

  constructor(child: ChildProcess, tree: ProcessTree, spec: SubprocessSpec) {
    const { stdout, stderr } = spec.stdio
    this.#tree = tree
    this.#graceMs = spec.graceMs
    this.stdin = child.stdin ?? undefined
    this.stdout = stdout === 'pipe' ? child.stdout! : undefined
    this.stderr = stderr === 'pipe' ? child.stderr! : undefined
    this.collected = {
      stdout: stdout === 'pipe' ? undefined : new OutputTail(child.stdout!, stdout.maxBytes),
      stderr: stderr === 'pipe' ? undefined : new OutputTail(child.stderr!, stderr.maxBytes),
    }
    // A child that ends before it has read everything must not end the host.
    child.stdin?.on('error', () => undefined)
    const exit = new Promise<SubprocessExit>((resolve) => {
      child.once('exit', (exitCode, signal) => resolve({ exitCode, signal }))
    })
    this.done = this.#drain(exit)
    this.gone = this.#watch(exit)
    this.gone.then(onAbort(spec.signal, () => this.terminate()))
  }

  async waitForExit(signal?: AbortSignal): Promise<boolean> {
    const aborted = Promise.withResolvers<void>()
    const release = onAbort(signal, aborted.resolve)
    await Promise.race([this.gone, aborted.promise])
    release()
    return this.#finished
  }

  terminate(): void {
    this.end().catch(() => undefined)
  }

  /** Ends the tree politely, then by force; rejects when something survives both. */
  end(): Promise<void> {
    this.#ending ??= this.#endTree().finally(() => {
      this.#ending = undefined
    })
    return this.#ending
  }

  /** For the last moment of the process, when nothing can be awaited. */
  endNow(): void {
    if (!this.#finished) this.#tree.end(true)
  }

  async #endTree(): Promise<void> {
    if (this.#finished) return
    this.#tree.end(false)
    if (await this.waitForExit(AbortSignal.timeout(this.#graceMs))) return
    const deadline = AbortSignal.timeout(KILL_MS)
    while (!deadline.aborted) {
      // Again and again: a member may start another one just before it ends.
      this.#tree.end(true)
      if (await this.waitForExit(AbortSignal.timeout(100))) return
    }
    throw new Error('a child process survived its forced end')
  }

  async #drain(exit: Promise<SubprocessExit>): Promise<SubprocessExit> {
    const result = await exit
    const outputs = Object.values(this.collected).filter((output) => output !== undefined)
    const received = () => outputs.reduce((sum, output) => sum + output.received, 0)
    const atExit = received()
    await Promise.race([Promise.all(outputs.map((output) => output.ended)), delay(DRAIN_MS, undefined, { ref: false })])
    // This process may have been too busy to read meanwhile. What the child has written is in the pipes, before anything
    // that a descendant writes.
    for (let before = -1; received() > before && received() - atExit < MAX_PIPE_BYTES; ) {
      before = received()
      await nextTurn()
    }
    return result
  }

  async #watch(exit: Promise<SubprocessExit>): Promise<void> {
    await exit
    for (let pause = 5; this.#tree.alive(); pause = Math.min(250, pause * 2)) await delay(pause)
    this.#finished = true
  }
}

function onAbort(signal: AbortSignal | undefined, act: () => void): () => void {
  if (signal?.aborted) act()
  else signal?.addEventListener('abort', act, { once: true })
  return () => signal?.removeEventListener('abort', act)
}
