import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { app } from 'desktop-webview'
import { launcherCopyOf, RESTART_FILE } from '../common/launcher-copy.ts'
import { withinTime } from '../common/within-time.ts'
import { initialFolderLaunch } from '../folders/folder-launch.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { DesktopStartupGeneration } from './host-lifetime.ts'

export const DESKTOP_SHUTDOWN_TIMEOUT_MS = 5000
const RELEASE_TIMEOUT_MS = 1500
const UPDATER_TIMEOUT_MS = 5000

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

interface NativeExit {
  /** True when the native updater takes over the process exit. */
  prepareToQuit(code: number, options?: { relaunch?: boolean }): boolean | Promise<boolean>
  relaunch(): void
  exit(code: number): void
}

export interface DesktopExitCoordinator {
  /** The code tells whoever started this process how it went, whatever follows. */
  requestRelaunch(code?: number): void
  withdrawRelaunch(): void
  finish(code: number): Promise<void>
}

/** The final native action of the process. A next start that was asked for comes, however this one has ended. */
export function createDesktopExitCoordinator(native: NativeExit, beforeExit: () => void): DesktopExitCoordinator {
  let relaunchCode: number | undefined
  return {
    requestRelaunch: (code = 0) => {
      relaunchCode = code
    },
    withdrawRelaunch: () => {
      relaunchCode = undefined
    },
    finish: async (requestedCode) => {
      beforeExit()
      const relaunch = relaunchCode !== undefined
      const code = relaunchCode ?? requestedCode
      // Nothing else ends the process any more, so an updater that fails or hangs must not keep it.
      const prepared = Promise.try(() =>
        relaunch ? native.prepareToQuit(code, { relaunch }) : native.prepareToQuit(code),
      ).catch(() => false)
      const updaterOwnsExit = await withinTime(prepared, UPDATER_TIMEOUT_MS)
      if (relaunch) native.relaunch()
      if (!updaterOwnsExit) native.exit(code)
    },
  }
}

export interface DesktopShutdown {
  readonly requested: boolean
  request(code: number): Promise<void>
}

/** Ends the process after one orderly disposal, within a fixed time; a second request ends it at once. */
export function createDesktopShutdown(
  dispose: () => Promise<void>,
  exit: (code: number) => void | Promise<void>,
  timeoutMs = DESKTOP_SHUTDOWN_TIMEOUT_MS,
): DesktopShutdown {
  let pending: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let exited = false
  const finish = async (code: number) => {
    if (exited) return
    exited = true
    clearTimeout(timer)
    await exit(code)
  }
  return {
    get requested() {
      return pending !== undefined
    },
    request: (code) => {
      if (pending) {
        void finish(code)
        return pending
      }
      const failureCode = code || 1
      timer = setTimeout(() => void finish(failureCode), timeoutMs)
      pending = Promise.resolve()
        .then(dispose)
        .then(
          () => finish(code),
          () => finish(failureCode),
        )
      return pending
    },
  }
}

/** The next start is called like this one, but for the folders that this one has opened. */
export function relaunch(): void {
  const { relaunchArgs } = initialFolderLaunch(app)
  const copy = launcherCopyOf(app.executable)
  // The launcher would remove the program of a successor that it doesn't know.
  if (copy) writeFileSync(path.join(copy, RESTART_FILE), JSON.stringify(relaunchArgs))
  else app.relaunch(relaunchArgs)
}
