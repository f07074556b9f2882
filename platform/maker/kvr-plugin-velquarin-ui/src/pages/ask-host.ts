/** The host's own words for why it did not do what was asked. */
export class HostRefusal extends Error {
  /** It wants to know who asks. */
  readonly isSignedOut: boolean

  constructor(message: string, isSignedOut = false) {
    super(message)
    this.name = 'HostRefusal'
    this.isSignedOut = isSignedOut
  }
}

/** Asks one of the host's private routes: to read without a body, to do something with one. */
export async function askHost<Answer>(
  address: string,
  { body, signal }: { body?: object; signal?: AbortSignal } = {},
): Promise<Answer> {
  const post = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
  const response = await fetch(address, { ...(body && post), signal })
  const answer = await response.json()
  if (response.ok) return answer
  throw new HostRefusal(String(answer.error))
}
