import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { Context } from '@kestrove-ai/ravlin'
import type { ModelChoice, SessionEvent, UserMessage } from './contract.ts'
import type { Session } from './sessions.ts'

/** Gives sessions better names than their first words, such as by a model. */
export interface SessionTitleProvider {
  id: string
  /** When it is asked: once, for the first message of a person. */
  automatic: 'first-prompt'
  generate(request: SessionTitleRequest): Promise<GeneratedSessionTitle>
  /** What names the session until then, where its first words won't do. */
  preview?(text: string): string | undefined
}

export interface SessionTitleRequest {
  /** What people have said. */
  messages: readonly { seq: number; text: string }[]
  signal: AbortSignal
}

export interface GeneratedSessionTitle {
  title: string
  /** The messages that it was made of. */
  messageSeqs: readonly number[]
  model?: ModelChoice
}

const LONGEST = 60
const LONGEST_GENERATED = 120

/** The service `sessionTitle`: a session is named after its first message until somebody renames it. */
export class SessionTitle {
  readonly #ctx: Context
  #provider: SessionTitleProvider | undefined
  /** First messages that nobody has answered yet, by session. */
  readonly #unanswered = new Map<string, Extract<SessionEvent, { type: 'user/message' }>>()
  readonly #naming = new Map<string, AbortController>()

  constructor(ctx: Context) {
    this.#ctx = ctx
    ctx.on('session/event', (session, event) => this.#follow(session, event))
    // Nobody asks for a name a second time.
    ctx.on('session/in-use', ({ id }) => this.#naming.has(id) || undefined)
    ctx.on('session/disposed', ({ id }) => {
      this.#unanswered.delete(id)
      this.#naming.get(id)?.abort()
    })
  }

  register(provider: SessionTitleProvider): () => void {
    if (this.#provider) throw new Error(`sessions are already named by ${this.#provider.id}`)
    this.#provider = provider
    return () => {
      if (this.#provider === provider) this.#provider = undefined
    }
  }

  rename(session: Session, title: string): void {
    const text = normalizeSessionTitle(title)
    if (!text) throw new Error('A title needs at least one character.' satisfies Sentence)
    session.append({ type: 'session/title', data: { title: text, source: { kind: 'user' } } })
  }

  #follow(session: Session, event: SessionEvent): void {
    if (event.type === 'user/message') {
      const text = textOf(event.data)
      const title = normalizeSessionTitle(withFileNames(this.#provider?.preview?.(text) ?? text), LONGEST)
      if (session.info.title === null && title) this.#name(session, title)
      if (title && session.events.find(isOfPerson) === event) this.#unanswered.set(session.id, event)
    } else if (event.type === 'assistant/message') {
      // The answer comes first: some endpoints do one thing at a time.
      const first = this.#unanswered.get(session.id)
      this.#unanswered.delete(session.id)
      if (first) void this.#generate(session, first.seq, textOf(first.data))
    }
  }

  async #generate(session: Session, seq: number, text: string): Promise<void> {
    if (!this.#provider || isNamedByUser(session)) return
    const stop = new AbortController()
    this.#naming.set(session.id, stop)
    try {
      const { title } = await this.#provider.generate({ messages: [{ seq, text }], signal: stop.signal })
      const line = normalizeSessionTitle(title, LONGEST_GENERATED)
      if (line && !stop.signal.aborted && !isNamedByUser(session)) this.#name(session, line)
    } catch (error) {
      if (stop.signal.aborted) return
      const cause = error instanceof Error ? error.message : error
      const logger = this.#ctx.logger.named('session-title-service')
      logger.warn(`session "${session.id}": automatic title generation failed: ${cause}`)
    } finally {
      this.#naming.delete(session.id)
    }
  }

  #name(session: Session, title: string): void {
    session.append({ type: 'session/title', data: { title, source: { kind: 'automatic' } } })
  }
}

/** One line of at most `maxLength` characters, cut between two words where that is possible. */
export function normalizeSessionTitle(title: string, maxLength = Number.MAX_SAFE_INTEGER): string {
  const text = title.replace(/[\s\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu, ' ').trim()
  const characters = [...text]
  if (characters.length <= maxLength) return text
  const cut = characters.slice(0, maxLength - 1).join('')
  const space = cut.lastIndexOf(' ')
  return `${(space > cut.length / 2 ? cut.slice(0, space) : cut).trimEnd()}…`
}

/** A path would leave no room for the words. */
function withFileNames(text: string): string {
  return text.replace(/@(?:"(?:[^"\n]*[/\\])?([^"/\\\n]+)"|[/.]\S*\/([^\s/]+))/g, '$1$2')
}

function textOf({ content }: UserMessage): string {
  return content.map((part) => (part.type === 'text' ? part.text : '')).join(' ')
}

function isOfPerson(event: SessionEvent): boolean {
  return event.type === 'user/message' && event.data.source.kind === 'user'
}

function isNamedByUser({ events }: Session): boolean {
  return events.findLast((event) => event.type === 'session/title')?.data.source.kind === 'user'
}
