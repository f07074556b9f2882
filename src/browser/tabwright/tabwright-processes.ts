/*
 * Starts the processes of one command, collects what they print and ends them on request. A run is
 * settled by whatever comes first: its close, an error, an abort, the timeout or too much output;
 * what follows changes nothing. Children are kept by tag until they close, so the kill methods
 * also reach those whose caller has already been answered.
 */
import type { ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import type { Spawn } from '../../common/watched-process.ts'
import { TabwrightError, type TabwrightRunResult } from './tabwright-error.ts'

export interface TabwrightRunOptions {
  signal?: AbortSignal
  timeoutMs?: number
  /** Whose the process is, for `killFor`. */
  tag?: string
}

export interface TabwrightRunner {
  /** Rejects only when the tool can't be started. */
  run(args: readonly string[], options?: TabwrightRunOptions): Promise<TabwrightRunResult>
  killAll(): void
  /** Answers how many there were. */
  killFor(tag: string): number
}

const KILL_GRACE_MS = 3000
/** Far more than any page has; a tool that never stops talking must not take the application with it. */
const LONGEST_OUTPUT = 64 * 1024 * 1024

/**
 * The processes of one tool. They end by themselves or are asked to, never with everything that they have started:
 * the service that serves the user's other programs may be among that.
 */
export class TabwrightProcesses implements TabwrightRunner {
  readonly #command: string
  readonly #spawn: Spawn
  readonly #environment: NodeJS.ProcessEnv
  readonly #groups = new Map<string, Set<ChildProcess>>()

  constructor(command: string, start: Spawn, environment: NodeJS.ProcessEnv) {
    this.#command = command
    this.#spawn = start
    this.#environment = environment
  }

  /**
   * The caller must listen for 'error' on the child: a failed start is reported there, and without
   * a listener Node would throw it.
   */
  start(args: readonly string[], tag: string): ChildProcess {
    const child = this.#spawn(this.#command, [...args], {
      env: this.#environment,
      shell: false,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const group = this.#groups.get(tag) ?? new Set()
    this.#groups.set(tag, group.add(child))
    child.once('close', () => {
      group.delete(child)
      // The tag goes with its last child, so the map doesn't grow with tags that are no longer in
      // use.
      if (!group.size && this.#groups.get(tag) === group) this.#groups.delete(tag)
    })
    return child
  }

  async run(
    args: readonly string[],
    { signal, timeoutMs, tag = 'tabwright' }: TabwrightRunOptions = {},
  ): Promise<TabwrightRunResult> {
    // Checked first because a signal that is already aborted doesn't fire its event again.
    if (signal?.aborted) return unfinished({ aborted: true })
    const child = this.start([...args, '--json'], tag)
    const { promise, resolve, reject } = Promise.withResolvers<TabwrightRunResult>()
    const tooLong = () => {
      endProcess(child)
      reject(new TabwrightError('Tabwright returned too much output.', 'TABWRIGHT_OUTPUT_TOO_LARGE'))
    }
    const stdout = collect(child.stdout, tooLong)
    const stderr = collect(child.stderr, tooLong)
    // Answers at once with what was printed so far. The code and signal are null because the
    // process may still be ending.
    const giveUp = (why: Partial<TabwrightRunResult>) => {
      endProcess(child)
      resolve({ ...unfinished(why), signal: null, stdout: stdout(), stderr: stderr() })
    }
    const abort = () => giveUp({ aborted: true })
    signal?.addEventListener('abort', abort)
    const expire = () => giveUp({ timedOut: true })
    // Zero or a negative time becomes 1 ms. The timer alone doesn't keep the application running.
    const timer = timeoutMs === undefined ? undefined : setTimeout(expire, Math.max(timeoutMs, 1)).unref()
    // Stays attached after the promise has settled, since a signal that can't be delivered may
    // raise 'error' later.
    child.on('error', reject)
    child.once('close', (code, endSignal) =>
      resolve({ ...unfinished(), code, signal: endSignal, stdout: stdout(), stderr: stderr() }),
    )
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    }
  }

  killAll(): void {
    for (const tag of [...this.#groups.keys()]) this.killFor(tag)
  }

  /**
   * Children leave their group on close, not when asked to end, so a second call soon after may
   * count the same ones.
   */
  killFor(tag: string): number {
    const children = [...(this.#groups.get(tag) ?? [])]
    for (const child of children) endProcess(child)
    return children.length
  }
}

export function unfinished(why: Partial<TabwrightRunResult> = {}): TabwrightRunResult {
  return { code: null, stdout: '', stderr: '', timedOut: false, aborted: false, ...why }
}

/** Lets it finish what it is about, for a while. */
export function endProcess(child: ChildProcess): void {
  if (hasEnded(child)) return
  child.kill('SIGINT')
  // Unreferenced, so an application that exits within the grace period doesn't wait and sends no
  // SIGKILL.
  setTimeout(() => {
    if (!hasEnded(child)) child.kill('SIGKILL')
  }, KILL_GRACE_MS).unref()
}

/**
 * `child.killed` wouldn't do: it tells that a signal was sent, not that the process has ended.
 */
function hasEnded({ exitCode, signalCode }: ChildProcess): boolean {
  return typeof exitCode === 'number' || typeof signalCode === 'string'
}

function collect(stream: Readable | null, tooLong: () => void): () => string {
  // A character can be split between chunks: of the three bytes of '€', one may come first and two
  // later. The decoder holds it back until it is whole.
  const decoder = new StringDecoder('utf8')
  let text = ''
  stream?.on('data', (chunk: Buffer) => {
    text += decoder.write(chunk)
    if (text.length <= LONGEST_OUTPUT) return
    stream.destroy()
    tooLong()
  })
  return () => text + decoder.end()
}
