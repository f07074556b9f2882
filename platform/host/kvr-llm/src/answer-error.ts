/** Why there is no answer, in words for the person who waits for it. */
export class AnswerError extends Error {
  /** Set where the model may well answer when it is asked again, after this pause if it names one. */
  readonly again: { pauseMs?: number } | undefined

  constructor(message: string, again?: { pauseMs?: number }) {
    super(message)
    this.again = again
  }
}

/** The words of a failure, whatever was thrown. */
export function wordsOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
