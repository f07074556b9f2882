import { app } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopStartupStage } from '../health/startup-contract.ts'
import type { FailedStart } from './records/failed-start.ts'
import type { DesktopStartupRecoveryWindow } from './recovery-window/startup-recovery-window.ts'
import type { Startup } from './startup.ts'

/** "left" to the next start, as the host of this one is in the way. */
type FailingStart = Pick<Startup, 'progress' | 'generation' | 'runtime' | 'end' | 'logger' | 'note'>
type Answer = 'restart' | 'quit' | 'left'

/** Asks the user what follows when a start fails or a host breaks: once for the whole process, whatever asks. */
export class RecoveryQuestion {
  readonly #start: FailingStart
  #asked: Promise<Answer> | undefined
  #window: DesktopStartupRecoveryWindow | undefined

  constructor(start: FailingStart) {
    this.#start = start
  }

  /** Brings the question forward; false when there is none in a window. */
  show(): boolean {
    this.#window?.show()
    return this.#window !== undefined
  }

  /** Answers whether the host is stopped, so that the profile can be changed. */
  stopHost(): Promise<boolean> {
    const { progress, generation } = this.#start
    // Its window goes with it, and perhaps the browser, which starts again for the question.
    progress.healthy = false
    return generation.quiesceForRecovery()
  }

  /** For what goes wrong while the host runs. */
  async interrupt(detail: string): Promise<void> {
    await this.settle(detail, await this.stopHost())
  }

  /** Asks, and does what the user has chosen. */
  async settle(detail: string, hostStopped: boolean): Promise<void> {
    await this.follow(await this.ask(detail, hostStopped))
  }

  async ask(detail: string, hostStopped: boolean, stage?: DesktopStartupStage): Promise<Answer> {
    const { end, logger, progress, note } = this.#start
    // Without a browser there is nothing to ask in.
    if (end.requested || !app.isReady()) return 'quit'
    const failed = { detail, stage: stage ?? progress.stage }
    this.#asked ??= this.#present(failed, hostStopped).catch((error) => {
      logger.error(`kvr-plugin-desktop: the recovery could not be shown: ${messageOf(error)}`)
      // A plugin may have broken what the recovery window needs, but only in this process.
      return note.hasSuspects ? this.#leave(failed) : 'quit'
    })
    return this.#asked
  }

  async follow(answer: Answer): Promise<void> {
    const { end, progress } = this.#start
    if (end.requested) return
    progress.recovery?.controller.dispose()
    if (answer === 'quit') await end.fail()
    else await end.restart(answer === 'left' ? 1 : 0)
  }

  async #present(failed: FailedStart, hostStopped: boolean): Promise<Answer> {
    const { logger, progress, runtime } = this.#start
    if (!hostStopped && progress.recovery) return this.#leave(failed)
    // A healthy start has no use for it.
    const { presentStartupRecovery } = await import('./present-recovery.ts')
    return await presentStartupRecovery({
      ...failed,
      recovery: progress.recovery,
      openTerminal: runtime.canOpenTerminal ? () => runtime.openTerminal() : undefined,
      logger,
      opened: (window) => {
        this.#window = window
      },
    })
  }

  #leave(failed: FailedStart): Answer {
    const { logger, note } = this.#start
    logger.error(`kvr-plugin-desktop: the next start asks what follows (${failed.stage}): ${failed.detail}`)
    note.leave(failed)
    return 'left'
  }
}
