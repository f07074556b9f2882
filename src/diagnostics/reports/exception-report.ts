/*
 * Defines a report in its two forms, as stored on the disk and as sent to the gateway, and the
 * filters between them. `parseStoredException` checks the frame of a stored report with a schema,
 * then passes the remaining members through filters that replace what they don't know.
 * `toClientReport` applies most of these filters again just before sending, so they must accept
 * their own results unchanged. The filters work from lists of known values and narrow patterns,
 * and fall back to `unknown`, `UNKNOWN`, null or a count.
 */
import { z } from 'zod'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { isRecord } from '../../common/records.ts'
import { safePluginSummary, safeReportLogs, technicalText } from './exception-evidence.ts'

/** Where the maker's gateway takes reports, below its address. */
export const REPORT_ENDPOINT = '/api/client-exception/reports/batch'
/**
 * Counted in bytes of UTF-8, not in characters. The storage applies it when it writes and when it
 * reads.
 */
export const MAX_REPORT_BYTES = 64 * 1024
/**
 * The identifier becomes a file name, so the pattern also keeps out separators and dots.
 */
export const REPORT_ID = /^desktop-[0-9a-f]{64}$/
/** The account whose report it is; pending if none was signed in. */
export const REPORT_OWNER = /^(?:pending-)?[0-9a-f]{64}$/

/**
 * A code that isn't listed here is sent as `UNKNOWN`, so a new one must be added before it can
 * arrive.
 */
const CODES = [
  'AUTH',
  'RATE_LIMIT',
  'INVALID_REQUEST',
  'SERVER',
  'TIMEOUT',
  'TRANSPORT',
  'PI_AI_ERROR',
  'PROVIDER_ERROR',
  'CONTEXT_WINDOW_EXCEEDED',
  'EMPTY_RESPONSE',
  'QUOTA_EXCEEDED',
  'STREAM_CLOSED',
  'UNKNOWN',
] as const
/**
 * Other events are dropped without failing the report, which keeps free text out of the list.
 */
const TURN_EVENTS = [
  'turn_started',
  'model_selected',
  'step_started',
  'retry_scheduled',
  'retry_started',
  'turn_failed',
] as const
/**
 * Only the ends of the routes; `ROUTES` puts `/api/site/v1/` before each.
 */
const SITE_ROUTES = [
  'auth/public-key',
  'auth/login',
  'auth/login/phone',
  'auth/send-sms',
  'auth/social/login',
  'auth/social/bind-phone',
  'auth/register/complete',
  'auth/tenant-list',
  'auth/switch-tenant',
  'user/profile',
  'tenant/create',
  'tenant/join-requests/apply',
  'customer-exp-app/auth-apply',
]
/** Whole routes only: a query, a chosen path or another address says too much. */
const ROUTES = new Set([
  '/api/velquarin-auth',
  '/api/velquarin-wechat-login',
  ...SITE_ROUTES.map((route) => `/api/site/v1/${route}`),
  '/v1/chat/completions',
  '/v1/responses',
  '/v1/messages',
  '/api/v1/mcp',
])
/**
 * Covers the names that `os.type()` gives as well as those of `process.platform`. A name that
 * isn't here, such as `Linux`, is used as it is.
 */
const SYSTEM_NAMES: Record<string, string> = {
  Windows_NT: 'Windows',
  win32: 'Windows',
  Darwin: 'macOS',
  darwin: 'macOS',
  linux: 'Linux',
}
/**
 * A stored report with more is refused as a whole, whereas `safeReportEvents` cuts a longer list
 * to its last 20.
 */
const MAX_EVENTS = 20
/**
 * The greatest number of milliseconds that a `Date` can hold; beyond it `toISOString` throws.
 */
const LATEST_TIME = 8_640_000_000_000_000
/**
 * A fixed offset is enough, as China has a single zone without summer time.
 */
const CHINA_OFFSET_MS = 8 * 60 * 60 * 1000

export type ReportCode = (typeof CODES)[number]
type TurnEvent = (typeof TURN_EVENTS)[number]

export interface ReportClient {
  appName: 'vlq-desktop'
  appVersion: string
  osName: string
  osVersion: string
}

/**
 * What is unknown or was refused is null, so that all four members are always present in what is
 * sent.
 */
export interface ReportContext {
  requestId: string | null
  route: string | null
  httpStatus: number | null
  durationMs: number | null
}

/** One report as it waits on the disk for its delivery. */
export interface StoredExceptionReport {
  /** Failures of plugins and connections are of version 1, incidents of version 2. */
  version: 1 | 2
  /**
   * Names the file of the report and, with `time`, yields the identifier that the gateway sees.
   * Neither may change between attempts.
   */
  id: string
  owner: string
  /**
   * Milliseconds since 1970, in UTC.
   */
  time: number
  client: ReportClient
  code: ReportCode
  model: string
  events: TurnEvent[]
  context?: ReportContext
  recentLogs?: string[]
  /**
   * Incidents have one of the two. Without it, the report is sent as a `request_error`.
   */
  exceptionType?: 'plugin_error' | 'request_error'
  stackTrace?: string
  currentPage?: string
  summary?: string
  /**
   * Absent when the stored one couldn't be read. The queue then fills it in on opening, because
   * `toClientReport` throws without it.
   */
  snapshotState?: ReportSnapshotState
  attempts: number
  /**
   * Need not be whole: a stored 0.5 is valid.
   */
  nextAt: number
  /** Never sent again, and kept until its time is over. */
  stopped: boolean
}

