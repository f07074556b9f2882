import { abortError } from '../../common/unless-aborted.ts'

/** How one run of the tool ended. */
export interface TabwrightRunResult {
  /** Null when the process came to no end of its own, or never started. */
  code: number | null
  /** Absent when no process was started. */
  signal?: NodeJS.Signals | null
  stdout: string
  stderr: string
  timedOut: boolean
  aborted: boolean
}

export class TabwrightError extends Error {
  override readonly name: string = 'TabwrightError'
  readonly code: string
  readonly result?: TabwrightRunResult

  constructor(message: string, code = 'TABWRIGHT_ERROR', result?: TabwrightRunResult) {
    super(message)
    this.code = code
    if (result) this.result = result
  }
}

export function tabwrightCancellation(): Error {
  return abortError('The Tabwright command was cancelled.')
}
