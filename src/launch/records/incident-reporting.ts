import { release, type } from 'node:os'
import type { Context } from '@kestrove-ai/ravlin'
import { app, type ChildExit } from 'desktop-webview'
import type { VelquarinProvider } from 'kvr-plugin-velquarin-provider'
import { inUserData } from '../../common/user-data.ts'
import type { DesktopStderrLogger } from '../../diagnostics/desktop-logger.ts'
import { formatDesktopExitCode, unexpectedProcessExit } from '../../diagnostics/exit-code.ts'
import type { LogFileSink } from '../../diagnostics/log-file-sink.ts'
import { authNetworkIncident } from '../../diagnostics/reports/auth-network-incident.ts'
import { errorEvidence } from '../../diagnostics/reports/exception-evidence.ts'
import { FileExceptionReportStorage } from '../../diagnostics/reports/exception-report-storage.ts'
import { ExceptionReporter } from '../../diagnostics/reports/exception-reporter.ts'
import type {} from '../../diagnostics/reports/exception-reporting.ts'
import type { DesktopLifecycleRecorder } from '../../health/lifecycle-recorder.ts'
import type { DesktopStartupStage } from '../../health/startup-contract.ts'
import { readDesktopProfileState } from '../../profiles/profile-selection-state.ts'

interface IncidentReportingOptions {
  userData: string
  version: string
  logger: DesktopStderrLogger
  logFiles?: LogFileSink
  recorder: DesktopLifecycleRecorder
  stage(): DesktopStartupStage
  /** Told whose the incidents of now are, in a form that says nothing. */
  ownerChanged(owner: string): void
}

export type IncidentReporting = ReturnType<typeof createIncidentReporting>

/** The exception reporter of this process, with what the launcher itself sees going wrong. */
export function createIncidentReporting(options: IncidentReportingOptions) {
  const { userData, version, logger, logFiles, recorder, stage, ownerChanged } = options
  let provider: VelquarinProvider | undefined
  let profile: string | undefined
  const reporter = new ExceptionReporter({
    profile: () => {
      profile ??= nextProfile(userData)
      return profile
    },
    storage: new FileExceptionReportStorage(inUserData(userData, 'exceptionReports')),
    client: { appName: 'vlq-desktop', appVersion: version, osName: type(), osVersion: release() },
    identity: () => provider?.auth.reportingIdentity(),
    principal: () => provider?.auth.reportingPrincipal(),
    ownerChanged,
    isOnline: () => app.online,
    recentActivity: (time) => recorder.incidentLogs(time),
    warn: (text) => logger.error(text),
    recordFailure: (line, reportId) => logFiles?.write('error', line, reportId),
  })
  const bind = (next: VelquarinProvider | undefined) => {
    provider = next
    reporter.identityChanged()
  }
  /** A plugin that tells of a failure never fails by it. */
  const report = (work: () => Promise<void>) => void Promise.try(work).catch((error) => logger.errorCause(error))
  const services: Pick<Context, 'desktopExceptionEnvironment' | 'velquarinAuthDiagnostics'> = {
    velquarinAuthDiagnostics: {
      capture: (failure) =>
        report(() => reporter.capture(authNetworkIncident(failure), { principal: failure.principal })),
    },
    desktopExceptionEnvironment: {
      capturePluginFailure: (failure) => report(() => reporter.capturePluginFailure(failure)),
      attach: (next) => {
        bind(next)
        const unsubscribe = next.subscribeAuthChanges(() => reporter.identityChanged())
        return () => {
          unsubscribe()
          if (provider === next) bind(undefined)
        }
      },
    },
  }
  return {
    reporter,
    /** For the host, from before its plugins load. */
    services,
    startsProfile(name: string): void {
      profile = name
      reporter.identityChanged()
    },
    childGone({ type, reason, exitCode }: ChildExit): void {
      if (!unexpectedProcessExit(reason)) return
      const message = `${type} reason=${reason} exitCode=${formatDesktopExitCode(exitCode)}`
      const recentLogs = [`${new Date().toISOString()} [desktop-webview] child-process-gone ${message}`]
      void reporter.capture({ kind: 'crash', stage: stage(), message, recentLogs })
    },
    /** An error that no code has caught. */
    fatalError(cause: unknown, event: string): void {
      const { message, stackTrace } = errorEvidence(cause)
      void reporter.capture({
        kind: 'crash',
        stage: `main/${stage()}`,
        message: message || 'Fatal main-process error',
        stackTrace,
        recentLogs: [`${new Date().toISOString()} [main] ${event} pid=${process.pid} startupStage=${stage()}`],
      })
    },
    async hostFailed(cause: unknown): Promise<void> {
      const { message, stackTrace } = errorEvidence(cause)
      await reporter.capture({
        kind: 'blank',
        stage: 'host-boot',
        message: message || '本机 Host 启动失败，主窗口尚未加载',
        stackTrace,
      })
    },
  }
}

/** The profile that a start begins with, as far as anybody knows before it is chosen. */
function nextProfile(userData: string): string {
  try {
    const { pending, active } = readDesktopProfileState(userData)
    return pending ?? active
  } catch {
    return 'unresolved-profile'
  }
}
