import { app } from 'desktop-webview'
import { withinTime } from '../common/within-time.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import { relaunch } from './native-application.ts'
import { createDesktopExitCoordinator, createDesktopShutdown } from './shutdown.ts'
import type { DesktopStartupGeneration } from './startup-generation.ts'

const RELEASE_TIMEOUT_MS = 1500

interface ProcessEndOptions {
  generation: DesktopStartupGeneration
  runtime(): DesktopRuntime
  reporter: { dispose(): void | Promise<void> }
  interactions: { close(): Promise<void> }
  /** The last of this process that the next one must not find. */
  beforeExit(): void
}

export type ProcessEnd = ReturnType<typeof createProcessEnd>

/** Every end of this process: in order, within a fixed time, and with another start after it if one is wanted. */
export function createProcessEnd({ generation, runtime, reporter, interactions, beforeExit }: ProcessEndOptions) {
  const exit = createDesktopExitCoordinator(
    {
      prepareToQuit: (code, options) => runtime().prepareToQuit(code, options),
      relaunch,
      exit: (code) => void app.exit(code),
    },
    beforeExit,
  )
  const shutdown = createDesktopShutdown(
    () => generation.release().finally(() => reporter.dispose()),
    async (code) => {
      // The next start inherits the environment, also from one whose host hangs.
      await withinTime(generation.releaseOwned(), RELEASE_TIMEOUT_MS).catch(() => undefined)
      await interactions.close()
      await exit.finish(code)
    },
  )
  return {
    get requested() {
      return shutdown.requested
    },
    async restart(code = 0): Promise<void> {
      if (shutdown.requested) return
      exit.requestRelaunch(code)
      await shutdown.request(0)
    },
    /** For a start that has failed: a restart that the user is waiting for still happens. */
    fail: () => shutdown.request(1),
    /** The user, or the system, wants no other start after this one any more. */
    quit(code: number): void {
      exit.withdrawRelaunch()
      void shutdown.request(code)
    },
  }
}
