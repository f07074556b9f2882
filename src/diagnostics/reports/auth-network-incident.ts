import { errorEvidence } from './exception-evidence.ts'
import { safeReportContext } from './exception-report.ts'
import type { DesktopIncident, ReportingPrincipal } from './exception-reporter.ts'

/** One request of a sign-in. */
interface SignInStep {
  method: string
  route: string
  /** Null when no answer came. */
  httpStatus: number | null
  durationMs: number
  startedAt: number
}

/** What the account provider tells of a request that failed. */
export interface SignInFailure extends SignInStep {
  /** What the user wanted, as "select-tenant". */
  action: string
  requestId?: string
  /** The requests of the same action before it. */
  previous: readonly SignInStep[]
  cause?: unknown
  principal: ReportingPrincipal | null
}

/** Actions of somebody who has signed in before. */
const LATER_ACTIONS = ['restore-session', 'select-tenant']

export function authNetworkIncident(failure: SignInFailure): DesktopIncident {
  const { action, method, route, httpStatus, durationMs, startedAt, previous, cause } = failure
  const evidence = errorEvidence(cause)
  const hasSucceeded = httpStatus !== null && httpStatus < 300
  const detail = evidence.message || (hasSucceeded ? '登录服务返回无效响应' : '')
  const time = startedAt + durationMs
  const context = safeReportContext(failure)
  const at = (moment: number, source = 'auth') => `${new Date(moment).toISOString()} [${source}]`
  const answer = httpStatus === null ? '未收到 HTTP 响应' : `收到 HTTP ${httpStatus}`
  return {
    kind: 'login',
    stage: `Host→登录服务/${action}`,
    message: [method, route, httpStatus !== null && `HTTP ${httpStatus}`, detail].filter(Boolean).join(' '),
    stackTrace: evidence.stackTrace,
    code: signInFailureCode(httpStatus, detail),
    context,
    currentPage: LATER_ACTIONS.includes(action) ? 'unknown' : 'login',
    recentLogs: [
      ...previous.map(
        (step) =>
          `${at(step.startedAt)} ${action} ${step.method} ${step.route} → HTTP ${step.httpStatus}, ${step.durationMs}ms`,
      ),
      `${at(startedAt)} ${action} 开始请求 ${method} ${route}`,
      `${at(time)} ${answer}，耗时 ${durationMs}ms${context.requestId ? ` requestId=${context.requestId}` : ''}`,
      ...(evidence.message ? [`${at(time)} ${evidence.message}`] : []),
      ...evidence.systemErrors.map((line) => `${at(time, 'network')} ${line}`),
    ],
    time,
  }
}

export function signInFailureCode(httpStatus: number | null, detail: string): string {
  if (httpStatus !== null && httpStatus >= 500) return 'SERVER'
  if (httpStatus === 408 || /timeout|timed.out|超时/i.test(detail)) return 'TIMEOUT'
  return httpStatus === 429 ? 'RATE_LIMIT' : 'TRANSPORT'
}