export interface ReportSnapshotState {
  online: boolean
  retryCount: number
  /** It was put together afterwards. */
  reconstructed?: true
}

/** One report as the gateway takes it. */
export type ClientExceptionReport = ReturnType<typeof toClientReport>

/** Fails for a report that says nothing of the network. */
export function toClientReport(report: StoredExceptionReport) {
  const { snapshotState } = report
  // The network state can't be guessed here, and a default would look like an observation.
  if (!snapshotState) throw new Error('report snapshot unavailable')
  return {
    clientReportId: clientReportId(report),
    occurredAt: formatOccurredAt(report.time),
    exceptionType: report.exceptionType ?? 'request_error',
    severity: 'error',
    client: safeReportClient(report.client),
    context: safeReportContext(report.context),
    message: safePluginSummary(report.summary),
    stackTrace: technicalText(report.stackTrace),
    snapshot: {
      errorCode: safeReportCode(report.code),
      currentPage: report.currentPage ?? 'unknown',
      selectedModel: safeReportIdentifier(report.model),
      network: {
        online: snapshotState.online,
        retryCount: safeRetryCount(snapshotState.retryCount, report.events),
      },
      recentLogs: safeReportLogs(report.recentLogs),
      reconstructed: snapshotState.reconstructed,
    },
  }
}

/** The same in every attempt, so that the gateway knows a report that comes twice. */
export function clientReportId({ id, time }: Pick<StoredExceptionReport, 'id' | 'time'>): string {
  // The day is that of UTC, so it can differ from the one in `occurredAt`. Of the 64 digits, the
  // first 32 are used.
  const day = new Date(time).toISOString().slice(0, 10).replaceAll('-', '')
  return `desktop-${day}-${id.slice('desktop-'.length).slice(0, 32)}`
}

/** The time on a clock in China, without its zone. */
export function formatOccurredAt(time: number): string {
  // Shifts the moment and then formats it as if it were UTC: time 0 becomes
  // `1970-01-01T08:00:00.000`. The `Z` has to go, since it would name the wrong zone.
  return new Date(time + CHINA_OFFSET_MS).toISOString().replace('Z', '')
}

/**
 * One line for the log, with a space for the `T`, as in `2027-01-02 08:00:00.000`. The summary is
 * filtered as it is for sending.
 */
export function pluginFailureLog({ time, summary }: Pick<StoredExceptionReport, 'time' | 'summary'>): string {
  return `${formatOccurredAt(time).replace('T', ' ')} [E] [plugin-error] ${safePluginSummary(summary)}`
}

export function safeReportIdentifier(value: unknown): string {
  return isIdentifier(value) ? value : 'unknown'
}

/**
 * Compares with the list rather than casting, so a code read from the disk is really one of the
 * type.
 */
export function safeReportCode(value: unknown): ReportCode {
  return CODES.find((code) => code === value) ?? 'UNKNOWN'
}

/**
 * Filters before it cuts: unknown entries take no place among the 20, and the latest known ones
 * stay in their order.
 */
export function safeReportEvents(events: readonly unknown[]): TurnEvent[] {
  return events.flatMap((event) => TURN_EVENTS.find((known) => known === event) ?? []).slice(-MAX_EVENTS)
}

/**
 * A valid count wins, even 0. Otherwise the retries are counted in the events: `retry_started`,
 * `turn_failed`, `retry_started` gives 2. Since only the last 20 known events are counted, this
 * can't exceed 20.
 */
export function safeRetryCount(value: unknown, events: readonly unknown[]): number {
  return isCount(value) ? value : safeReportEvents(events).filter((event) => event === 'retry_started').length
}

/**
 * The name of the system is translated before it is checked. `Windows` and `macOS` aren't keys of
 * the table, so a second pass leaves them as they are.
 */
export function safeReportClient(client: Omit<ReportClient, 'appName'>): ReportClient {
  return {
    appName: 'vlq-desktop',
    appVersion: safeReportIdentifier(client.appVersion),
    osName: safeReportIdentifier(SYSTEM_NAMES[client.osName] ?? client.osName),
    osVersion: safeReportIdentifier(client.osVersion),
  }
}

/**
 * Takes any value: what is no record gives four nulls. Each member is judged alone, so a status of
 * 999 becomes null while a valid duration beside it stays.
 */
