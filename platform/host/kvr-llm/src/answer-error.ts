/** Why there is no answer. The message is for logs too; `words` may quote what the user has written. */
export class AnswerError extends Error {
  /** Set where the model may well answer when it is asked again, after this pause if it names one. */
  readonly again: { pauseMs?: number } | undefined
  // Whoever prints the error prints its fields.
  readonly #words: string

  constructor(message: string, again?: { pauseMs?: number }, words = message) {
    super(message)
    this.again = again
    this.#words = words
  }

  /** For the person who waits for the answer. */
  get words(): string {
    return this.#words
  }
}

/** The words of a failure for the user, whatever was thrown. */
export function wordsOf(error: unknown): string {
  if (error instanceof AnswerError) return error.words
  return error instanceof Error ? error.message : String(error)
}
