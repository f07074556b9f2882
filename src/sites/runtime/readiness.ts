import { setTimeout as delay } from 'node:timers/promises'
import { LocalSiteReadinessError } from '../errors.ts'
import { whileActive } from '../process-exit.ts'
import type { LocalSite } from '../site.ts'
import { portListening } from './ports.ts'
import { probeSiteRun } from './run-identity.ts'

/** For a server that has proved to be ours, until its first page is ready. */
export const LOCAL_SITE_PAGE_READY_TIMEOUT_MS = 60_000

const DEFAULT_READINESS_INTERVAL_MS = 500

/**
 * Answers the site as it was found when the page of this very run is ready, or nothing when it is not yet. Throws
 * `LocalSiteReadinessError` when it never will be.
 */
export type SiteReadinessCheck = (port: number, runId: string, signal: AbortSignal) => Promise<LocalSite | undefined>

/** Each has its default outside of tests. */
export interface SiteReadinessOptions {
  now?: () => number
  wait?: (ms: number) => Promise<unknown>
  unhealthyTimeoutMs?: number
  readinessIntervalMs?: number
  readinessAttempts?: number
  probeListening?: typeof portListening
  probeInstance?: typeof probeSiteRun
}

interface Launch {
  port: number
  runId: string
  /** Ends every wait for this launch. */
  startup: AbortController
}

export interface SiteReadiness {
  /** Only of a site that is ready. */
  site?: LocalSite
  failure: string
  /** Another server answers on the port. */
  isCollision: boolean
}

interface Wait {
  launch: Launch
  /** For a server that has not proved yet to be ours. */
  coldDeadline: number
  isReady: SiteReadinessCheck
  /** Whether a page that was found is the one of this launch. */
  isOfLaunch: (site: LocalSite) => boolean
}

/** Asks until the site is ready, the deadline has passed or the launch is given up. */
export async function untilReady(
  { launch, coldDeadline, isReady, isOfLaunch }: Wait,
  options: SiteReadinessOptions,
): Promise<SiteReadiness> {
  const { port, runId, startup } = launch
  const {
    now = monotonicNow,
    wait = (ms) => delay(ms, undefined, { ref: false }),
    unhealthyTimeoutMs = LOCAL_SITE_PAGE_READY_TIMEOUT_MS,
    readinessIntervalMs = DEFAULT_READINESS_INTERVAL_MS,
    readinessAttempts,
    probeListening = portListening,
    probeInstance = probeSiteRun,
  } = options
  const { signal } = startup
  const giveUpIn = (ms: number) => setTimeout(() => startup.abort(), ms).unref()
  let deadline = coldDeadline
  let timer = giveUpIn(deadline - now())
  let isProved = false
  let failure = 'local site did not become ready in time'
  try {
    for (let attempt = 1; !signal.aborted && now() < deadline; attempt++) {
      const isListening = await whileActive(
        probeListening(port, signal).catch(() => false),
        signal,
        false,
      )
      const instance =
        isListening &&
        (await whileActive(
          probeInstance(port, runId, signal).catch(() => 'unavailable' as const),
          signal,
          'unavailable',
        ))
      if (instance === 'other') return { failure, isCollision: true }
      if (instance === 'matching') {
        if (!isProved) {
          isProved = true
          deadline = now() + unhealthyTimeoutMs
          clearTimeout(timer)
          timer = giveUpIn(unhealthyTimeoutMs)
          failure += ' (HTTP server started; page/editor readiness timed out)'
        }
        const site = await whileActive(isReady(port, runId, signal), signal, undefined).catch((error: unknown) => {
          if (!(error instanceof LocalSiteReadinessError)) return undefined
          failure = error.message
          startup.abort()
          return undefined
        })
        if (site && isOfLaunch(site)) return { site, failure, isCollision: false }
      }
      const remaining = deadline - now()
      if (attempt === readinessAttempts || remaining <= 0) break
      await whileActive(wait(Math.min(readinessIntervalMs, remaining)), signal, undefined)
    }
    return { failure, isCollision: false }
  } finally {
    clearTimeout(timer)
    startup.abort()
  }
}

/** The time of day may be set while a site starts. */
export function monotonicNow(): number {
  return performance.now()
}
