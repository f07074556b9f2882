import { plainText, SEARCH_RESULT_LIMIT } from '@kestrove-ai/kvr-api-remotes'
import type { Context, Live } from '@kestrove-ai/ravlin'
import type { SessionEvent } from './contract.ts'

/** The words must be in sight in a narrow list too. */
const SNIPPET_BEFORE = 12
const SNIPPET = 160

export interface SessionSearch {
  items: { sessionId: string; snippet: string }[]
  hasMore: boolean
}

/** The service `sessionQuery`. */
export class SessionQuery {
  readonly #ctx: Context
  readonly #enabled: Live<boolean>

  constructor(ctx: Context, enabled: Live<boolean>) {
    this.#ctx = ctx
    this.#enabled = enabled
  }

  /** Conversations in which the text was said, newest first. */
  async search(query: string, { limit = SEARCH_RESULT_LIMIT, signal }: { limit?: number; signal?: AbortSignal } = {}) {
    if (!this.#enabled.get()) {
      throw new SessionQueryError('SESSION_QUERY_SEARCH_DISABLED', 'The search in conversations is switched off.')
    }
    const found: SessionSearch = { items: [], hasMore: false }
    const wanted = query.trim().toLowerCase()
    if (!wanted) return found
    for (const { header } of await this.#ctx.sessions.list()) {
      signal?.throwIfAborted()
      const snippet = findSnippet((await this.#ctx.sessionPersistence.read(header.id)) ?? '', wanted)
      if (snippet === undefined) continue
      if (found.items.length === limit) return { ...found, hasMore: true }
      found.items.push({ sessionId: header.id, snippet })
    }
    return found
  }
}

export class SessionQueryError extends Error {
  readonly code: 'SESSION_QUERY_SEARCH_DISABLED'

  constructor(code: SessionQueryError['code'], message: string) {
    super(message)
    this.name = 'SessionQueryError'
    this.code = code
  }
}

function findSnippet(log: string, wanted: string): string | undefined {
  const asWritten = JSON.stringify(wanted).slice(1, -1)
  for (const line of log.split('\n')) {
    // Few lines hold the text at all, and only these are worth parsing.
    if (!line.toLowerCase().includes(asWritten)) continue
    for (const text of spokenTexts(line)) {
      const at = text.toLowerCase().indexOf(wanted)
      if (at < 0) continue
      // From the beginning of a word on.
      const from = at - SNIPPET_BEFORE
      const start = from > 0 ? Math.min(at, text.indexOf(' ', from) + 1 || at) : 0
      return (start ? '…' : '') + text.slice(start, start + SNIPPET).trim()
    }
  }
  return undefined
}

function spokenTexts(line: string): string[] {
  let event: SessionEvent
  try {
    event = JSON.parse(line)
  } catch {
    return []
  }
  const parts =
    event.type === 'user/message'
      ? event.data.content
      : event.type === 'assistant/message'
        ? event.data.message.content
        : []
  return parts.flatMap((part) => (part.type === 'text' ? [plainText(part.text).replace(/\s+/g, ' ')] : []))
}
