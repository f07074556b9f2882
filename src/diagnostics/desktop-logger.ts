import { maskSecrets } from '../common/mask-secrets.ts'
import { stackOf } from '../common/message-of.ts'

/** The main process's own log: every line is masked and goes to standard error. */
export class DesktopStderrLogger {
  error(message: string): void {
    process.stderr.write(`${maskSecrets(message)}\n`)
  }

  errorCause(cause: unknown): void {
    this.error(stackOf(cause))
  }
}
