import type { DesktopStderrLogger } from '../diagnostics/desktop-logger.ts'
import type { LogFileSink } from '../diagnostics/log-file-sink.ts'
import type { DesktopLifecycleRecorder } from '../health/lifecycle-recorder.ts'
import type { DesktopStartupStage } from '../health/startup-contract.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { ProcessEnd } from './process-end.ts'
import type { FailedStart, FailedStartNote } from './records/failed-start.ts'
import type { IncidentReporting } from './records/incident-reporting.ts'
import type { RecoveryQuestion } from './recovery-question.ts'
import type { DesktopStartupGeneration } from './startup-generation.ts'
import type { StartupRecovery } from './startup-recovery.ts'
import type { DesktopStartupStateCommit } from './startup-state-commit.ts'

/** What the stages of the one start of this process share. */
export interface Startup {
  userData: string
  logger: DesktopStderrLogger
  logFiles?: LogFileSink
  recorder: DesktopLifecycleRecorder
  incidents: IncidentReporting
  generation: DesktopStartupGeneration
  runtime: DesktopRuntime
  end: ProcessEnd
  question: RecoveryQuestion
  progress: StartupProgress
  /** For the next start, should this process not live to ask the user. */
  note: FailedStartNote
  /** A start that the user could not decide about: its process died, or its host hung. */
  failedBefore?: FailedStart
}

/** How far a start has come, and what can be offered when it ends there. */
export interface StartupProgress {
  stage: DesktopStartupStage
  healthy?: boolean
  stateCommit?: DesktopStartupStateCommit
  recovery?: StartupRecovery
  /** Offers a way out, where an added plugin may be why the user can't use the window any more. */
  windowUnusable?: () => void
}