export function safeReportContext(value: unknown): ReportContext {
  const { requestId, route, httpStatus, durationMs } = isRecord(value) ? value : {}
  return {
    requestId: isTraceId(requestId) || isIdentifier(requestId) ? requestId : null,
    route: safeReportRoute(route),
    httpStatus: isCount(httpStatus) && httpStatus >= 100 && httpStatus <= 599 ? httpStatus : null,
    durationMs: isCount(durationMs) ? durationMs : null,
  }
}

export function safeReportRoute(value: unknown): string | null {
  if (typeof value !== 'string') return null
  // `tool:read_file` passes. `tool:../x` doesn't, because an identifier starts with a letter or
  // digit. Other routes must equal an entry of `ROUTES`, so one with a query attached is dropped.
  const isTool = value.startsWith('tool:') && isIdentifier(value.slice('tool:'.length))
  return isTool || ROUTES.has(value) ? value : null
}

/** What every report has. The rest is read by hand: one odd member does not spoil the others. */
const Stored = z
  .looseObject({
    version: z.literal([1, 2]),
    id: z.string().regex(REPORT_ID),
    owner: z.string().regex(REPORT_OWNER),
    time: z.int().min(0).max(LATEST_TIME),
    client: z.record(z.string(), z.unknown()),
    code: z.string(),
    events: z.array(z.unknown()).max(MAX_EVENTS),
    attempts: z.int().min(0),
    nextAt: z.number().min(0),
    stopped: z.boolean(),
  })
  .refine(({ version, owner, exceptionType, summary }) =>
    version === 1
      ? !owner.startsWith('pending-')
      : (exceptionType === 'plugin_error' || exceptionType === 'request_error') && typeof summary === 'string',
  )

/** Reads a report that has lain on the disk, where anybody may have changed it. Nothing for one that is none. */
export function parseStoredException(value: unknown): StoredExceptionReport | undefined {
  // `data` is absent when the schema doesn't match. `jitless` keeps zod from generating code at
  // run time.
  const { data: read } = Stored.safeParse(value, { jitless: true })
  if (!read) return undefined
  const { version, id, owner, time, client, events, exceptionType, currentPage } = read
  const { attempts, nextAt, stopped } = read
  const isIncident = version === 2
  // A `request_error` of version 1 loses its type but remains a report. On opening, the queue
  // marks such a report as stopped.
  const isKnownType = exceptionType === 'plugin_error' || (isIncident && exceptionType === 'request_error')
  const isKnownPage = isIncident && (currentPage === 'login' || currentPage === 'workspace')
  // Built member by member instead of spread from `read`: the loose schema lets unknown members
  // through, and a spread would carry them along.
  return {
    version,
    id,
    owner,
    time,
    client: {
      appName: 'vlq-desktop',
      appVersion: safeReportIdentifier(client.appVersion),
      osName: safeReportIdentifier(client.osName),
      osVersion: safeReportIdentifier(client.osVersion),
    },
    code: safeReportCode(read.code),
    model: safeReportIdentifier(read.model),
    events: safeReportEvents(events),
    context: isRecord(read.context) ? safeReportContext(read.context) : undefined,
    recentLogs: Array.isArray(read.recentLogs)
      ? safeReportLogs(read.recentLogs.map((line) => technicalText(line)))
      : undefined,
    exceptionType: isKnownType ? exceptionType : undefined,
    stackTrace: isIncident && typeof read.stackTrace === 'string' ? technicalText(read.stackTrace) : undefined,
    currentPage: isKnownPage ? currentPage : undefined,
    summary: typeof read.summary === 'string' ? safePluginSummary(read.summary) : undefined,
    snapshotState: snapshotStateOf(read.snapshotState, events),
    attempts,
    nextAt,
    stopped,
  }
}

/**
 * Without a boolean `online` there is no state at all, and the queue makes one up from the
 * present. An odd `retryCount` alone costs nothing, since the events give another.
 */
function snapshotStateOf(value: unknown, events: readonly unknown[]): ReportSnapshotState | undefined {
  if (!isRecord(value) || typeof value.online !== 'boolean') return undefined
  return {
    online: value.online,
    retryCount: safeRetryCount(value.retryCount, events),
    reconstructed: value.reconstructed === true ? true : undefined,
  }
}

/**
 * From 1 to 96 characters, the first a letter or digit. Text that `maskSecrets` would alter is
 * refused entirely, not passed on in masked form.
 */
function isIdentifier(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z\d][\w.-]{0,95}$/.test(value) && maskSecrets(value) === value
}

/**
 * Either 32 hexadecimal digits or the `traceparent` form of version 00, in upper or lower case. It
 * is checked apart from `isIdentifier`, so a trace is kept even where masking would change it.
 */
function isTraceId(value: unknown): value is string {
  return typeof value === 'string' && /^(?:[\da-f]{32}|00-[\da-f]{32}-[\da-f]{16}-[\da-f]{2})$/i.test(value)
}

/**
 * Refuses -1, 1.5, NaN and the text `3`, as `isSafeInteger` converts nothing.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}
