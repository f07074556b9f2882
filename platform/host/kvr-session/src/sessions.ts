import { randomUUID } from 'node:crypto'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { Context } from '@kestrove-ai/ravlin'
import type { AnsweringModel, SessionEvent, SessionEventBody, SessionHeader } from './contract.ts'
import { IdleSessions } from './idle-sessions.ts'
import type { AnswerUnderWay, SessionInfo, SessionLog } from './persistence.ts'
import type { ProjectionRegistry } from './session-projections.ts'

/** A session that is open in this process. */
export interface Session {
  readonly id: string
  readonly header: SessionHeader
  readonly events: readonly SessionEvent[]
  readonly info: SessionInfo
  /** Of its log, in bytes. */
  readonly size: number
  /** The model that answered last, as it was asked. */
  readonly request: AnsweringModel | undefined
  /** Why the last events are not on disk yet, in one sentence. */
  readonly unsaved: string | undefined
  /** Writes an event to the log and tells "session/event". */
  append(body: SessionEventBody): SessionEvent
  /** Keeps an answer while it grows, so that a crash leaves what was said. Its event takes the place of that. */
  keepAnswer(answer: AnswerUnderWay): void
}

/** The service `sessions`. */
export interface Sessions {
  get(id: string): Session | undefined
  /** Every session there is, open or not, newest first. */
  list(): Promise<SessionInfo[]>
  /** One of them: there may be tens of thousands. */
  find(id: string): Promise<SessionInfo | undefined>
  /** `past` are the events of another session that this one goes on from; they are not told again. */
  create(header: NewSession, past?: readonly SessionEvent[]): Promise<Session>
  open(id: string): Promise<Session>
  /** Whether the session's log has reached the disk. */
  flush(session: Session): Promise<boolean>
  /** Tells "session/disposed", waits for its listeners and closes the log. */
  close(id: string): Promise<void>
  /** Closes the session and keeps everybody from it until `work` has ended. */
  without(id: string, work: () => Promise<void>): Promise<void>
}

export type NewSession = Omit<SessionHeader, 'version' | 'id' | 'createdAt' | 'firstOwnSeq'> & { id?: string }

interface Entry {
  opening: Promise<LiveSession>
  session?: LiveSession
  closing?: Promise<void>
}

export class SessionStore implements Sessions {
  readonly #ctx: Context
  readonly #projections: ProjectionRegistry
  readonly #entries = new Map<string, Entry>()
  readonly #barred = new Set<string>()
  /** The last change of all sessions, in epoch milliseconds. */
  readonly #clock = { newest: 0 }
  readonly #idle: IdleSessions

