import { isDeepStrictEqual } from 'node:util'
import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { SessionListUpdate, SessionSummary, UserRequest } from './contract.ts'
import type { SessionInfo } from './persistence.ts'
import type { ProjectionRegistry } from './session-projections.ts'

/** Pages hear of changes at most this often. */
const PAUSE_MS = 40
/** A page that has just come has better things to do than to hear what other programs did to old logs. */
const START_MS = 5_000

type Send = (update: SessionListUpdate) => void

interface Row {
  info: SessionInfo | undefined
  summary: SessionSummary
}

/** Sends each page the whole session list once, and from then on the rows that changed. */
export class SessionListStream {
  readonly #ctx: Context
  readonly #projections: ProjectionRegistry
  readonly #pages = new Set<Send>()
  /** Those that have not had the whole list yet. */
  readonly #newPages = new Set<Send>()
  /** As the other pages know them. */
  readonly #rows = new Map<string, Row>()
  /** The sessions that may have changed since, or nothing when that may be any. */
  #touched: Set<string> | undefined = new Set()
  #looking: Promise<void> = Promise.resolve()
  #lookedAt = Number.NEGATIVE_INFINITY
  #timer: NodeJS.Timeout | undefined
  #refreshing: NodeJS.Timeout | undefined

  constructor(ctx: Context, projections: ProjectionRegistry) {
    this.#ctx = ctx
    this.#projections = projections
    ctx.on('sessions/changed', (id) => this.#changed(id))
    ctx.on('agent/status', ({ agent }) => this.#changed(agent.id))
    ctx.on('user-requests/changed', ({ sessionId }) => this.#changed(sessionId))
    ctx.on('workspaces/changed', (attached) => this.#changed(attached))
    ctx.on('session-projections/changed', () => {
      // Each row is looked at anew, and travels if it differs.
      for (const row of this.#rows.values()) row.info = undefined
    })
    ctx.effect(() => () => {
      clearTimeout(this.#timer)
      clearTimeout(this.#refreshing)
    })
  }

  watch(send: Send): () => void {
    this.#newPages.add(send)
    this.#touched = undefined
    this.#lookSoon()
    this.#refreshing ??= setTimeout(() => this.#refresh(), START_MS)
    return () => {
      this.#newPages.delete(send)
      this.#pages.delete(send)
    }
  }

  async #refresh(): Promise<void> {
    this.#refreshing = undefined
    try {
      if (await this.#ctx.sessionPersistence.refresh()) this.#changed()
    } catch (error) {
      this.#ctx.logger.warn('the sessions could not be looked through:', error)
    }
  }

  #changed(id?: string): void {
    if (id === undefined) this.#touched = undefined
    else this.#touched?.add(id)
    if (this.#pages.size + this.#newPages.size) this.#lookSoon()
  }

  /** At once, unless pages have just heard of something else. */
  #lookSoon(): void {
    this.#lookIn(Math.max(0, this.#lookedAt + PAUSE_MS - performance.now()))
  }

  #lookIn(ms: number): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#lookedAt = performance.now()
      void this.#look()
    }, ms)
  }

  /** One look at a time, so that an older one never has the last word. */
  #look(): Promise<void> {
    this.#looking = this.#looking.then(async () => {
      const { sessions, logger } = this.#ctx
      const touched = this.#touched
      this.#touched = new Set()
      try {
        if (touched) await this.#lookAt([...touched])
        else this.#tellAll(await sessions.list())
      } catch (error) {
        this.#touched = undefined
        logger.error('the sessions could not be listed:', error)
        this.#lookIn(START_MS)
      }
    })
    return this.#looking
  }

  /** There may be tens of thousands of others. */
  async #lookAt(ids: readonly string[]): Promise<void> {
    const found = await Promise.all(ids.map((id) => this.#ctx.sessions.find(id)))
    const changed = this.#follow(found.filter((info) => info !== undefined))
    this.#tell(
      changed,
      ids.filter((id, index) => !found[index] && this.#rows.delete(id)),
    )
  }

  #tellAll(sessions: readonly SessionInfo[]): void {
    const ids = new Set(sessions.map(({ header }) => header.id))
    const removed = [...this.#rows.keys()].filter((id) => !ids.has(id))
    for (const id of removed) this.#rows.delete(id)
    this.#tell(this.#follow(sessions), removed)
    for (const send of this.#newPages) {
      send({ type: 'all', rows: Array.from(this.#rows.values(), ({ summary }) => summary) })
      this.#pages.add(send)
    }
    this.#newPages.clear()
  }

  #tell(rows: SessionSummary[], removed: string[]): void {
    if (!rows.length && !removed.length) return
    for (const send of this.#pages) send({ type: 'changed', rows, removed })
  }

  /** Brings the rows of these sessions up to date, and answers those that have changed. */
  #follow(sessions: readonly SessionInfo[]): SessionSummary[] {
    const { agents, workspaceRegistry } = this.#ctx
    const requests = this.#ctx.get('userRequests')
    const changed: SessionSummary[] = []
    for (const info of sessions) {
      const { id } = info.header
      const known = this.#rows.get(id)
      const now = {
        workspaceId: workspaceRegistry.workspaceOf(id),
        running: agents.get(id)?.status === 'running',
        waitsFor: requests?.waitsFor(id),
      }
      const isKnown =
        known?.info === info &&
        known.summary.workspaceId === now.workspaceId &&
        known.summary.running === now.running &&
        known.summary.pendingInteraction?.kind === now.waitsFor
      const summary = isKnown ? known.summary : summaryOf(info, now, this.#projections.rowValuesOf(info))
      this.#rows.set(id, { info, summary })
      if (!isKnown && !isDeepStrictEqual(summary, known?.summary)) changed.push(summary)
    }
    return changed
  }
}

function summaryOf(
  info: SessionInfo,
  { workspaceId, running, waitsFor }: { workspaceId?: string; running: boolean; waitsFor?: UserRequest['kind'] },
  projectionValues: Record<string, unknown>,
): SessionSummary {
  const { header, title, blank, updatedAt } = info
  return {
    id: header.id,
    title,
    displayTitle: title ?? 'New conversation',
    blank,
    cwd: header.cwd,
    workspaceId,
    updatedAt,
    running,
    ...(waitsFor && { pendingInteraction: { kind: waitsFor } }),
    origin: header.origin,
    parentSession: header.parentSession,
    projectionValues,
  }
}
