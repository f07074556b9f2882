import type { Context } from '@kestrove-ai/ravlin'
import type { SessionEvent, SessionHeader } from './contract.ts'
import type { SessionInfo } from './persistence.ts'

/** One value of every session that a plugin derives from its log. It is plain data; null stands for none. */
export interface SessionProjection<S = any> {
  name: string
  /** States of another version count for nothing and are derived anew. */
  version: number
  schema: { parse(state: unknown): S }
  initial(header: SessionHeader): S
  follow(state: S, event: SessionEvent): S
}

type States = NonNullable<SessionInfo['projections']>

/**
 * The service `sessionProjections`. Pages find the values in `projectionValues`, where one is missing
 * until the session is opened or its projections are refreshed: they are kept beside the log, and none is
 * read for the list.
 */
export interface SessionProjections {
  register(projection: SessionProjection): () => void
  /** Derives what is missing and answers the session's values. */
  refresh(id: string): Promise<Record<string, unknown>>
}

export class ProjectionRegistry implements SessionProjections {
  private readonly ctx: Context
  private projections: readonly SessionProjection[] = []

  constructor(ctx: Context) {
    this.ctx = ctx
  }

  register(projection: SessionProjection): () => void {
    if (this.projections.some(({ name }) => name === projection.name)) {
      throw new Error(`session projection ${projection.name} is already registered`)
    }
    this.change([...this.projections, projection])
    return () => this.change(this.projections.filter((other) => other !== projection))
  }

  async refresh(id: string): Promise<Record<string, unknown>> {
    const { sessions, sessionPersistence } = this.ctx
    const open = sessions.get(id)
    if (open) return this.valuesOf(open.info)
    const log = await sessionPersistence.readLog(id)
    if (!log) throw new Error('This conversation no longer exists.')
    const states = this.derive(log.info.header, log.events)
    sessionPersistence.project(id, states)
    this.ctx.emit('sessions/changed')
    return this.valuesOf({ ...log.info, projections: states })
  }

  derive(header: SessionHeader, events: readonly SessionEvent[]): States {
    const states = this.projections.map((one) => [one.name, { version: one.version, state: one.initial(header) }])
    return events.reduce<States>((before, event) => this.follow(before, event), Object.fromEntries(states))
  }

  /** The same object when the event changes nothing. */
  follow(states: States = {}, event: SessionEvent): States {
    let next = states
    for (const projection of this.projections) {
      const { name, version } = projection
      try {
        const state = projection.follow(states[name]?.state, event)
        if (state !== states[name]?.state) next = { ...next, [name]: { version, state } }
      } catch (error) {
        // The conversation goes on without the plugin's value.
        this.ctx.logger.warn(`session projection ${name}:`, error)
      }
    }
    return next
  }

  valuesOf({ projections = {} }: SessionInfo): Record<string, unknown> {
    const kept = this.projections.flatMap(({ name, version, schema }) => {
      const found = projections[name]
      try {
        return found?.version === version ? [[name, schema.parse(found.state) ?? null]] : []
      } catch {
        return []
      }
    })
    return Object.fromEntries(kept)
  }

  private change(projections: readonly SessionProjection[]): void {
    this.projections = projections
    this.ctx.emit('session-projections/changed')
    this.ctx.emit('sessions/changed')
  }
}
