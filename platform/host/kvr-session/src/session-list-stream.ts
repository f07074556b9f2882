import { isDeepStrictEqual } from 'node:util'
import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { SessionListUpdate, SessionSummary } from './contract.ts'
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
  private readonly ctx: Context
  private readonly projections: ProjectionRegistry
  private readonly pages = new Set<Send>()
  /** As the pages know them. */
  private rows = new Map<string, Row>()
  private looking: Promise<void> = Promise.resolve()
  private timer: NodeJS.Timeout | undefined
  private refreshing: NodeJS.Timeout | undefined

  constructor(ctx: Context, projections: ProjectionRegistry) {
    this.ctx = ctx
    this.projections = projections
    for (const event of ['sessions/changed', 'agent/status', 'workspaces/changed']) ctx.on(event, () => this.changed())
    ctx.on('session-projections/changed', () => {
      // Each row is looked at anew, and travels if it differs.
      for (const row of this.rows.values()) row.info = undefined
    })
    ctx.effect(() => () => {
      clearTimeout(this.timer)
      clearTimeout(this.refreshing)
    })
  }

  watch(send: Send): () => void {
    let watched = true
    void this.look().then(() => {
      if (!watched) return
      send({ type: 'all', rows: Array.from(this.rows.values(), ({ summary }) => summary) })
      this.pages.add(send)
      this.refreshing ??= setTimeout(() => this.refresh(), START_MS)
    })
    return () => {
      watched = false
      this.pages.delete(send)
    }
  }

  private async refresh(): Promise<void> {
    this.refreshing = undefined
    try {
      if (await this.ctx.sessionPersistence.refresh()) this.changed()
    } catch (error) {
      this.ctx.logger.warn('the sessions could not be looked through:', error)
    }
  }

  private changed(): void {
    if (!this.pages.size) return
    this.timer ??= setTimeout(() => {
      this.timer = undefined
      void this.look()
    }, PAUSE_MS)
  }

  /** One look at a time, so that an older one never has the last word. */
  private look(): Promise<void> {
    this.looking = this.looking.then(async () => {
      try {
        this.tell(await this.ctx.sessions.list())
      } catch (error) {
        this.ctx.logger.error('the sessions could not be listed:', error)
      }
    })
    return this.looking
  }

  private tell(sessions: readonly SessionInfo[]): void {
    const { agents, workspaceRegistry } = this.ctx
    const workspaceOf = new Map(
      workspaceRegistry.list().flatMap(({ id, sessionIds }) => sessionIds.map((session) => [session, id])),
    )
    const before = this.rows
    const changed: SessionSummary[] = []
    this.rows = new Map(
      sessions.map((info) => {
        const { id } = info.header
        const [workspaceId, running] = [workspaceOf.get(id), agents.get(id)?.status === 'running']
        const known = before.get(id)
        if (known?.info === info && known.summary.workspaceId === workspaceId && known.summary.running === running) {
          return [id, known]
        }
        const summary = summaryOf(info, workspaceId, running, this.projections.rowValuesOf(info))
        if (isDeepStrictEqual(summary, known?.summary)) return [id, { info, summary }]
        changed.push(summary)
        return [id, { info, summary }]
      }),
    )
    const removed = [...before.keys()].filter((id) => !this.rows.has(id))
    if (!changed.length && !removed.length) return
    for (const send of this.pages) send({ type: 'changed', rows: changed, removed })
  }
}

function summaryOf(
  info: SessionInfo,
  workspaceId: string | undefined,
  running: boolean,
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
    origin: header.origin,
    parentSession: header.parentSession,
    projectionValues,
  }
}
