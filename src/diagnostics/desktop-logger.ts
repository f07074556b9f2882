import type { App, ChildExit } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { stackOf } from '../common/message-of.ts'
import { formatDesktopExitCode } from './exit-code.ts'

/** The main process's own log: every line is masked and goes to standard error. */
export class DesktopStderrLogger {
  error(message: string): void {
    process.stderr.write(`${maskSecrets(message)}\n`)
  }

  errorCause(cause: unknown): void {
    this.error(stackOf(cause))
  }
}

/** Logs every helper process of the web-view runtime that has gone, after `capture` has heard of it. */
export function installDesktopChildProcessLogging(
  application: Pick<App, 'on'>,
  logger: { error(text: string): void },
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
