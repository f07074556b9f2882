import { safePluginSummary, safeReportLogs, technicalText } from './exception-evidence.ts'
import {
  type ReportClient,
  type ReportContext,
  type StoredExceptionReport,
  safeReportClient,
  safeReportCode,
  safeReportContext,
  safeReportIdentifier,
} from './exception-report.ts'

const MAX_STACK_LINES = 4

/** Something that went wrong in the window, in the main process or while somebody signed in. */
export interface DesktopIncident {
  /** A failed sign-in request, a window without content, or a process that died. */
  kind: 'login' | 'blank' | 'crash'
  /** Where it happened. */
  stage: string
  message: string
  stackTrace?: string
  /** One of the codes of reports. */
  code?: string
  context?: Partial<ReportContext>
  /** What the main window showed. */
  currentPage?: 'login' | 'workspace' | 'empty' | 'unknown'
  /** Evidence, oldest first. */
  recentLogs?: readonly string[]
  time?: number
  /** Incidents of one key are one report. */
  key?: string
}

/** The earlier run of the application that an incident is found to have happened in. */
export interface RecoveredRun {
  owner: string
  version: string
  arch: string
}

/** What a host plugin tells of its own failure. */
export interface PluginFailure {
  plugin: string
  route?: string
  summary: string
  code?: string
  requestId?: string
  httpStatus?: number
  time?: number
}

/** What a report says; whose it is and when it is sent come later. */
export type ReportContents = Omit<StoredExceptionReport, 'id' | 'owner' | 'attempts' | 'nextAt' | 'stopped'>

export interface Surroundings {
  time: number
  client: ReportClient
  online: boolean
  /** Of the signed-in account: it must appear nowhere. */
  token: string | undefined
}

export function incidentReport(
  incident: DesktopIncident,
  { time, client, online, token }: Surroundings,
  recentActivity: readonly string[],
  recovered?: RecoveredRun,
): ReportContents {
  const { kind, currentPage = 'unknown' } = incident
  const [stage, message, stackTrace] = [incident.stage, incident.message, incident.stackTrace].map((text) =>
    technicalText(text, token),
  ) as [string, string, string]
  const summary = safePluginSummary(`${labelOf(incident)}｜${stage}｜${message}`)
  const at = new Date(time).toISOString()
  const frames = stackTrace
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => /^(?:at |Caused by:)/.test(line))
  const arch = recovered ? safeReportIdentifier(recovered.arch) : process.arch
  return {
    version: 2,
    time,
    client: safeReportClient({ ...client, appVersion: recovered?.version ?? client.appVersion }),
    code: safeReportCode(incident.code),
    model: 'unknown',
    events: [],
    context: contextOf(incident.context, token),
    recentLogs: safeReportLogs([
      ...[...recentActivity, ...(incident.recentLogs ?? [])].map((line) => technicalText(line, token)),
      ...frames.slice(0, MAX_STACK_LINES).map((line) => `${at} [stack] ${line}`),
      `${at} [E] [desktop-${kind}] ${summary} arch=${arch} online=${online}`,
    ]),
    exceptionType: kind === 'login' ? 'request_error' : 'plugin_error',
    stackTrace,
    currentPage,
    summary,
    snapshotState: { online, retryCount: 0, reconstructed: recovered && true },
  }
}

export function pluginFailureReport(
  failure: PluginFailure,
  { time, client, online, token }: Surroundings,
): ReportContents {
  const summary = safePluginSummary(technicalText(failure.summary, token))
  const code = safeReportCode(failure.code)
  const context = contextOf(failure, token)
  const { route, httpStatus, requestId } = context
  const facts = [
    technicalText(failure.plugin, token),
    route,
    code,
    httpStatus && `HTTP ${httpStatus}`,
    requestId && `requestId=${requestId}`,
  ]
  const at = new Date(time).toISOString()
  return {
    version: 1,
    time,
    client: safeReportClient(client),
    code,
    model: safeReportIdentifier(failure.plugin),
    events: [],
    context,
    recentLogs: safeReportLogs([`${at} [MCP] ${facts.filter(Boolean).join(' ')}`, `${at} [MCP] ${summary}`]),
    exceptionType: 'plugin_error',
    summary,
    snapshotState: { online, retryCount: 0 },
  }
}

function labelOf({ kind, stage }: DesktopIncident): string {
  if (kind === 'login') return '登录网络异常'
  if (kind === 'crash') return '进程异常'
  return stage === 'host-boot' ? '主窗口启动失败' : '主窗口白屏'
}

function contextOf(context: Partial<ReportContext> | undefined, token: string | undefined): ReportContext {
  const { requestId } = context ?? {}
  return safeReportContext({ ...context, requestId: requestId === token ? null : requestId })
}
