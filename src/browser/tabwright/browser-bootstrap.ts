/*
 * Brings the user's browser and its Tabwright extension to a connected state, or says why that
 * failed. `createBrowserBootstrap` turns the tool's answers into observations and adds phases to
 * events and codes to results. The recovery beneath it works in a fixed order: look, find a
 * target, start it unless it runs, then look again until the deadline. Steps that can't go on
 * throw an `End`, which `run` turns into the result. One signal, joined from the caller's and the
 * deadline's, goes to every step, so a hanging step can't hold up the answer.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { unlessAborted } from '../../common/unless-aborted.ts'
import { browserBootstrapAbortError, combineAbortSignals } from './browser-bootstrap-concurrency.ts'
import type { TabwrightAvailability, TabwrightProbe } from './tabwright.ts'

/** How an attempt can end. */
export type BrowserBootstrapEnd =
  | 'READY'
  | 'EXTENSION_NOT_INSTALLED'
  | 'CLI_MISSING'
  | 'VERSION_MISMATCH'
  | 'NO_SUPPORTED_BROWSER'
  | 'LAUNCH_FAILED'
  | 'CANCELLED'
  | 'TIMEOUT'

/**
 * The three added here are passing states, found in events and observations but not as the status
 * of a result.
 */
export type BrowserBootstrapStatus =
  BrowserBootstrapEnd | 'BROWSER_NOT_RUNNING' | 'EXTENSION_DISCONNECTED' | 'EXTENSION_CONNECTING'

export interface BrowserConnectionObservation {
  status: BrowserBootstrapStatus
  connected: boolean
  reason: string
  /**
   * Ends the attempt as `EXTENSION_NOT_INSTALLED` whatever `status` says, unless the observation
   * counts as connected.
   */
  extensionMissing?: boolean
  availability?: TabwrightAvailability
}

/** A browser that may be started. */
export interface BrowserBootstrapTarget {
  id: string
  browser: 'chrome' | 'edge'
  /** On macOS the application's bundle. */
  executablePath: string
  source: 'configured' | 'default'
  /** Unknown counts as not running. */
  running?: boolean
}

export interface BrowserBootstrapLauncher {
  /**
   * May be left out if the options bring their own, which wins when both exist.
   */
  resolveTarget?(signal?: AbortSignal): Promise<BrowserBootstrapTarget | undefined>
  /** Settles when the browser has been started, which goes on by itself then. */
  launch(target: BrowserBootstrapTarget, signal?: AbortSignal): Promise<void>
}

export interface BrowserBootstrapStatusEvent {
  status: BrowserBootstrapStatus
  reason: string
  target?: BrowserBootstrapTarget
  launched: boolean
  connected: boolean
  /**
   * Added by `createBrowserBootstrap`; events straight from `recoverTabwright` have none.
   */
  phase?: 'probe' | 'launch' | 'wait' | 'complete' | 'cancelled'
}

export interface BrowserBootstrapResult {
  status: BrowserBootstrapEnd
  /**
   * A sentence from `recoverTabwright`, a code from `createBrowserBootstrap`.
   */
  reason: string
  target?: BrowserBootstrapTarget
  launched: boolean
  connected: boolean
  /** Whether the caller should go on with the built-in browser. */
  fallback: boolean
  elapsedMs: number
  /**
   * Absent when the attempt ended before the first look was answered.
   */
  lastObserved?: BrowserConnectionObservation
  outcome?: 'ready' | 'cancelled' | 'fallback'
  /**
   * 0 or 1: whether a launch went through, not how often the tool was asked.
   */
  attempts?: number
}

export interface BrowserBootstrap {
  recover(signal?: AbortSignal): Promise<BrowserBootstrapResult>
}

/**
 * Replaces reading the time and pausing. The timer for the deadline in `Recovery.run` goes by real
 * time regardless.
 */
export interface BrowserBootstrapClock {
  now(): number
  sleep(milliseconds: number, signal: AbortSignal): Promise<unknown>
}

type Probe<Answer> = (signal?: AbortSignal) => Promise<Answer>

interface RecoveryLimits {
  resolveTarget?: BrowserBootstrapLauncher['resolveTarget']
  timeoutMs?: number
  /**
   * Wins over `pollIntervalMs`, which has the same meaning.
   */
  pollMs?: number
  pollIntervalMs?: number
  clock?: BrowserBootstrapClock
  onStatus?(event: BrowserBootstrapStatusEvent): void
}

export interface TabwrightRecoveryOptions extends RecoveryLimits {
  connection: { probe: Probe<BrowserConnectionObservation> }
  launcher: BrowserBootstrapLauncher
}

