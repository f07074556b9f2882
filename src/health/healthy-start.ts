/*
 * Joins two independent signals, the native mount and the page's boot report, into one verdict,
 * against a deadline. Monitoring starts with begin, and signals that come earlier are dropped. A
 * failure or the deadline resolves the verdict with a reason, while stop or a failed commit
 * rejects it. The phase guards all of this: once it leaves monitoring, later signals change
 * nothing.
 */
import type { RendererBootReport } from './renderer-boot-contract.ts'

export const RENDERER_BOOT_TIMEOUT_MS = 30_000

export type RendererFailureReason = 'renderer-failed' | 'renderer-timeout'

export interface RendererBootVerdict {
  report: RendererBootReport
  /** Absent for a healthy start. */
  failureReason?: RendererFailureReason
}

/**
 * Only monitoring accepts signals. It leads to committing and then settled, straight to settled on
 * a failure, or to stopped; no path returns to idle.
 */
type Phase = 'idle' | 'monitoring' | 'committing' | 'settled' | 'stopped'

/**
 * Decides once whether a start is healthy: the native shell is mounted, and the page reported that
 * all its plugins run. Only then is the start committed.
 */
export class DesktopRendererHealthGate {
  readonly #commitHealthy: () => void | Promise<void>
  readonly #verdict = Promise.withResolvers<RendererBootVerdict>()
  #phase: Phase = 'idle'
  #nativeMounted = false
  #rendererHealthy = false
  #timer: ReturnType<typeof setTimeout> | undefined
  /**
   * Set by a failed start alone; a stop or a rejected commit leaves it undefined.
   */
  #reason: RendererFailureReason | undefined

  constructor(options: { commitHealthy: () => void | Promise<void> }) {
    this.#commitHealthy = options.commitHealthy
    // A start that fails elsewhere may never ask for the verdict.
    this.#verdict.promise.catch(() => undefined)
  }

  get failureReason(): RendererFailureReason | undefined {
    return this.#reason
  }

  begin(timeoutMs: number): Promise<RendererBootVerdict> {
    if (!Number.isSafeInteger(timeoutMs) || timeoutMs <= 0) {
      throw new Error('kvr-plugin-desktop: renderer boot timeout must be a positive integer')
    }
    if (this.#phase !== 'idle') throw new Error('kvr-plugin-desktop: renderer boot monitoring already started')
    this.#phase = 'monitoring'
    const expired = () =>
      this.fail('renderer-timeout', `The Renderer did not report boot health within ${timeoutMs}ms.`)
    // Unreferenced on the next line, so that a pending deadline alone does not keep the process
    // running.
    this.#timer = setTimeout(expired, timeoutMs)
    ;(this.#timer as unknown as NodeJS.Timeout).unref()
    return this.#verdict.promise
  }

  report(report: RendererBootReport): void {
    if (this.#phase !== 'monitoring') return
    // One failed report ends the start at once, even after a healthy one and without waiting for
    // the mount.
    if (report.status === 'failed') {
      this.#settleFailed('renderer-failed', report)
      return
    }
    this.#rendererHealthy = true
    this.#tryCommit()
  }

  fail(reason: RendererFailureReason, error: string): void {
    this.#settleFailed(reason, { status: 'failed', plugins: [], error })
  }

  acceptNativeMount(): void {
    if (this.#phase !== 'monitoring') return
    this.#nativeMounted = true
    this.#tryCommit()
  }

  /**
   * Rejects rather than resolves, so whoever awaits the verdict can tell an abandoned start from
   * an unhealthy one. During a commit it does nothing.
   */
  stop(error: unknown = new Error('kvr-plugin-desktop: renderer health monitoring stopped')): void {
    if (this.#phase !== 'monitoring') return
    this.#phase = 'stopped'
    clearTimeout(this.#timer)
    this.#verdict.reject(error)
  }

  #tryCommit(): void {
    if (!this.#nativeMounted || !this.#rendererHealthy) return
    // Changed before the commit is scheduled: a second healthy report then cannot start another
    // commit, and a late failure cannot overtake this one.
    this.#phase = 'committing'
    clearTimeout(this.#timer)
    // The commit starts after the call that completed the pair has returned.
    void Promise.resolve()
      .then(() => this.#commitHealthy())
      .then(
        () => this.#verdict.resolve({ report: { status: 'healthy' } }),
        (error) => this.#verdict.reject(error),
      )
      .finally(() => {
        this.#phase = 'settled'
      })
  }

  #settleFailed(reason: RendererFailureReason, report: RendererBootReport): void {
    if (this.#phase !== 'monitoring') return
    this.#phase = 'settled'
    this.#reason = reason
    clearTimeout(this.#timer)
    this.#verdict.resolve({ report, failureReason: reason })
  }
}
