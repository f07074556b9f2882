/*
 * Turns the progress of a start into checked events, keeping the last few in memory and appending
 * each to a file. The public methods guard against repeats and hand over to a few private ones,
 * which close a stage, the page's boot or the whole run; these all end in one recording step.
 * Durations come from the monotonic clock and timestamps from the wall clock. An error in building
 * or writing an event is caught and logged, and from then on only memory is kept.
 */
import { randomUUID } from 'node:crypto'
import { inUserData } from '../common/user-data.ts'
import type { DesktopLifecycleEvent } from './lifecycle-event-schema.ts'
import { isPluginId, parseDesktopLifecycleEvent } from './lifecycle-event-schema.ts'
import { LifecycleEvidence } from './lifecycle-evidence.ts'
import type { RendererBootReport } from './renderer-boot-contract.ts'
import type { DesktopStartupFailureReason, DesktopStartupStage } from './startup-contract.ts'

/**
 * How many events memory holds for incident lines; the oldest leaves first.
 */
const CHECKPOINTS = 6
const RECENT_MS = 60_000
/**
 * Has to stay within the 16 ids that the event check accepts, or a failure with many plugins would
 * be lost as invalid.
 */
const MAX_PLUGIN_IDS = 16

export interface DesktopLifecycleRecorderOptions {
  userDataDir: string
  appVersion: string
  platform: string
  arch: string
  logger: { error(text: string): void }
  now?: () => number
  monotonicNow?: () => number
  randomId?: () => string
}

export function desktopLifecycleEvidencePath(userDataDir: string): string {
  return inUserData(userDataDir, 'lifecycleEvents')
}

/** Begins the trace that this start leaves of how far it got, in place of the one before. */
export function createDesktopLifecycleRecorder(options: DesktopLifecycleRecorderOptions): DesktopLifecycleRecorder {
  return new DesktopLifecycleRecorder(options)
}

type Name = DesktopLifecycleEvent['eventName']
/**
 * since is a reading of the monotonic clock, from which the duration is worked out; without it the
 * event has none.
 */
type More = { stageId?: DesktopStartupStage; since?: number; details?: object }

/** Writes down the stages of one start and how it ended. Never fails: a start goes on without its trace. */
export class DesktopLifecycleRecorder {
  readonly #logger: DesktopLifecycleRecorderOptions['logger']
  readonly #now: () => number
  readonly #monotonicNow: () => number
  readonly #runId: string
  readonly #operationId: string
  /**
   * The zero point of monotonicMs in each event and of the duration of the whole run. It has to be
   * set before the first event is built.
   */
  readonly #createdAt: number
  readonly #checkpoints: DesktopLifecycleEvent[] = []
  /** Absent once anything about it has failed. */
  #evidence: LifecycleEvidence | undefined
  #stage: { id: DesktopStartupStage; since: number } | undefined
  /**
   * Undefined until the boot of the page begins, which is how a pending boot is told from one that
   * never started.
   */
  #rendererSince: number | undefined
  #rendererSettled = false
  #settled = false

