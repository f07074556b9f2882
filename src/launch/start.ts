import { app } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import { PRODUCT_VERSION } from '../common/product-version.ts'
import { withinTime } from '../common/within-time.ts'
import { installDesktopChildProcessLogging } from '../diagnostics/child-process-logging.ts'
import { DesktopStderrLogger } from '../diagnostics/desktop-logger.ts'
import { createInteractionLog } from '../diagnostics/interaction-log.ts'
import type { DesktopFolderOpenQueue } from '../folders/folder-open-queue.ts'
import { createDesktopLifecycleRecorder } from '../health/lifecycle-events.ts'
import type { PreparedProfileRollback } from '../recovery/recovery-actions.ts'
import { showProfileCheckpointRestoreNotice } from '../recovery/startup-notices.ts'
import { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { FailedStart } from './failed-start.ts'
import { leaveToNextStart, takeFailedStart } from './failed-start.ts'
import { createIncidentReporting } from './incident-reporting.ts'
import { openLogFiles } from './log-files.ts'
import { nativeDialogs, relaunch } from './native-application.ts'
import type { DesktopStartupRecoveryWindow } from './recovery-window/startup-recovery-window.ts'
import { trackRun } from './run-tracking.ts'
import {
  createDesktopExitCoordinator,
  createDesktopShutdown,
  installFatalRecoveryEvents,
  installShutdownRequests,
} from './shutdown.ts'
import { lifecycleStartupFailureReason, routeDesktopStartupFailure } from './startup-failure.ts'
import { DesktopStartupGeneration } from './startup-generation.ts'
import type { StartupProgress } from './startup-stages.ts'
import { DecisionNeeded, walkStartupStages } from './startup-stages.ts'

const RELEASE_TIMEOUT_MS = 1500
const BROWSER_ENDS = { tooMany: 3, withinMs: 60_000 }

/** The one start of this process. A failure never leaves it half running: it ends, or starts anew. */
export async function start(userData: string, folderOpen: DesktopFolderOpenQueue): Promise<void> {
  const progress: StartupProgress = { stage: 'runtime-ready' }
  const failedBefore = takeFailedStart()
  const version = PRODUCT_VERSION
  const logFiles = openLogFiles(userData, version)
  const logger = new DesktopStderrLogger(logFiles)
  const generation = new DesktopStartupGeneration(logger)
  const { platform, arch } = process
  const recorder = createDesktopLifecycleRecorder({
    userDataDir: userData,
    appVersion: version,
    platform,
    arch,
    logger,
  })
  recorder.startStartup(progress.stage)
  const stage = () => progress.stage
  const run = trackRun(userData, version, logger)
  const ownerChanged = run.setReportOwner
  const incidents = createIncidentReporting({ userData, version, logger, logFiles, recorder, stage, ownerChanged })
  void run.reportPreviousRun(incidents.reporter)
  const interactions = createInteractionLog(userData)
  const exitCoordinator = createDesktopExitCoordinator(
    {
      prepareToQuit: (code, options) => runtime.prepareToQuit(code, options),
      relaunch,
      exit: (code) => void app.exit(code),
    },
    () => {
      removeShutdownRequests()
      removeFatalEvents()
      removeChildLogging()
      run.markClean()
    },
  )
  const shutdown = createDesktopShutdown(
    () => generation.release().finally(() => incidents.reporter.dispose()),
    async (code) => {
      // The next start inherits the environment, also from one whose host hangs.
      await withinTime(generation.releaseOwned(), RELEASE_TIMEOUT_MS).catch(() => undefined)
      await interactions.close()
      await exitCoordinator.finish(code)
    },
  )
  const restart = async () => {
    if (shutdown.requested) return
    exitCoordinator.requestRelaunch()
    await shutdown.request(0)
  }
  /** Whoever wants to end it has changed their mind about a restart. */
  const quit = (code: number) => {
    exitCoordinator.withdrawRelaunch()
    void shutdown.request(code)
  }
  const runtime = new DesktopRuntime({
    logger,
    restart,
    quit,
    folderOpen,
    captureIncident: (incident) => void incidents.reporter.capture(incident),
    recordInteraction: interactions,
  })

  const removeChildLogging = installDesktopChildProcessLogging(app, logger, (gone) => {
    if (shutdown.requested) return
    incidents.childGone(gone)
    // A start fails by it, and only the browser with the main window has no name.
    if (gone.type === 'browser' && !gone.name && progress.healthy) void replaceBrowser()
  })
  const removeShutdownRequests = installShutdownRequests(process, app, quit)

  const stopHost = () => {
    // Its window goes with it, and perhaps the browser, which starts again for the question.
    progress.healthy = false
    return generation.quiesceForRecovery()
  }
  const native = nativeDialogs()
  let recovery: Promise<'restart' | 'quit'> | undefined
  let recoveryWindow: DesktopStartupRecoveryWindow | undefined
  /** One question for the whole process, whatever asks for it, and none while it ends. */
  const recover = async (detail: string, hostStopped: boolean, stage = progress.stage) => {
    // Without a browser there is nothing to ask in.
    if (shutdown.requested || !app.isReady()) return 'quit'
    recovery ??= ask({ detail, stage }, hostStopped).catch((error) => {
      logger.error(`kvr-plugin-desktop: the recovery could not be shown: ${messageOf(error)}`)
      return 'quit'
    })
    return recovery
  }
  const ask = async (failed: FailedStart, hostStopped: boolean) => {
    if (!hostStopped && progress.recovery) {
      logger.error(`kvr-plugin-desktop: the next start asks what follows (${failed.stage}): ${failed.detail}`)
      leaveToNextStart(failed)
      return 'restart'
    }
    // A healthy start has no use for it.
    const { presentStartupRecovery } = await import('./present-recovery.ts')
    return await presentStartupRecovery({
      ...failed,
      recovery: progress.recovery,
      openTerminal: runtime.canOpenTerminal ? () => runtime.openTerminal() : undefined,
      logger,
      opened: (window) => {
        recoveryWindow = window
      },
    })
  }
  let browserEnds: number[] = []
  /** The window comes back with another browser, unless that one ends as soon, too. */
  const replaceBrowser = async () => {
    const now = performance.now()
    browserEnds = [...browserEnds.filter((time) => now - time < BROWSER_ENDS.withinMs), now]
    if (browserEnds.length < BROWSER_ENDS.tooMany) return runtime.restoreWindow()
    const detail = 'The browser that draws the window has ended three times within a minute.'
    // The recovery comes when the host has stopped, or never, as it needs a browser too.
    runtime.showNotification({ title: app.name, body: detail })
    await finishRecovery(await recover(detail, await stopHost()))
  }
  const finishRecovery = async (result: 'restart' | 'quit') => {
    if (shutdown.requested) return
    progress.recovery?.controller.dispose()
    await (result === 'restart' ? restart() : shutdown.request(1))
  }
  const restoreProfile = async ({ targetProfile, run }: PreparedProfileRollback) => {
    try {
      const filesSetAside = await run()
      progress.stateCommit?.restoreLastKnownGoodProfile()
      await showProfileCheckpointRestoreNotice(targetProfile, { ...native, logger }, filesSetAside)
      await finishRecovery('restart')
    } catch (error) {
      const message = messageOf(error)
      logger.error(`kvr-plugin-desktop: explicit last-known-good Profile restore failed: ${message}`)
      const detail = `The requested last-known-good Profile restore could not be completed: ${message}`
      await finishRecovery(await recover(detail, await stopHost()))
    }
  }
  const removeFatalEvents = installFatalRecoveryEvents(process, {
    logger,
    capture: incidents.fatalError,
    stopHost,
    recover,
    finish: finishRecovery,
  })
  app.on('secondInstance', (second) => {
    // Whoever starts the application while it ends wants it back.
    if (shutdown.requested) second.cancel()
    else (recoveryWindow ?? runtime).show()
  })

  try {
    await walkStartupStages(
      {
        userData,
        logger,
        logFiles,
        generation,
        recorder,
        incidents,
        runtime,
        native,
        stopHost,
        restoreProfile,
        requestQuit: quit,
        failedBefore,
      },
      progress,
    )
  } catch (cause) {
    // Whoever ended the application meanwhile has ended its start.
    if (shutdown.requested) {
      logger.error(`kvr-plugin-desktop: the start was given up (${progress.stage}): ${messageOf(cause)}`)
      return
    }
    if (cause instanceof DecisionNeeded) {
      const answer = await recover(cause.message, true, cause.stage)
      recorder.failStartup(progress.stage, 'startup-failed')
      await finishRecovery(answer)
      return
    }
    runtime.stopRendererBootMonitoring()
    logger.errorCause(cause)
    const appReady = app.isReady()
    const failureReason = lifecycleStartupFailureReason(cause, runtime)
    recorder.failRendererBootIfPending(failureReason)
    recorder.failStartup(progress.stage, failureReason)
    if (progress.stage === 'host-boot') await incidents.hostFailed(cause)
    const failure = { appReady, failureReason }
    const { route, recoveryActionsSafe } = progress.stateCommit
      ? await progress.stateCommit.commitFailure(failure)
      : {
          route: routeDesktopStartupFailure({ appReady, verifyingProtectedInstall: false }),
          recoveryActionsSafe: await generation.quiesceForRecovery(),
        }
    if (route === 'stderr-only') await shutdown.request(1)
    else await finishRecovery(await recover(messageOf(cause), recoveryActionsSafe))
  }
}
