export type SessionId = string

/** A session id is a plain name, so that no text from outside ever becomes a path. */
export function isSessionId(text: unknown): text is SessionId {
  return typeof text === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(text)
}

export function SessionId(text: string): SessionId {
  if (!isSessionId(text)) throw new Error('invalid session id')
  return text
}
