let last: Promise<unknown> = Promise.resolve()

/**
 * Asks the host about one site after the other, for what nobody waits for. Their folders may lie on a drive that is gone:
 * asked about all of them at once, the host would have no thread left to read any other file.
 */
export async function oneByOne<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  const answer = last.then(ask)
  last = answer.catch(() => undefined)
  return await answer
}
