import type { App, ChildExit } from 'desktop-webview'
import type { DesktopLogger } from './desktop-logger.ts'
import { formatDesktopExitCode } from './exit-code.ts'

/** Logs every helper process of the web-view runtime that has gone, after `capture` has heard of it. */
export function installDesktopChildProcessLogging(
  application: Pick<App, 'on'>,
  logger: Pick<DesktopLogger, 'error'>,
  capture?: (gone: ChildExit) => void,
): () => void {
  return application.on('childGone', (gone) => {
    capture?.(gone)
    const details = [
      `type: ${gone.type}`,
      gone.name && `name: ${gone.name}`,
      gone.serviceName && `service: ${gone.serviceName}`,
      `reason: ${gone.reason}`,
      `exitCode: ${formatDesktopExitCode(gone.exitCode)}`,
    ]
    logger.error(`kvr-plugin-desktop: child process gone (${details.filter(Boolean).join(', ')})`)
  })
}