export interface BrowserBootstrapOptions extends RecoveryLimits {
  /** Either this or `connection`. */
  probe?: Probe<TabwrightProbe | BrowserConnectionObservation>
  /**
   * Ignored when `probe` is given.
   */
  connection?: { probe: Probe<TabwrightProbe | BrowserConnectionObservation> }
  launcher: BrowserBootstrapLauncher
}

const DEFAULT_TIMEOUT_MS = 10_000
const DEFAULT_POLL_MS = 250

const SYSTEM_CLOCK: BrowserBootstrapClock = {
  now: () => Date.now(),
  sleep: (milliseconds, signal) => delay(milliseconds, undefined, { signal }),
}

/**
 * Chosen by the step during which the deadline struck, so the reason tells where the time went.
 */
const LATE = {
  probe: 'Tabwright connection probing exceeded the recovery deadline.',
  resolve: 'Tabwright target resolution exceeded the recovery deadline.',
  start: 'The Tabwright recovery deadline elapsed before the browser could be started.',
  launch: 'Tabwright launch exceeded the recovery deadline.',
  wait: 'Tabwright connection wait exceeded the recovery deadline.',
}

/**
 * The one way to a connected browser: looks whether there is one, starts the user's own at most once, and waits for
 * its extension. Always answers in time; only a listener that throws makes it fail.
 */
export async function recoverTabwright(
  options: TabwrightRecoveryOptions,
  signal?: AbortSignal,
): Promise<BrowserBootstrapResult> {
  return await new Recovery(options, signal).run()
}

/** Reads what the tool answers, and tells callers in codes how it went. */
export function createBrowserBootstrap(options: BrowserBootstrapOptions): BrowserBootstrap {
  // Bound, so that a probe that is a method keeps its `this` when it is called alone.
  const probe = options.probe ?? options.connection?.probe.bind(options.connection)
  if (!probe) throw new Error('Browser bootstrap requires a Tabwright probe.')
  // Fails when the bootstrap is made rather than in the first attempt.
  if (!options.resolveTarget && !options.launcher.resolveTarget)
    throw new Error('Browser bootstrap requires a trusted target resolver.')
  const connection = { probe: async (signal?: AbortSignal) => observationOf(await probe(signal)) }
  const onStatus = (event: BrowserBootstrapStatusEvent) =>
    options.onStatus?.({ ...event, phase: PHASES[event.status] ?? 'probe' })

  return {
    async recover(signal) {
      // The wrapped `connection` and `onStatus` come last, so they replace those of the options;
      // the rest is passed through.
      const result = await recoverTabwright({ ...options, connection, onStatus }, signal)
      const { status, launched } = result
      // The sentence in `reason` gives way to a code that callers can compare: `BOOTSTRAP_TIMEOUT`
      // for a timeout, the status itself for other ends. The words still reach the listener with
      // the closing event.
      return {
        ...result,
        reason: status === 'TIMEOUT' ? 'BOOTSTRAP_TIMEOUT' : status,
        outcome: status === 'READY' ? 'ready' : status === 'CANCELLED' ? 'cancelled' : 'fallback',
        attempts: launched ? 1 : 0,
      }
    },
  }
}

/**
 * Statuses that aren't listed count as `probe`, `TIMEOUT` and `LAUNCH_FAILED` among them.
 */
const PHASES: Partial<Record<BrowserBootstrapStatus, BrowserBootstrapStatusEvent['phase']>> = {
  EXTENSION_CONNECTING: 'wait',
  BROWSER_NOT_RUNNING: 'launch',
  CANCELLED: 'cancelled',
  READY: 'complete',
}

function observationOf(answer: TabwrightProbe | BrowserConnectionObservation): BrowserConnectionObservation {
  if ('status' in answer) return answer
  const { availability, reason, extensionInstalled } = answer
  // Comes before the availability: a tool that is `READY` without the extension isn't connected.
  // Only a plain `false` counts; undefined leaves the decision to the availability.
  if (extensionInstalled === false) {
    return { status: 'EXTENSION_NOT_INSTALLED', connected: false, reason, availability, extensionMissing: true }
  }
  return { status: STATUSES[availability], connected: availability === 'READY', reason, availability }
}

/**
 * `BROWSER_NOT_RUNNING` and `EXTENSION_DISCONNECTED` let the recovery go on to a browser, while
 * `CLI_MISSING` and `VERSION_MISMATCH` end it at the first look.
 */
const STATUSES: Record<TabwrightAvailability, BrowserBootstrapStatus> = {
  READY: 'READY',
  BROWSER_NOT_CONNECTED: 'BROWSER_NOT_RUNNING',
  CLI_MISSING: 'CLI_MISSING',
  VERSION_MISMATCH: 'VERSION_MISMATCH',
  UNAVAILABLE: 'EXTENSION_DISCONNECTED',
}

