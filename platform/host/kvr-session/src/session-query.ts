/** The service `sessionQuery`. */
export interface SessionQuery {
  /** Conversations in which the text was said, newest first. */
  search(query: string, options?: { limit?: number; signal?: AbortSignal }): Promise<SessionSearch>
}

export interface SessionSearch {
  items: { sessionId: string; snippet: string }[]
  hasMore: boolean
}

export class SessionQueryError extends Error {
  readonly code: 'SESSION_QUERY_SEARCH_DISABLED'

  constructor(code: SessionQueryError['code'], message: string) {
    super(message)
    this.name = 'SessionQueryError'
    this.code = code
  }
}
