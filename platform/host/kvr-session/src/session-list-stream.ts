import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { SessionListUpdate, SessionSummary } from './contract.ts'
import type { SessionInfo } from './persistence.ts'

/** Pages hear of changes at most this often. */
const PAUSE_MS = 40

type Send = (update: SessionListUpdate) => void

interface Row {
  info: SessionInfo
  summary: SessionSummary
}

/** Sends each page the whole session list once, and from then on the rows that changed. */
export class SessionListStream {
  private readonly ctx: Context
  private readonly pages = new Set<Send>()
  /** As the pages know them. */
  private rows = new Map<string, Row>()
  private looking: Promise<void> = Promise.resolve()
  private timer: NodeJS.Timeout | undefined

  constructor(ctx: Context) {
    this.ctx = ctx
    for (const event of ['sessions/changed', 'agent/status', 'workspaces/changed']) ctx.on(event, () => this.changed())
    ctx.effect(() => () => clearTimeout(this.timer))
  }

  watch(send: Send): () => void {
    let watched = true
    void this.look().then(() => {
      if (!watched) return
      send({ type: 'all', rows: Array.from(this.rows.values(), ({ summary }) => summary) })
      this.pages.add(send)
    })
    return () => {
      watched = false
      this.pages.delete(send)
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
        const summary = summaryOf(info, workspaceId, running)
        changed.push(summary)
        return [id, { info, summary }]
      }),
    )
    const removed = [...before.keys()].filter((id) => !this.rows.has(id))
    if (!changed.length && !removed.length) return
    for (const send of this.pages) send({ type: 'changed', rows: changed, removed })
  }
}

function summaryOf(info: SessionInfo, workspaceId: string | undefined, running: boolean): SessionSummary {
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
    projectionValues: { agentPreset: header.agentPreset },
  }
}
