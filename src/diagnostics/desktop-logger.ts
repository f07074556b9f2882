import { maskSecrets } from '../common/mask-secrets.ts'
import { stackOf } from '../common/message-of.ts'
import { escapeControls } from './escape-controls.ts'
import type { LogFileSink } from './log-file-sink.ts'

export interface DesktopLogger {
  error(message: string): void
  errorCause(cause: unknown): void
  /** Takes the place of a text stream. */
  write(text: string): boolean
}

/** The main process's own log: every message is masked and goes to the log files, if there are any, and to standard error. */
export class DesktopStderrLogger implements DesktopLogger {
  readonly #sink: Pick<LogFileSink, 'write'> | undefined
  readonly #stderr: { write(text: string): unknown }

  constructor(sink?: Pick<LogFileSink, 'write'>, stderr: { write(text: string): unknown } = process.stderr) {
    this.#sink = sink
    this.#stderr = stderr
  }

  error(message: string): void {
    const text = escapeControls(maskSecrets(message))
    try {
      this.#sink?.write('error', text)
    } catch {
      // A full disk must not stop the code that logs, and standard error is still there.
    }
    this.#stderr.write(`${text}\n`)
  }

  errorCause(cause: unknown): void {
    this.error(stackOf(cause))
  }

  write(text: string): boolean {
    this.error(text.replace(/\r?\n$/, ''))
    return true
  }
}
