import { abortError, unlessAborted } from '../../common/unless-aborted.ts'
import type { BrowserBootstrap, BrowserBootstrapResult } from './browser-bootstrap.ts'

export interface ConcurrentBrowserBootstrap extends BrowserBootstrap {
  /** How many callers wait for the attempt that runs. */
  pendingCount(): number
}

interface SharedAttempt {
  readonly result: Promise<BrowserBootstrapResult>
  readonly cancellation: AbortController
  callers: number
}

const CANCELLED = 'Browser bootstrap was cancelled.'

/** Callers at the same time share one attempt. One that gives up leaves it to the others; the last one ends it. */
export function createConcurrentBrowserBootstrap(source: BrowserBootstrap): ConcurrentBrowserBootstrap {
  let current: SharedAttempt | undefined

  const begin = (): SharedAttempt => {
    const cancellation = new AbortController()
    const attempt = { result: source.recover(cancellation.signal), cancellation, callers: 0 }
    const end = () => {
      if (current === attempt) current = undefined
    }
    attempt.result.then(end, end)
    return attempt
  }

  return {
    pendingCount: () => current?.callers ?? 0,
    async recover(signal) {
      if (signal?.aborted) return cancelledResult()
      current ??= begin()
      const attempt = current
      attempt.callers += 1
      try {
        return await unlessAborted(attempt.result, signal, browserBootstrapAbortError)
      } catch (error) {
        if (signal?.aborted) return cancelledResult()
        throw error
      } finally {
        attempt.callers -= 1
        if (!attempt.callers && current === attempt) {
          // A caller who comes now begins anew.
          current = undefined
          attempt.cancellation.abort()
        }
      }
    },
  }
}

/** Aborts with the first of them. */
export function combineAbortSignals(signals: readonly (AbortSignal | undefined)[]): AbortSignal | undefined {
  const given = signals.filter((signal) => signal !== undefined)
  return given.length > 1 ? AbortSignal.any(given) : given[0]
}

export function browserBootstrapAbortError(): Error {
  return abortError(CANCELLED)
}

function cancelledResult(): BrowserBootstrapResult {
  return {
    status: 'CANCELLED',
    reason: CANCELLED,
    launched: false,
    connected: false,
    fallback: false,
    elapsedMs: 0,
    outcome: 'cancelled',
    attempts: 0,
  }
}
