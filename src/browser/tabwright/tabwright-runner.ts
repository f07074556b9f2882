/*
 * Makes the runner that fits the platform. Elsewhere than on Windows, commands go straight to
 * their own processes. On Windows a command is tried, and if the answer says that the service is
 * missing, the service is started as a child, polled with `status` until that succeeds, and the
 * command is tried once more. Commands that need this at the same time share one start, and the
 * caller's time limit covers both tries and the wait.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { setTimeout as delay } from 'node:timers/promises'
import { isRecord } from '../../common/records.ts'
import { unlessAborted } from '../../common/unless-aborted.ts'
import type { Spawn } from '../../common/watched-process.ts'
import { TabwrightError, type TabwrightRunResult, tabwrightCancellation } from './tabwright-error.ts'
import type { TabwrightRunner, TabwrightRunOptions } from './tabwright-processes.ts'
import { endProcess, TabwrightProcesses, unfinished } from './tabwright-processes.ts'

export type { TabwrightRunner, TabwrightRunOptions } from './tabwright-processes.ts'

const DAEMON_START_MS = 3000
const DAEMON_POLL_MS = 50
/**
 * Compared word for word with the tool's message; with any other wording no service is started and
 * the failure goes to the caller.
 */
const DAEMON_MISSING =
  'ensure daemon is running: automatic daemon startup is disabled (TWK_AUTO_START=0); restore the daemon in its owning environment with its original configuration'

/** Starts the tool, once for each command. */
export function createTabwrightRunner(
  command = 'twk',
  start: Spawn = spawn,
  platform: NodeJS.Platform = process.platform,
): TabwrightRunner {
  const environment = { ...process.env, TWK_AUTO_UPDATE: 'off', TWK_BROWSER_WAIT_MS: '0' }
  if (platform !== 'win32') return new TabwrightProcesses(command, start, environment)
  return new WindowsTabwrightRunner(new TabwrightProcesses(command, start, { ...environment, TWK_AUTO_START: '0' }))
}

/**
 * On Windows the tool's service is a child of the application, which ends with it. It is started when a command
 * finds none.
 */
class WindowsTabwrightRunner implements TabwrightRunner {
  readonly #processes: TabwrightProcesses
  /**
   * Aborted by `killAll` and never renewed, so every later run answers as aborted.
   */
  readonly #lifetime = new AbortController()
  #daemon: ChildProcess | undefined
  #starting: Promise<void> | undefined

  constructor(processes: TabwrightProcesses) {
    this.#processes = processes
  }

  async run(args: readonly string[], options: TabwrightRunOptions = {}): Promise<TabwrightRunResult> {
    const { timeoutMs = Number.POSITIVE_INFINITY } = options
    const signal = AbortSignal.any([this.#lifetime.signal, ...(options.signal ? [options.signal] : [])])
    const started = performance.now()
    const first = await this.#processes.run(args, { ...options, signal })
    if (!isDaemonMissing(first)) return first

    // With a limit of 1000 ms and a first try of 300 ms, 700 ms are left for the start and the
    // second try together. It never falls below 1.
    const left = () => Math.max(timeoutMs - (performance.now() - started), 1)
    const deadline = Number.isFinite(timeoutMs) ? AbortSignal.timeout(Math.ceil(left())) : undefined
    try {
      // The caller's signal and deadline end only its own waiting; the shared start isn't given
      // them and goes on for the others.
      await unlessAborted(
        this.#startDaemon(),
        AbortSignal.any([signal, ...(deadline ? [deadline] : [])]),
        tabwrightCancellation,
      )
    } catch (error) {
      // Giving up is answered as a result, as in a plain run. An abort goes before a deadline that
      // has passed as well.
      if (signal.aborted) return unfinished({ aborted: true })
      if (deadline?.aborted) return unfinished({ timedOut: true })
      throw error
    }
    return await this.#processes.run(args, { ...options, signal, ...(deadline && { timeoutMs: left() }) })
  }

  killAll(): void {
    // Comes first, so that a start in progress can't bring up a service after the processes were
    // asked to end.
    this.#lifetime.abort()
    this.#processes.killAll()
  }

  killFor(tag: string): number {
    return this.#processes.killFor(tag)
  }

  /** Settles when there is one that answers. Callers share it. */
  #startDaemon(): Promise<void> {
    // Cleared after success and failure alike, so a service that is lost later can be started
    // again.
    this.#starting ??= this.#bringUpDaemon().finally(() => {
      this.#starting = undefined
    })
    return this.#starting
  }

  async #bringUpDaemon(): Promise<void> {
    const { signal } = this.#lifetime
    if (signal.aborted) throw tabwrightCancellation()
    const deadline = performance.now() + DAEMON_START_MS
    let startFailure: Error | undefined
    // A child from an earlier start is kept if it hasn't closed. Should it no longer answer, it is
    // polled until the time is up and then ended below.
    this.#daemon ??= this.#spawnDaemon((error) => {
      startFailure = error
    })
    let status: TabwrightRunResult | undefined
    while (performance.now() < deadline) {
      if (signal.aborted) throw tabwrightCancellation()
      if (startFailure) throw startFailure
      const timeoutMs = deadline - performance.now()
      status = await this.#processes.run(['status'], { signal, timeoutMs, tag: 'tabwright:daemon-probe' })
      if (status.code === 0) return
      // The child has closed or never ran, so there is no use in waiting out the rest of the time.
      if (!this.#daemon) break
      // An abort cuts the pause short; its rejection is swallowed because the check at the top of
      // the loop deals with it.
      await delay(DAEMON_POLL_MS, undefined, { signal, ref: false }).catch(() => undefined)
    }
    if (this.#daemon) endProcess(this.#daemon)
    // Forgotten without waiting for its end, so the next start gets a child of its own.
    this.#daemon = undefined
    if (startFailure) throw startFailure
    throw new TabwrightError(
      'Tabwright foreground daemon did not become ready.',
      'TABWRIGHT_DAEMON_START_FAILED',
      status,
    )
  }

  #spawnDaemon(failed: (error: Error) => void): ChildProcess {
    const daemon = this.#processes.start(['daemon', 'start', '--foreground'], 'tabwright:daemon')
    // Unread, it would stand still as soon as it has said enough.
    for (const stream of [daemon.stdout, daemon.stderr]) stream?.on('data', () => undefined)
    const forget = () => {
      // The old child may close after a new one has taken its place, and must not erase that one.
      if (this.#daemon === daemon) this.#daemon = undefined
    }
    daemon.on('error', (error) => {
      failed(error)
      // Without a pid it never ran. An error of a running child, such as a failed signal, leaves
      // it in place.
      if (daemon.pid === undefined) forget()
    })
    daemon.once('close', forget)
    return daemon
  }
}

function isDaemonMissing({ code, timedOut, aborted, stdout }: TabwrightRunResult): boolean {
  // Only this exact refusal leads to a second try; after any other failure the command may have
  // had an effect and isn't repeated.
  if (code !== 2 || timedOut || aborted) return false
  try {
    const answer: unknown = JSON.parse(stdout)
    return isRecord(answer) && answer.message === DAEMON_MISSING
  } catch {
    return false
  }
}