  constructor(options: DesktopLifecycleRecorderOptions) {
    const { now = Date.now, monotonicNow = () => performance.now(), randomId = randomUUID } = options
    this.#logger = options.logger
    this.#now = now
    this.#monotonicNow = monotonicNow
    this.#runId = randomId()
    this.#operationId = randomId()
    this.#createdAt = monotonicNow()
    const { appVersion, platform, arch } = options
    // This event goes to the file alone and not among the checkpoints, so incident lines never
    // show it. Its line also marks the file as belonging to this run.
    this.#attempt(() => {
      const first = this.#event('startup.run.started', { details: { appVersion, platform, arch } })
      this.#evidence = new LifecycleEvidence(desktopLifecycleEvidencePath(options.userDataDir), JSON.stringify(first))
    })
  }

  startStartup(stage: DesktopStartupStage): void {
    if (!this.#stage) this.#enter(stage)
  }

  transitionStartupStage(stage: DesktopStartupStage): void {
    // After the end of the run no stage may open, and a repeated stage must not be split in two.
    if (this.#settled || this.#stage?.id === stage) return
    this.#leave('startup.stage.completed')
    this.#enter(stage)
  }

  startRendererBoot(): void {
    if (this.#rendererSettled || this.#rendererSince !== undefined) return
    this.#rendererSince = this.#monotonicNow()
    this.#record('renderer.boot.started')
  }

  finishRendererBoot(report: RendererBootReport, reason: DesktopStartupFailureReason = 'renderer-failed'): void {
    if (report.status === 'healthy') {
      this.#settleRenderer('renderer.boot.completed', { rendererStatus: 'healthy' })
      return
    }
    const { plugins } = report
    // The count covers all plugins, also those whose ids are unfit or beyond the limit: 21 plugins
    // can come with 16 ids.
    this.#failRenderer(reason, {
      pluginCount: plugins.length,
      pluginIds: plugins.filter(isPluginId).slice(0, MAX_PLUGIN_IDS),
    })
  }

  failRendererBootIfPending(reason: DesktopStartupFailureReason): void {
    // Only asks whether the boot has begun; one that has already settled is turned away further
    // down, in settleRenderer.
    if (this.#rendererSince !== undefined) this.#failRenderer(reason)
  }

  /**
   * Closes the open stage and then the run, so the stage event comes before the run event.
   */
  completeStartup(finalStage: DesktopStartupStage, { status }: RendererBootReport): void {
    this.#settle('startup.stage.completed', 'startup.run.completed', { finalStage, rendererStatus: status })
  }

  failStartup(finalStage: DesktopStartupStage, failureReason: DesktopStartupFailureReason): void {
    this.#settle('startup.stage.failed', 'startup.run.failed', { finalStage, failureReason })
  }

  /** What happened shortly before a moment, in short lines; the newest event always. */
  incidentLogs(time: number): string[] {
    const newest = this.#checkpoints.at(-1)
    return this.#checkpoints
      .filter((event) => event === newest || Date.parse(event.timestamp) >= time - RECENT_MS)
      .map((event) => {
        // Run events have no stage id, so the final stage from their details stands in.
        const stage = event.stageId ?? event.details.finalStage
        const duration = event.durationMs === undefined ? undefined : `${event.durationMs}ms`
        return [event.timestamp, '[startup]', event.eventName, stage, duration].filter(Boolean).join(' ')
      })
  }

  #enter(id: DesktopStartupStage): void {
    this.#stage = { id, since: this.#monotonicNow() }
    this.#record('startup.stage.started', { stageId: id })
  }

  #leave(eventName: Name): void {
    // Without an open stage nothing is written, as when a start fails before its first stage.
    if (this.#stage) this.#record(eventName, { stageId: this.#stage.id, since: this.#stage.since })
    this.#stage = undefined
  }

  #settle(ofStage: Name, ofRun: Name, details: object): void {
    if (this.#settled) return
    // The first outcome wins: a failure after completion, or the reverse, returns above without a
    // trace.
    this.#settled = true
    this.#leave(ofStage)
    this.#record(ofRun, { since: this.#createdAt, details })
  }

  /**
   * Any reason but a timeout is written as "renderer-failed", whatever the caller passed, so the
   * event name, status and reason agree.
   */
  #failRenderer(reason: DesktopStartupFailureReason, plugins?: { pluginCount: number; pluginIds: string[] }): void {
    const [eventName, rendererStatus, failureReason] =
      reason === 'renderer-timeout'
        ? (['renderer.boot.timeout', 'timeout', reason] as const)
        : (['renderer.boot.failed', 'failed', 'renderer-failed'] as const)
    this.#settleRenderer(eventName, { rendererStatus, failureReason, ...plugins })
  }

  #settleRenderer(eventName: Name, details: object): void {
    if (this.#rendererSettled) return
    this.#rendererSettled = true
    // If the page's boot never began, since is undefined and the event goes without a duration.
    this.#record(eventName, { since: this.#rendererSince, details })
  }

  #record(eventName: Name, more: More = {}): void {
    this.#attempt(() => {
      const event = this.#event(eventName, more)
      // Kept in memory before the file is tried, so a full disk costs the line in the file but not
      // the one for incidents. An invalid event throws earlier and reaches neither.
      this.#checkpoints.push(event)
      if (this.#checkpoints.length > CHECKPOINTS) this.#checkpoints.shift()
      this.#evidence?.append(JSON.stringify(event))
    })
  }

  #event(eventName: Name, { stageId, since, details = {} }: More): DesktopLifecycleEvent {
    return parseDesktopLifecycleEvent({
      schemaVersion: 1,
      timestamp: new Date(this.#now()).toISOString(),
      monotonicMs: this.#elapsed(this.#createdAt) ?? 0,
      durationMs: this.#elapsed(since),
      runId: this.#runId,
      operationId: this.#operationId,
      eventName,
      stageId,
      details,
    })
  }

  #elapsed(since: number | undefined): number | undefined {
    // A missing start becomes NaN and fails the check below, as does a clock that ran backwards;
    // both give undefined. Otherwise the result is rounded to thousandths: 12.34567 becomes
    // 12.346.
    const elapsed = since === undefined ? Number.NaN : this.#monotonicNow() - since
    return Number.isFinite(elapsed) && elapsed >= 0 ? Math.round(elapsed * 1000) / 1000 : undefined
  }

  #attempt(work: () => void): void {
    try {
      work()
    } catch (error) {
      // Dropped for good, so later events skip the file and a lasting fault is not logged again
      // for each of them.
      this.#evidence = undefined
      const { code } = error as NodeJS.ErrnoException
      // The message may name files and contents.
      const reason = typeof code === 'string' ? ` (${code})` : ''
      this.#logger.error(`kvr-plugin-desktop: failed to persist lifecycle evidence${reason}`)
    }
  }
}
