/*
 * Turns a failed sign-in request into an incident for the diagnostics reports. Two accounts of one
 * failure meet here: requestFailed keeps the newest network error the browser told of, and
 * incidentOf takes the page's own account and adds that error when the page got no HTTP status. So
 * the browser's account has to arrive first, and less than two seconds before the page's. A page
 * account that does not fit the schema yields nothing.
 */
import { z } from 'zod'
import { signInFailureCode } from '../diagnostics/reports/auth-network-incident.ts'
import { safeReportContext } from '../diagnostics/reports/exception-report.ts'
import type { DesktopIncident } from '../diagnostics/reports/exception-reporter.ts'

/**
 * Used twice: the schema takes no other route from the page, and requestFailed drops network
 * errors of other paths.
 */
const LOGIN_ROUTES = ['/api/velquarin-auth', '/api/velquarin-wechat-login'] as const
const LOGIN_ACTIONS = [
  'password-login',
  'phone-login',
  'request-phone-code',
  'read-state',
  'validate',
  'complete-registration',
  'refresh-onboarding',
  'select-tenant',
  'start-tenant-selection',
  'create-tenant',
  'apply-join-tenant',
  'apply-company',
  'start',
  'authorize',
  'send-code',
  'bind-phone',
] as const
const NETWORK_ERROR = /^net::ERR_[A-Z_]+$/
/**
 * An error 1999 ms old still matches, one of 2000 ms does not.
 */
const MATCH_MS = 2000
const MINUTE_MS = 60_000

/** The rest of what the page tells is read where it is made safe. */
const Failure = z.looseObject({
  route: z.enum(LOGIN_ROUTES),
  action: z.enum(LOGIN_ACTIONS),
  method: z.enum(['GET', 'POST']),
  message: z.string(),
  httpStatus: z.unknown(),
  stackTrace: z.string().catch(''),
})

interface NetworkFailure {
  time: number
  route: string
  method: string
  error: string
}

/** Puts together what the page and the browser know of a sign-in request that failed. */
export class LoginFailures {
  readonly #origin: string
  #latest: NetworkFailure | undefined

  constructor(origin: string) {
    this.#origin = origin
  }

  /** As the browser tells it: pages themselves never learn why a request failed. */
  requestFailed(address: string, method: string, error: string): void {
    // The query is not part of pathname, so a known route matches whatever parameters follow it.
    // An address that is not absolute makes the constructor throw.
    const { origin, pathname: route } = new URL(address)
    if (origin !== this.#origin || !LOGIN_ROUTES.some((known) => known === route) || !NETWORK_ERROR.test(error)) return
    this.#latest = { time: Date.now(), route, method, error }
  }

  /** Nothing for what is no failed sign-in. */
  incidentOf(failure: unknown): Omit<DesktopIncident, 'currentPage'> | undefined {
    const { data } = Failure.safeParse(failure)
    if (!data) return undefined
    // The status is kept in two forms: as the page sent it, which only goes into the key, and as
    // safeReportContext returns it, which decides everything else.
    const { route, action, method, httpStatus: sentStatus, stackTrace } = data
    const context = safeReportContext(data)
    const { httpStatus, durationMs, requestId } = context
    const network = httpStatus === null ? this.#take(route, method) : undefined
    const error = network?.error ?? ''
    const message = [method, route, data.message.slice(0, 512), error].filter(Boolean).join(' ')
    const time = Date.now()
    const at = new Date(time).toISOString()
    const answer = httpStatus === null ? '未收到 HTTP 响应' : `HTTP ${httpStatus}`
    const duration = durationMs === null ? '' : ` durationMs=${durationMs}`
    // The key ends in the number of the minute, so the same failure gets a new key when the minute
    // turns: times 119999 and 120000 give 1 and 2.
    return {
      kind: 'login',
      stage: `主界面→本机Host/${action}`,
      key: JSON.stringify([action, sentStatus, error || data.message.slice(0, 128), Math.floor(time / MINUTE_MS)]),
      message,
      stackTrace: stackTrace.slice(0, 8192),
      recentLogs: [
        ...(network ? [`${new Date(network.time).toISOString()} [Chromium] ${method} ${route} ${error}`] : []),
        `${at} [本机Host] ${action} ${method} ${route} ${answer}${duration}`,
        ...(requestId === null ? [] : [`${at} [本机Host] requestId=${requestId}`]),
      ],
      code: signInFailureCode(httpStatus, message),
      context,
      time,
    }
  }

  /** One failure of the network explains one failure of a sign-in. */
  #take(route: string, method: string): NetworkFailure | undefined {
    const latest = this.#latest
    if (latest?.route !== route || latest.method !== method || Date.now() - latest.time >= MATCH_MS) return undefined
    // Forgotten once used, so a second failure on the same route cannot borrow the same error.
    this.#latest = undefined
    return latest
  }
}
