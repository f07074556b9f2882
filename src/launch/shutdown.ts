import { installFailLoud } from '@kestrove-ai/kvr-app-boot'
import { stackOf } from '../common/message-of.ts'
import { withinTime } from '../common/within-time.ts'

export const DESKTOP_SHUTDOWN_TIMEOUT_MS = 5000
const UPDATER_TIMEOUT_MS = 5000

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

type Signal = 'SIGINT' | 'SIGTERM' | 'SIGHUP'

interface Signals {
  on(signal: Signal, listener: () => void): unknown
  off(signal: Signal, listener: () => void): unknown
}

interface QuitSource {
  on(event: 'beforeQuit', listener: (event: { cancel(): void }) => void): () => void
}

export function installShutdownRequests(
  signals: Signals,
  app: QuitSource,
  requestQuit: (code: number) => void,
  /** Who ends the application from its menu may be asked first; a signal is an order. */
  mayQuit?: () => Promise<boolean>,
): () => void {
  const interrupted = () => requestQuit(130)
  const terminated = () => requestQuit(143)
  // The terminal closes. Its shell often says so once more, which must not cut the orderly end short.
  let hungUp = false
  const hangUp = () => {
    if (!hungUp) requestQuit(129)
    hungUp = true
  }
  signals.on('SIGHUP', hangUp)
  signals.on('SIGINT', interrupted)
  signals.on('SIGTERM', terminated)
  const offQuit = app.on('beforeQuit', (event) => {
    event.cancel()
    if (!mayQuit) return requestQuit(0)
    void mayQuit().then((agrees) => {
      if (agrees) requestQuit(0)
    })
  })
  return () => {
    signals.off('SIGHUP', hangUp)
    signals.off('SIGINT', interrupted)
    signals.off('SIGTERM', terminated)
    offQuit()
  }
}

type FatalProcess = Pick<NodeJS.Process, 'on' | 'off'>
type Handler = (cause: unknown, ...rest: unknown[]) => unknown

interface FatalRecoveryOptions<Result> {
  logger: { error(text: string): void }
  capture?: (cause: unknown, event: string) => void
  /** Answers whether the host stopped. */
  stopHost(): Promise<boolean>
  recover(detail: string, hostStopped: boolean): Promise<Result>
  finish(result: Result): void | Promise<void>
}

/** Turns an error that would end the process into the recovery of a failed start. */
export function installFatalRecoveryEvents<Result>(
  process: FatalProcess,
  options: FatalRecoveryOptions<Result>,
): () => void {
  const { logger } = options
  /** One handler may serve several events. */
  const registered: { event: string; handler: Handler; wrapper: Handler }[] = []
  let firstMessage: string | undefined
  let hostStopped = false
  let handled: { event: string; cause: unknown } | undefined

  const on = (event: string, handler: Handler) => {
    const wrapper: Handler = (cause, ...rest) => {
      if (firstMessage !== undefined) logger.error(stackOf(cause))
      handled = { event, cause }
      try {
        return handler(cause, ...rest)
      } finally {
        handled = undefined
      }
    }
    registered.push({ event, handler, wrapper })
    process.on(event as 'uncaughtException', wrapper as never)
  }
  const off = (event: string, handler: Handler) => {
    const found = registered.find((entry) => entry.event === event && entry.handler === handler)
    process.off(event as 'uncaughtException', (found?.wrapper ?? handler) as never)
  }
  const write = (text: string) => {
    const message = text.replace(/\n$/, '')
    if (firstMessage === undefined) {
      firstMessage = message
      if (handled) options.capture?.(handled.cause, handled.event)
    }
    logger.error(message)
    return true
  }
  const exit = () => {
    void (async () => {
      try {
        await options.finish(await options.recover(firstMessage ?? 'Fatal main-process error', hostStopped))
      } catch (error) {
        logger.error(stackOf(error))
      }
    })()
  }
  return installFailLoud('kvr-plugin-desktop', { on, off, stderr: { write }, exit }, async () => {
    hostStopped = await options.stopHost()
  })
}
