import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import type { SessionListUpdate, SessionSummary } from '@kestrove-ai/kvr-session'

export interface SessionRow extends SessionSummary {
  /** Who holds the session open, and how often. The one of `mainView` is the current conversation. */
  retainedBy: Readonly<Record<string, number | undefined>>
}

export interface SessionList {
  /** "ready" once the list has been complete. */
  phase: 'pending' | 'ready'
  /** Newest first. */
  ids: readonly string[]
  byId: Readonly<Record<string, SessionRow>>
  /** What plugins tell of each session, and as `subagentCatalog` the sessions that it started. */
  projectionsBySession: Readonly<Record<string, { values: Readonly<Record<string, unknown>> }>>
}

/** However busy the page is, it tells by then how sessions get on. */
const LATEST_MS = 1000

/** One for all rows, so that a look through thousands for the current one reads little memory. */
const NOBODY = {}

/** The list as this page keeps it. A change costs what changed: all other rows stay the same objects. */
export class SessionListStore implements ExternalStore<SessionList> {
  #list: SessionList = { phase: 'pending', ids: [], byId: {}, projectionsBySession: {} }
  readonly #told = createSnapshotStore(this.#list)
  readonly #retained = new Map<string, SessionRow['retainedBy']>()
  readonly #children = new Map<string, Set<string>>()

  readonly getSnapshot = () => this.#list
  readonly subscribe = (listener: () => void) => this.#told.subscribe(listener)

  /** Answers the sessions that are gone. */
  take(update: SessionListUpdate): string[] {
    const { byId } = this.getSnapshot()
    const sent = new Set(update.rows.map(({ id }) => id))
    const missing = update.type === 'all' ? Object.keys(byId).filter((id) => !sent.has(id)) : update.removed
    const gone = missing.filter((id) => byId[id])
    this.#change(update.rows, gone, 'ready')
    return gone
  }

  project(id: string, projectionValues: SessionSummary['projectionValues']): void {
    const row = this.getSnapshot().byId[id]
    if (row) this.#change([{ ...row, projectionValues }])
  }

  retain(id: string, retainedBy: SessionRow['retainedBy'] | undefined): void {
    if (retainedBy) this.#retained.set(id, retainedBy)
    else this.#retained.delete(id)
    const row = this.getSnapshot().byId[id]
    if (row) this.#change([row])
  }

  #change(rows: readonly SessionSummary[], gone: readonly string[] = [], phase?: 'ready'): void {
    const before = this.getSnapshot()
    const byId = copyOf(before.byId, before.ids)
    const touched = new Set<string>()
    const added: string[] = []
    let isOrdered = !gone.length
    for (const id of gone) {
      const { parentSession = '' } = byId[id]!
      delete byId[id]
      if (this.#children.get(parentSession)?.delete(id)) touched.add(parentSession)
    }
    for (const row of rows) {
      const known = byId[row.id]
      const next = keepEqualParts(known, { ...row, retainedBy: this.#retained.get(row.id) ?? NOBODY })!
      if (next === known) continue
      byId[row.id] = next
      touched.add(row.id)
      isOrdered &&= known?.updatedAt === next.updatedAt
      if (known) continue
      added.push(row.id)
      if (!next.parentSession) continue
      this.#children.set(next.parentSession, (this.#children.get(next.parentSession) ?? new Set()).add(row.id))
      touched.add(next.parentSession)
    }
    if (!touched.size && !gone.length && (phase ?? before.phase) === before.phase) return
    this.#list = {
      phase: phase ?? before.phase,
      byId,
      ids: isOrdered ? before.ids : newestFirst([...added, ...before.ids], byId),
      projectionsBySession: this.#projections(before.projectionsBySession, byId, [...touched, ...gone]),
    }
    // Whoever opens a session lets go of another one: those who look through thousands of rows then do so once.
    const tell = () => this.#told.set(this.#list)
    const isProgress = phase !== undefined && phase === before.phase && !added.length && !gone.length
    // How agents get on can wait for whoever types or clicks.
    if (isProgress) requestIdleCallback(tell, { timeout: LATEST_MS })
    else queueMicrotask(tell)
  }

  #projections(before: SessionList['projectionsBySession'], byId: SessionList['byId'], ids: readonly string[]) {
    const changed = ids.flatMap((id) => {
      const children = this.#children.get(id)
      const catalog = children?.size ? { subagentCatalog: Array.from(children, (child) => ({ id: child })) } : {}
      const next = byId[id] && keepEqualParts(before[id], { values: { ...byId[id].projectionValues, ...catalog } })
      return next === before[id] ? [] : [[id, next] as const]
    })
    if (!changed.length) return before
    const after = copyOf(before, this.#list.ids)
    for (const [id, next] of changed) {
      if (next) after[id] = next
      else delete after[id]
    }
    return after
  }
}

/** Spreading thousands of entries takes four times as long. */
function copyOf<T>(entries: Readonly<Record<string, T>>, ids: readonly string[]): Record<string, T> {
  const copy: Record<string, T> = {}
  for (const id of ids) copy[id] = entries[id]!
  return copy
}

/** What is in order already costs little. */
function newestFirst(ids: readonly string[], byId: SessionList['byId']): string[] {
  const rows = ids.filter((id) => byId[id]).map((id) => byId[id]!)
  rows.sort((one, other) => other.updatedAt - one.updatedAt || (one.id < other.id ? -1 : 1))
  return rows.map(({ id }) => id)
}
