/** Why there is no answer, in words for the person who waits for it. */
export class AnswerError extends Error {}

/** The words of a failure, whatever was thrown. */
export function wordsOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
