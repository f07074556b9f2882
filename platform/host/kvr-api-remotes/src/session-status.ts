import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import type { SessionList } from './session-list.ts'
import type { WorkspacesState } from './workspaces.ts'

export interface SessionStatus {
  running: boolean
  /** It has finished since the user last saw it, and was not put away before. */
  completionUnread?: boolean
  /** Its last answer ended with an error. */
  failed?: boolean
  /** What it waits for the user to decide. */
  pendingInteraction?: { kind: string }
}

/** By the session's id. A session in which nothing goes on, and nothing is new, has none. */
export type SessionStatuses = Readonly<Record<string, SessionStatus | undefined>>

export function followStatuses(
  list: ExternalStore<SessionList>,
  workspaces: ExternalStore<Pick<WorkspacesState, 'archivedSessionIds'>>,
): {
  statuses: ExternalStore<SessionStatuses>
  dispose: () => void
} {
  const statuses = createSnapshotStore<SessionStatuses>({})
  const unread = createSnapshotStore<readonly string[]>([], { persist: 'kvr.sessions.unread' })
  let before: SessionList['byId'] = {}

  function follow(): void {
    const { ids, byId, phase } = list.getSnapshot()
    if (phase !== 'ready' || byId === before) return
    const { archivedSessionIds } = workspaces.getSnapshot()
    const finished = new Set([unread.getSnapshot()].flat().filter((id) => byId[id]))
    const next: Record<string, SessionStatuses[string]> = {}
    for (const id of ids) {
      const { running, retainedBy, origin, pendingInteraction, projectionValues } = byId[id]!
      if (running || retainedBy.mainView) finished.delete(id)
      else if (before[id]?.running && origin !== 'subagent' && !archivedSessionIds.includes(id)) finished.add(id)
      const completionUnread = finished.has(id)
      if (running || completionUnread || pendingInteraction)
        next[id] = {
          running,
          ...(completionUnread && { completionUnread }),
          ...(completionUnread && projectionValues.lastTurn === 'error' && { failed: true }),
          ...(pendingInteraction && { pendingInteraction }),
        }
    }
    before = byId
    unread.set(keepEqualParts(unread.getSnapshot(), [...finished]))
    statuses.set(keepEqualParts(statuses.getSnapshot(), next))
  }

  follow()
  return { statuses, dispose: list.subscribe(follow) }
}
