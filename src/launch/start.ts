import { app } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import { PRODUCT_VERSION } from '../common/product-version.ts'
import { DesktopStderrLogger } from '../diagnostics/desktop-logger.ts'
import { createInteractionLog } from '../diagnostics/interaction-log.ts'
import type { DesktopFolderOpenQueue } from '../folders/folder-open-queue.ts'
import { createDesktopLifecycleRecorder } from '../health/lifecycle-recorder.ts'
import { DesktopRuntime } from '../window/desktop-runtime.ts'
import { describeFailure } from './foreign-files.ts'
import { nativeDialogs } from './native-application.ts'
import { createProcessEnd } from './process-end.ts'
import { followProcessEvents } from './process-events.ts'
import { FailedStartNote } from './records/failed-start.ts'
import { createIncidentReporting } from './records/incident-reporting.ts'
import { openLogFiles } from './records/log-files.ts'
import { trackRun } from './records/run-tracking.ts'
import { RecoveryQuestion } from './recovery-question.ts'
import type { Startup, StartupProgress } from './startup.ts'
import { lifecycleStartupFailureReason, routeDesktopStartupFailure } from './startup-failure.ts'
import { DesktopStartupGeneration } from './startup-generation.ts'
import { DecisionNeeded, walkStartupStages } from './startup-stages.ts'

const COULD_NOT_START = {
  en: { message: 'Velquarin could not start', close: 'Close' },
  zh: { message: 'Velquarin 无法启动', close: '关闭' },
}

/** The one start of this process. A failure never leaves it half running: it ends, or starts anew. */
export async function start(userData: string, folderOpen: DesktopFolderOpenQueue): Promise<void> {
  const startup = assemble(userData, folderOpen)
  try {
    await walkStartupStages(startup)
  } catch (cause) {
    await endFailedStart(startup, cause)
  }
}

/** Builds what outlasts every stage, and lets it answer what happens to the process from now on. */
function assemble(userData: string, folderOpen: DesktopFolderOpenQueue): Startup {
  const progress: StartupProgress = { stage: 'runtime-ready' }
  const { run, ...records } = keepRecords(userData, progress)
  const { logger, incidents } = records
  const note = new FailedStartNote(userData, logger)
  const failedBefore = note.take()
  const interactions = createInteractionLog(userData)
  const generation = new DesktopStartupGeneration(logger)
  const end = createProcessEnd({
    generation,
    runtime: () => runtime,
    reporter: incidents.reporter,
    interactions,
    beforeExit: () => {
      leaveProcessEvents()
      run.markClean()
      note.clear()
    },
  })
  const runtime = new DesktopRuntime({
    logger,
    restart: end.restart,
    quit: end.quit,
    folderOpen,
    captureIncident: (incident) => {
      void incidents.reporter.capture(incident)
      if (incident.kind !== 'login') progress.windowUnusable?.()
    },
    recordInteraction: interactions,
  })
  const question = new RecoveryQuestion({ progress, generation, runtime, end, logger, note })
  const startup = { userData, ...records, generation, runtime, end, question, progress, note, failedBefore }
  const leaveProcessEvents = followProcessEvents(startup)
  return startup
}

/** Opens the log and the traces by which a failure of this run can be understood, and reports the run before it. */
function keepRecords(userData: string, progress: StartupProgress) {
  const version = PRODUCT_VERSION
  const logFiles = openLogFiles(userData, version)
  const logger = new DesktopStderrLogger(logFiles)
  const { platform, arch } = process
  const recorder = createDesktopLifecycleRecorder({
    userDataDir: userData,
    appVersion: version,
    platform,
    arch,
    logger,
  })
  recorder.startStartup(progress.stage)
  const run = trackRun(userData, version, logger)
  const stage = () => progress.stage
  const ownerChanged = run.setReportOwner
  const incidents = createIncidentReporting({ userData, version, logger, logFiles, recorder, stage, ownerChanged })
  void run.reportPreviousRun(incidents.reporter)
  return { run, logFiles, logger, recorder, incidents }
}

async function endFailedStart(start: Startup, cause: unknown): Promise<void> {
  const { userData, progress, end, question, logger, recorder, incidents, runtime, generation } = start
  if (end.requested) {
    // The user has ended the application, and with it its start.
    logger.error(`kvr-plugin-desktop: the start was given up (${progress.stage}): ${messageOf(cause)}`)
    return
  }
  if (cause instanceof DecisionNeeded) {
    const answer = await question.ask(cause.message, true, cause.stage)
    recorder.failStartup(progress.stage, 'startup-failed')
    return question.follow(answer)
  }
  const detail = describeFailure(cause, userData)
  // Before the host stops: what plugins do then can end the process too.
  start.note.write({ stage: progress.stage, detail })
  runtime.stopRendererBootMonitoring()
  logger.errorCause(cause)
  const appReady = app.isReady()
  const failureReason = lifecycleStartupFailureReason(cause, runtime)
  recorder.failRendererBootIfPending(failureReason)
  recorder.failStartup(progress.stage, failureReason)
  if (progress.stage === 'host-boot') await incidents.hostFailed(cause)
  const failure = { appReady, failureReason, detail }
  const { route, recoveryActionsSafe } = progress.stateCommit
    ? await progress.stateCommit.commitFailure(failure)
    : {
        route: routeDesktopStartupFailure({ appReady, verifyingProtectedInstall: false }),
        recoveryActionsSafe: await generation.quiesceForRecovery(),
      }
  if (route === 'stderr-only') {
    // Who starts it from a menu has no terminal.
    if (!process.stderr.isTTY && app.hasDisplay) await tellWithoutBrowser(detail)
    await end.fail()
  } else await question.settle(detail, recoveryActionsSafe)
}

async function tellWithoutBrowser(detail: string): Promise<void> {
  const { locale, show } = nativeDialogs()
  const { message, close } = COULD_NOT_START[locale]
  await show({ type: 'error', message, detail: maskSecrets(detail), buttons: [close] }).catch(() => undefined)
}