/** How an attempt has ended. Thrown by the steps that can't go on. */
class End {
  readonly status: BrowserBootstrapEnd
  readonly reason: string

  constructor(status: BrowserBootstrapEnd, reason: string) {
    this.status = status
    this.reason = reason
  }
}

/**
 * Good for one `run`, since the time counts from the constructor. Target, last observation and
 * launch are kept in fields, so that the result can tell of them however the attempt ends.
 */
class Recovery {
  readonly #options: TabwrightRecoveryOptions
  readonly #clock: BrowserBootstrapClock
  readonly #timeoutMs: number
  readonly #pollMs: number
  readonly #started: number
  readonly #caller: AbortSignal | undefined
  /**
   * Kept apart from the caller's signal, so that a deadline can be told from a cancellation once
   * the joined signal has aborted.
   */
  readonly #late = new AbortController()
  /** Aborts when the caller gives up, and at the deadline. */
  readonly #signal: AbortSignal
  #target: BrowserBootstrapTarget | undefined
  #lastObserved: BrowserConnectionObservation | undefined
  #launched = false

  constructor(options: TabwrightRecoveryOptions, caller: AbortSignal | undefined) {
    this.#options = options
    this.#clock = options.clock ?? SYSTEM_CLOCK
    // At least 1 ms, so that zero or a negative number still gives a deadline. The same holds for
    // the pause below, by which `#waitForExtension` divides.
    this.#timeoutMs = Math.max(options.timeoutMs ?? DEFAULT_TIMEOUT_MS, 1)
    this.#pollMs = Math.max(options.pollMs ?? options.pollIntervalMs ?? DEFAULT_POLL_MS, 1)
    this.#started = this.#clock.now()
    this.#caller = caller
    this.#signal = combineAbortSignals([caller, this.#late.signal])!
  }

  async run(): Promise<BrowserBootstrapResult> {
    // Unreferenced, so that this timer alone doesn't keep the process alive.
    const timer = setTimeout(() => this.#late.abort(), this.#timeoutMs).unref()
    try {
      // An `End` is an outcome, whether returned or thrown. Other errors, such as one from
      // `onStatus`, go on to the caller.
      const { status, reason } = await this.#recover().catch((end: unknown) => {
        if (end instanceof End) return end
        throw end
      })
      this.#announce(status, reason)
      // The elapsed time is held at 0 or above, in case the clock is set back meanwhile. A
      // cancelled attempt asks for no fallback, because its caller has given up.
      return {
        status,
        reason,
        ...(this.#target && { target: this.#target }),
        launched: this.#launched,
        connected: status === 'READY',
        fallback: status !== 'READY' && status !== 'CANCELLED',
        elapsedMs: Math.max(this.#clock.now() - this.#started, 0),
        ...(this.#lastObserved && { lastObserved: this.#lastObserved }),
      }
    } finally {
      clearTimeout(timer)
    }
  }

  async #recover(): Promise<End> {
    // A caller that has already given up gets `CANCELLED` before the tool is asked.
    this.#assertWanted(LATE.probe)
    const first = await this.#look()
    if (isConnected(first)) return new End('READY', first.reason)
    // A connected browser has returned above, so its attempt sends the closing event alone.
    this.#announce(first.status, first.reason)
    if (first.extensionMissing) return new End('EXTENSION_NOT_INSTALLED', first.reason)
    const { status } = first
    // A browser would change nothing about these.
    if (status === 'EXTENSION_NOT_INSTALLED' || status === 'CLI_MISSING' || status === 'VERSION_MISMATCH')
      return new End(status, first.reason)

    // Throws when there is no target, so the field stays unset and neither the result nor the
    // events carry one.
    const target = await this.#findTarget()
    this.#target = target
    // Goes by the clock of the options, which may pass the deadline before the real timer fires.
    if (this.#timeLeft <= 0) return new End('TIMEOUT', LATE.start)
    if (!target.running) await this.#launch(target)
    const state = target.running ? 'A supported browser is already running' : 'Supported browser started'
    this.#announce('EXTENSION_CONNECTING', `${state}; waiting for the Tabwright extension to connect.`)
    return await this.#waitForExtension()
  }

  /**
   * A probe that fails counts as a disconnected extension and not as the end, so a service that
   * restarts can still answer during the wait.
   */
  async #look(): Promise<BrowserConnectionObservation> {
    const { connection } = this.#options
    this.#lastObserved = await this.#step(
      LATE.probe,
      () => connection.probe(this.#signal),
      (error) => ({
        status: 'EXTENSION_DISCONNECTED',
        connected: false,
        reason: reasonOf(error, 'Tabwright connection probing failed.'),
      }),
    )
    return this.#lastObserved
  }

  async #findTarget(): Promise<BrowserBootstrapTarget> {
    // The resolver of the options wins; the launcher's is bound so that it keeps its `this`.
    const { launcher, resolveTarget = launcher.resolveTarget?.bind(launcher) } = this.#options
    const target = await this.#step(
      LATE.resolve,
      async () => await resolveTarget?.(this.#signal),
      (error) => {
        throw new End('NO_SUPPORTED_BROWSER', reasonOf(error, 'No supported browser target is available.'))
      },
    )
    if (target) return target
    throw new End('NO_SUPPORTED_BROWSER', 'No configured or default Chrome/Edge target is available.')
  }

