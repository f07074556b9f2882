import { statSync } from 'node:fs'
import path from 'node:path'
import { app } from 'desktop-webview'
import { messageOf } from '../../common/message-of.ts'
import { builtModule } from '../../common/package-paths.ts'
import { inUserData } from '../../common/user-data.ts'
import type { PreviousRun } from '../../diagnostics/crash-evidence.ts'
import {
  beginDesktopRun,
  previousMainCrash,
  readStoredRun,
  startDesktopCrashReporting,
} from '../../diagnostics/crash-evidence.ts'
import type { ExceptionReporter } from '../../diagnostics/reports/exception-reporter.ts'

/** Lets the next start know how this run has ended. Nothing of it may keep the application from running. */
export function trackRun(userData: string, version: string, logger: { error(text: string): void }) {
  const attempt = <T>(failure: string, work: () => T): T | undefined => {
    try {
      return work()
    } catch (error) {
      logger.error(`kvr-plugin-desktop: ${failure}: ${messageOf(error)}`)
      return undefined
    }
  }
  const unavailable = 'active run tracking unavailable'
  attempt('local crash reporting unavailable', () => startDesktopCrashReporting(version))
  const { pid, arch } = process
  const startedAt = new Date().toISOString()
  const run = attempt(unavailable, () =>
    beginDesktopRun(inUserData(userData, 'crashEvidence'), { startedAt, pid, arch, version }),
  )
  return {
    setReportOwner: (owner: string) => void attempt(unavailable, () => run?.setReportOwner(owner)),
    markClean: () => void attempt('failed to clear active run marker', () => run?.markClean()),
    /** Says that the run before this one did not end in order, and reports it when it left a dump of its crash. */
    async reportPreviousRun(reporter: Pick<ExceptionReporter, 'capture'>): Promise<void> {
      const previous = run?.previousRun
      if (!previous) return
      logger.error(`kvr-plugin-desktop: previous desktop run did not shut down cleanly (${describe(previous)})`)
      if (previous === 'unreadable') return
      try {
        await reportCrash(previous, reporter)
      } catch (error) {
        logger.error(`kvr-plugin-desktop: ${unavailable}: ${messageOf(error)}`)
      }
    },
  }
}

function describe(run: PreviousRun | 'unreadable'): string {
  if (run === 'unreadable') return 'reason=unknown, active run marker unreadable'
  const { startedAt, pid, version } = run
  return `marker reason=unknown, startedAt: ${startedAt}, pid: ${pid}, version: ${version}`
}

async function reportCrash(previous: PreviousRun, reporter: Pick<ExceptionReporter, 'capture'>): Promise<void> {
  const { reportOwner: owner, startedAt, pid, version, arch = 'unknown' } = previous
  const crash = owner && (await previousMainCrash(app.path('crashDumps'), previous, Date.now()))
  if (!crash) return
  const { id, time } = crash
  const dump = `dump=${id}.dmp`
  await reporter.capture(
    {
      kind: 'crash',
      stage: 'main-native',
      message: `Crashpad ${dump} pid=${pid} arch=${arch}`,
      recentLogs: [
        `${startedAt} [active-run] main pid=${pid} version=${version} arch=${arch}`,
        `${new Date(time).toISOString()} [Crashpad] ${dump} MINIDUMP_MISC_INFO.ProcessId=${pid}`,
      ],
      time,
      key: id,
    },
    { recovered: { owner, version, arch } },
  )
}

/** The run that lasts, if the application's files were replaced after its start: it stays the former version. */
export function outdatedRun(userData: string): { pid: number } | undefined {
  try {
    const run = readStoredRun(inUserData(userData, 'crashEvidence'))
    // Every new file of a build or a release changes the folder.
    const updatedAt = statSync(path.dirname(builtModule('main'))).mtimeMs
    return typeof run === 'object' && Date.parse(run.startedAt) < updatedAt ? run : undefined
  } catch {
    return undefined
  }
}
