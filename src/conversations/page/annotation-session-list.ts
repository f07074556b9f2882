import type { SessionList, SessionRow, Sessions } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'

/** What begins a message that carries remarks on a page: no title that anybody could read. */
const ANNOTATION = /^(<|&lt;)visual_annotations\s+count="[1-9]\d*"(>|&gt;)/
/** The host has other things to do as well. */
const MOST_REQUESTS = 4

export interface AnnotationSessionList {
  readonly source: ExternalStore<SessionList>
  /** Asks anew for titles that the host did not have. */
  reset(): void
  dispose(): void
}

/** The host's list of sessions, with a readable title for those that begin with remarks on a page. */
export function createAnnotationSessionList(
  sessions: Pick<Sessions, 'list' | 'refreshProjections'>,
): AnnotationSessionList {
  const source = createSnapshotStore(sessions.list.getSnapshot())
  const inspected = new Map<string, string>()
  const pending = new Set<string>()
  /** A row that has not changed stays the same object. */
  const titled = new WeakMap<SessionRow, SessionRow>()
  let disposed = false

  function withTitle(row: SessionRow, title: string): SessionRow {
    const known = titled.get(row) ?? { ...row, title, displayTitle: title }
    titled.set(row, known)
    return known
  }

  function update(): void {
    if (disposed) return
    const list = sessions.list.getSnapshot()
    const tagged = list.ids
      .filter((id) => list.byId[id] && ANNOTATION.test(list.byId[id].displayTitle))
      .map((id) => list.byId[id]!)
    const readable = tagged.flatMap((row) => {
      const title = row.projectionValues.desktopAnnotationTitle
      return typeof title === 'string' ? [[row.id, withTitle(row, title)] as const] : []
    })
    source.set(readable.length ? { ...list, byId: { ...list.byId, ...Object.fromEntries(readable) } } : list)
    for (const { id, displayTitle, projectionValues } of tagged) {
      if (pending.size >= MOST_REQUESTS) return
      if ('desktopAnnotationTitle' in projectionValues || inspected.get(id) === displayTitle || pending.has(id))
        continue
      inspected.set(id, displayTitle)
      pending.add(id)
      void sessions
        .refreshProjections(id)
        // The title stays as it is.
        .catch(() => undefined)
        .then(() => {
          pending.delete(id)
          update()
        })
    }
  }

  const unsubscribe = sessions.list.subscribe(update)
  update()
  return {
    source,
    reset() {
      inspected.clear()
      update()
    },
    dispose() {
      disposed = true
      unsubscribe()
      inspected.clear()
    },
  }
}