  constructor(ctx: Context, projections: ProjectionRegistry) {
    this.#ctx = ctx
    this.#idle = new IdleSessions(ctx, this)
    this.#projections = projections
    ctx.on('session-projections/changed', () => {
      for (const { session } of this.#entries.values()) session?.deriveProjections()
    })
  }

  get(id: string): Session | undefined {
    return this.#entries.get(id)?.session
  }

  async list(): Promise<SessionInfo[]> {
    const found = (await this.#ctx.sessionPersistence.list()).sort((one, other) => other.updatedAt - one.updatedAt)
    this.#clock.newest = Math.max(this.#clock.newest, found[0]?.updatedAt ?? 0)
    return found
  }

  async find(id: string): Promise<SessionInfo | undefined> {
    return this.get(id)?.info ?? (await this.#ctx.sessionPersistence.find(id))
  }

  async create({ id = randomUUID(), ...rest }: NewSession, past: readonly SessionEvent[] = []): Promise<Session> {
    if (this.#entries.has(id)) throw new Error(`session ${id} exists already`)
    const last = past.at(-1)
    const firstOwnSeq = last && last.seq + 1
    const header: SessionHeader = { version: 4, id, createdAt: new Date().toISOString(), ...rest, firstOwnSeq }
    const session = await this.#enter(id, () => this.#ctx.sessionPersistence.create(header, past))
    this.#ctx.emit('sessions/changed', id)
    return session
  }

  async open(id: string): Promise<Session> {
    if (this.#barred.has(id)) throw new Error('This conversation is being deleted.' satisfies Sentence)
    await this.#entries.get(id)?.closing
    this.#idle.use(id)
    return this.#entries.get(id)?.opening ?? this.#enter(id, () => this.#ctx.sessionPersistence.open(id))
  }

  flush(session: Session): Promise<boolean> {
    return (session as LiveSession).log.flush()
  }

  async close(id: string): Promise<void> {
    const entry = this.#entries.get(id)
    if (!entry) return
    entry.closing ??= this.#closeEntry(id, entry)
    await entry.closing
  }

  async without(id: string, work: () => Promise<void>): Promise<void> {
    this.#barred.add(id)
    try {
      await this.close(id)
      const release = await this.#ctx.sessionPersistence.claim(id)
      try {
        await work()
      } finally {
        release()
      }
    } finally {
      this.#barred.delete(id)
    }
  }

  async closeAll(): Promise<void> {
    await Promise.all([...this.#entries.keys()].map((id) => this.close(id)))
  }

  #enter(id: string, openLog: () => Promise<SessionLog>): Promise<LiveSession> {
    const opening = openLog().then((log) => {
      const session = new LiveSession(this.#ctx, log, { projections: this.#projections, clock: this.#clock })
      session.endUnfinishedTurn()
      entry.session = session
      // A long log takes its time, and whoever waits for it has not had it yet.
      this.#idle.use(id)
      return session
    })
    const entry: Entry = { opening }
    this.#entries.set(id, entry)
    opening.catch(() => this.#entries.delete(id))
    return opening
  }

  async #closeEntry(id: string, entry: Entry): Promise<void> {
    const session = await entry.opening.catch(() => undefined)
    if (!session) return
    await this.#ctx.parallel('session/disposed', session)
    await session.log.close().finally(() => this.#entries.delete(id))
  }
}

class LiveSession implements Session {
  readonly events: SessionEvent[]
  readonly log: SessionLog
  readonly #ctx: Context
  readonly #projections: ProjectionRegistry
  readonly #clock: { newest: number }
  readonly #untold: SessionEvent[] = []

  constructor(
    ctx: Context,
    log: SessionLog,
    { projections, clock }: { projections: ProjectionRegistry; clock: { newest: number } },
  ) {
    this.#clock = clock
    this.#ctx = ctx
    this.log = log
    this.#projections = projections
    this.events = [...log.events]
    this.deriveProjections()
    log.onUnsaved = () => ctx.emit('session/unsaved', this)
  }

  get id(): string {
    return this.header.id
  }

  get header(): SessionHeader {
    return this.log.header
  }

  get info(): SessionInfo {
    return this.log.info
  }

  get size(): number {
    return this.log.size
  }

  get unsaved(): string | undefined {
    return this.log.unsaved
  }

  get request(): AnsweringModel | undefined {
    const last = this.events.findLast((event) => event.type === 'assistant/message')
    if (!last) return undefined
    const { provider, model, reasoningEffort, isDefaultEffort } = last.data.message
    return { provider, model, reasoningEffort, isDefaultEffort }
  }

  append(body: SessionEventBody): SessionEvent {
    const { info } = this
    const now = new Date()
    const after = now.getTime() < this.#clock.newest ? { after: this.#clock.newest } : {}
    const event: SessionEvent = {
      seq: (this.events.at(-1)?.seq ?? 0) + 1,
      time: now.toISOString(),
      ...after,
      ...body,
    }
    // First: an event that can't be written down throws here, and no later request could be made with it.
    this.log.append(event)
    this.events.push(event)
    this.#clock.newest = Math.max(this.#clock.newest, this.info.updatedAt)
    const projections = this.#projections.follow(this.info.projections, event)
    if (projections !== this.info.projections) this.log.project(projections)
    this.#tell(event)
    if (this.info !== info) this.#ctx.emit('sessions/changed', this.id)
    return event
  }

  keepAnswer(answer: AnswerUnderWay): void {
    this.log.keepAnswer(answer)
  }

  deriveProjections(): void {
    this.log.project(this.#projections.derive(this.header, this.events))
  }

  /** The process that ran the turn is gone, so nothing will end it any more. */
  endUnfinishedTurn(): void {
    const last = this.events.findLast((event) => event.type === 'turn/start' || event.type === 'turn/end')
    if (last?.type !== 'turn/start') return
    const { interrupted } = this.log
    const isKnown = this.events.some(
      ({ type, data }) => type === 'assistant/message' && data.message.id === interrupted?.message.id,
    )
    if (interrupted?.turn === last.data.turn && !isKnown) this.append({ type: 'assistant/message', data: interrupted })
    this.append({ type: 'turn/end', data: { turn: last.data.turn, reason: { kind: 'aborted', interrupted: true } } })
  }

  /** A listener may append too; still everybody hears the events in their order. */
  #tell(event: SessionEvent): void {
    this.#untold.push(event)
    if (this.#untold.length > 1) return
    for (; this.#untold.length; this.#untold.shift()) this.#ctx.emit('session/event', this, this.#untold[0]!)
  }
}
