import { setImmediate as turn } from 'node:timers/promises'
import { foldedText, plainText, SEARCH_RESULT_LIMIT } from '@kestrove-ai/kvr-api-remotes'
import type { Context, Live } from '@kestrove-ai/ravlin'
import type { SessionEvent } from './contract.ts'
import { linesOf } from './persistence.ts'

/** The words must be in sight in a narrow list too. */
const SNIPPET_BEFORE = 12
const SNIPPET = 160
/** Others have their turn at least so often while a long log is searched. */
const LONGEST_WORK_MS = 10
/** The beginning of a line of which nothing was said in words: outputs of tools are most of a log. */
const UNSPOKEN = /^\{"seq":\d+,"time":"[^"]*",(?:"after":\d+,)?"type":"(?!user\/message"|assistant\/message")/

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

  /** Conversations in which all the words were said, newest first. */
  async search(query: string, { limit = SEARCH_RESULT_LIMIT, signal }: { limit?: number; signal?: AbortSignal } = {}) {
    if (!this.#enabled.get()) {
      throw new SessionQueryError('SESSION_QUERY_SEARCH_DISABLED', 'The search in conversations is switched off.')
    }
    const found: SessionSearch = { items: [], hasMore: false }
    const wanted = foldedText(query).trim().replace(/\s+/g, ' ')
    if (!wanted) return found
    for (const { header } of await this.#ctx.sessions.list()) {
      signal?.throwIfAborted()
      const log = await this.#ctx.sessionPersistence.read(header.id)
      const snippet = log && (await findSnippet(log, wanted, signal))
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

/** An excerpt of a conversation in which every word was said, if possible one with all of them together. */
async function findSnippet(log: Buffer, phrase: string, signal?: AbortSignal): Promise<string | undefined> {
  const words = phrase.split(/\s+/)
  const asWritten = words.map((word) => JSON.stringify(word).slice(1, -1))
  const missing = new Set(words)
  let best = { score: 0, snippet: '' }
  let since = performance.now()
  for (const line of linesOf(log)) {
    if (performance.now() - since > LONGEST_WORK_MS) {
      await turn()
      signal?.throwIfAborted()
      since = performance.now()
    }
    if (UNSPOKEN.test(line)) continue
    const folded = foldedText(line)
    // Few lines hold any of the words, and only these are worth parsing.
    if (!asWritten.some((word) => folded.includes(word))) continue
    for (const text of spokenTexts(line)) {
      const said = foldedText(text)
      const found = words.filter((word) => said.includes(word))
      for (const word of found) missing.delete(word)
      const isWhole = said.includes(phrase)
      const score = isWhole ? words.length + 1 : found.length
      const first = Math.min(...(isWhole ? [phrase] : found).map((word) => said.indexOf(word)))
      if (score > best.score) best = { score, snippet: excerpt(text, first) }
      if (isWhole) return best.snippet
    }
  }
  return missing.size ? undefined : best.snippet
}

/** From the beginning of a word on. */
function excerpt(text: string, at: number): string {
  const from = at - SNIPPET_BEFORE
  const start = from > 0 ? Math.min(at, text.indexOf(' ', from) + 1 || at) : 0
  return (start ? '…' : '') + text.slice(start, start + SNIPPET).trim()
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
