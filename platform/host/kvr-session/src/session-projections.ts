import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { Context } from '@kestrove-ai/ravlin'
import type { SessionEvent, SessionHeader } from './contract.ts'
import type { SessionInfo } from './persistence.ts'
import type { Session } from './sessions.ts'

/** One value of every session that a plugin derives from its log. It is plain data; null stands for none. */
export interface SessionProjection<S = any> {
  name: string
  /** States of another version count for nothing and are derived anew. */
  version: number
  /** Only the host has use for the value, so pages don't get it. */
  isInternal?: boolean
  schema: { parse(state: unknown): S }
  initial(header: SessionHeader): S
  follow(state: S, event: SessionEvent): S
}

export interface RegisteredProjection<S> {
  /** Takes the projection back. */
  (): void
  /** The value of an open session. It counts an event before anybody hears of that. */
  read(session: Session): S
}

type States = NonNullable<SessionInfo['projections']>

/**
 * The service `sessionProjections`. Pages find the values in `projectionValues`, where one is missing
 * until the session is opened or its projections are refreshed: they are kept beside the log, and none is
 * read for the list.
 */
export interface SessionProjections {
  register<S>(projection: SessionProjection<S>): RegisteredProjection<S>
  /** Derives what is missing and answers what pages get. */
  refresh(id: string): Promise<Record<string, unknown>>
  /** One value of every session; a log is read only where nothing is kept. */
  collect<S>(projection: SessionProjection<S>): Promise<Map<string, S>>
}

export class ProjectionRegistry implements SessionProjections {
  readonly #ctx: Context
  #projections: readonly SessionProjection[] = []

  constructor(ctx: Context) {
    this.#ctx = ctx
  }

  register<S>(projection: SessionProjection<S>): RegisteredProjection<S> {
    const { name } = projection
    if (this.#projections.some((other) => other.name === name)) {
      throw new Error(`session projection ${name} is already registered`)
    }
    this.#change([...this.#projections, projection])
    const release = () => this.#change(this.#projections.filter((other) => other !== projection))
    return Object.assign(release, { read: ({ info }: Session) => info.projections?.[name]?.state as S })
  }

  async refresh(id: string): Promise<Record<string, unknown>> {
    const info = await this.#refreshed(id)
    if (!info) throw new Error('This conversation no longer exists.' satisfies Sentence)
    return this.rowValuesOf(info)
  }

  async collect<S>({ name }: SessionProjection<S>): Promise<Map<string, S>> {
    const found = new Map<string, S>()
    for (const info of await this.#ctx.sessions.list()) {
      const { id } = info.header
      // A session may go while the others are read.
      const current = name in this.#valuesOf(info) ? info : await this.#refreshed(id)
      if (current) found.set(id, this.#valuesOf(current)[name] as S)
    }
    return found
  }

  /** What pages know of the session beside its summary. */
  rowValuesOf(info: SessionInfo): Record<string, unknown> {
    const shown = this.#projections.filter(({ isInternal }) => !isInternal)
    return { agentPreset: info.header.agentPreset, ...this.#valuesOf(info, shown) }
  }

  async #refreshed(id: string): Promise<SessionInfo | undefined> {
    const { sessions, sessionPersistence } = this.#ctx
    const open = sessions.get(id)
    if (open) return open.info
    const log = await sessionPersistence.readLog(id)
    if (!log) return undefined
    const projections = this.derive(log.info.header, log.events)
    sessionPersistence.project(id, projections)
    this.#ctx.emit('sessions/changed', id)
    return { ...log.info, projections }
  }

  derive(header: SessionHeader, events: readonly SessionEvent[]): States {
    const states = this.#projections.map((one) => [one.name, { version: one.version, state: one.initial(header) }])
    return events.reduce<States>((before, event) => this.follow(before, event), Object.fromEntries(states))
  }

  /** The same object when the event changes nothing. */
  follow(states: States = {}, event: SessionEvent): States {
    let next = states
    for (const projection of this.#projections) {
      const { name, version } = projection
      try {
        const state = projection.follow(states[name]?.state, event)
        if (state !== states[name]?.state) next = { ...next, [name]: { version, state } }
      } catch (error) {
        // The conversation goes on without the plugin's value.
        this.#ctx.logger.warn(`session projection ${name}:`, error)
      }
    }
    return next
  }

  #valuesOf({ projections = {} }: SessionInfo, wanted = this.#projections): Record<string, unknown> {
    const values: Record<string, unknown> = {}
    for (const { name, version, schema } of wanted) {
      const kept = projections[name]
      if (kept?.version !== version) continue
      try {
        values[name] = schema.parse(kept.state) ?? null
      } catch {
        // It is derived anew when somebody asks for it.
      }
    }
    return values
  }

  #change(projections: readonly SessionProjection[]): void {
    this.#projections = projections
    this.#ctx.emit('session-projections/changed')
    this.#ctx.emit('sessions/changed')
  }
}