  async #launch(target: BrowserBootstrapTarget): Promise<void> {
    this.#assertWanted(LATE.start)
    await this.#step(
      LATE.launch,
      () => this.#options.launcher.launch(target, this.#signal),
      (error) => {
        throw new End('LAUNCH_FAILED', reasonOf(error, 'The supported browser could not be started.'))
      },
    )
    // Set only after the launcher has settled, so a launch that fails or runs late is reported as
    // not launched.
    this.#launched = true
  }

  async #waitForExtension(): Promise<End> {
    // With the defaults this is 10000 / 250 + 1 = 41 looks. The bound ends the loop even if a
    // clock that was passed in stands still.
    const mostLooks = Math.ceil(this.#timeoutMs / this.#pollMs) + 1
    for (let looks = 0; looks < mostLooks && this.#timeLeft > 0; looks += 1) {
      this.#assertWanted(LATE.wait)
      const seen = await this.#look()
      if (isConnected(seen)) return new End('READY', seen.reason)
      // `CLI_MISSING` and `VERSION_MISMATCH` aren't final here, unlike on the first look: the loop
      // goes on, as the next answer may differ.
      if (seen.status === 'EXTENSION_NOT_INSTALLED' || seen.extensionMissing)
        return new End('EXTENSION_NOT_INSTALLED', seen.reason)
      // Shortened towards the end: with 100 ms left and an interval of 250, it sleeps for 100.
      const pause = Math.min(this.#pollMs, this.#timeLeft)
      if (pause <= 0) break
      await this.#step(
        LATE.wait,
        () => this.#clock.sleep(pause, this.#signal),
        () => {
          throw new End('TIMEOUT', 'Tabwright connection wait failed.')
        },
      )
    }
    const last = this.#lastObserved?.reason ?? 'Tabwright extension did not connect before the recovery deadline.'
    return new End('TIMEOUT', `Timed out waiting for Tabwright extension connection: ${last}`)
  }

  /** What the work answers; when it fails by itself, what `otherwise` makes of it. */
  async #step<Value>(
    lateReason: string,
    work: () => Promise<Value>,
    otherwise: (error: unknown) => Value,
  ): Promise<Value> {
    try {
      // Stops waiting when the joined signal aborts, even if the work doesn't settle. The work has
      // the same signal and must stop by itself.
      return await unlessAborted(work(), this.#signal, browserBootstrapAbortError)
    } catch (error) {
      // Comes before the error is judged: after an abort the error may be only its consequence,
      // and must not be reported as a failed launch or a missing browser.
      this.#assertWanted(lateReason)
      // Here the work gave up with an abort of its own while neither signal had aborted; that
      // counts as a timeout.
      if (error instanceof Error && error.name === 'AbortError') throw new End('TIMEOUT', lateReason)
      return otherwise(error)
    }
  }

  #assertWanted(lateReason: string): void {
    // The caller comes first: if both have aborted, the end is `CANCELLED`.
    if (this.#caller?.aborted) throw new End('CANCELLED', browserBootstrapAbortError().message)
    if (this.#late.signal.aborted) throw new End('TIMEOUT', lateReason)
  }

  get #timeLeft(): number {
    // Negative once the deadline has passed, so callers compare it with zero.
    return this.#started + this.#timeoutMs - this.#clock.now()
  }

  #announce(status: BrowserBootstrapStatus, reason: string): void {
    // Nothing catches a listener's error here, so it leaves `run` as a rejection.
    this.#options.onStatus?.({
      status,
      reason,
      ...(this.#target && { target: this.#target }),
      launched: this.#launched,
      connected: status === 'READY',
    })
  }
}

function isConnected({ status, connected }: BrowserConnectionObservation): boolean {
  // Either one is enough, as an observation passed in by a caller may set one without the other.
  return connected || status === 'READY'
}

function reasonOf(error: unknown, usual: string): string {
  // An `Error` with an empty message gets the usual words too, as does a thrown value of another
  // kind.
  return (error instanceof Error && error.message) || usual
}
