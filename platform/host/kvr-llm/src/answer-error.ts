import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
/** Why there is no answer. The message is for logs too; `words` may quote what the user has written. */
export class AnswerError extends Error {
  /** Set where the model may well answer when it is asked again, after this pause if it names one. */
  readonly again: { pauseMs?: number } | undefined
  declare readonly message: Sentence
  // Whoever prints the error prints its fields.
  readonly #words: Sentence

  constructor(message: Sentence, again?: { pauseMs?: number }, words: Sentence = message) {
    super(message)
    this.again = again
    this.#words = words
  }

  /** For the person who waits for the answer. */
  get words(): Sentence {
    return this.#words
  }
}

/** The words of a failure for the user, whatever was thrown. */
export function wordsOf(error: unknown): string {
  if (error instanceof AnswerError) return error.words
  return error instanceof Error ? error.message : String(error)
}
