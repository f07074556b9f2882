/** Nobody waits longer for a site that does not answer. */
const PATIENCE_MS = 3_000

let last: Promise<unknown> = Promise.resolve()

/**
 * Asks the host about one site after the other, for what nobody waits for. Their folders may lie on a drive that is gone:
 * asked about all of them at once, the host would have no thread left to read any other file.
 */
export async function oneByOne<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  const answer = last.then(ask)
  last = last.then(() => Promise.race([answer, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]))
  last = last.catch(() => undefined)
  return await answer
}
