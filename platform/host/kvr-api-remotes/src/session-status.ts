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

/** Tasks finish thousands of sessions that nobody ever opens, and the browser keeps all of this in one piece. */
const MOST_UNREAD = 1000

export function followStatuses(
  list: ExternalStore<SessionList>,
  workspaces: ExternalStore<Pick<WorkspacesState, 'archivedSessionIds'>>,
): {
  statuses: ExternalStore<SessionStatuses>
  /** Tells whether something stands before the conversation of the main view: the user doesn't see that one then. */
  cover: (covered: boolean) => void
  dispose: () => void
} {
  const statuses = createSnapshotStore<SessionStatuses>({})
  const unread = createSnapshotStore<readonly string[]>([], { persist: 'kvr.sessions.unread' })
  /** Those of them that failed: what the host tells of a session that is not open can lack that after a restart. */
  const failures = createSnapshotStore<readonly string[]>([], { persist: 'kvr.sessions.failed' })
  /** Also over a restart, which ends what is under way without a word. */
  const working = createSnapshotStore<readonly string[]>([], { persist: 'kvr.sessions.working' })
  /** With a question, which its agent asks again once the session is opened. Until then the host knows of none. */
  const asking = createSnapshotStore<readonly string[]>([], { persist: 'kvr.sessions.asking' })
  const leftOpen = new Set([asking.getSnapshot()].flat())
  let before: SessionList['byId'] | undefined
  let isCovered = false

  function follow(): void {
    if (list.getSnapshot().byId !== before) look()
  }

  function look(): void {
    const { ids, byId, phase } = list.getSnapshot()
    if (phase !== 'ready') return
    const { archivedSessionIds } = workspaces.getSnapshot()
    const finished = new Set([unread.getSnapshot()].flat().filter((id) => byId[id]))
    const failed = new Set([failures.getSnapshot()].flat())
    const worked = new Set([working.getSnapshot()].flat())
    const works: string[] = []
    const asks: string[] = []
    const next: Record<string, SessionStatuses[string]> = {}
    for (const id of ids) {
      const { running, retainedBy, origin, projectionValues, pendingInteraction: asked } = byId[id]!
      if (running || retainedBy.mainView) leftOpen.delete(id)
      const pendingInteraction = leftOpen.has(id) ? { kind: 'question' } : asked
      if (running) works.push(id)
      if (pendingInteraction?.kind === 'question') asks.push(id)
      if (running || leftOpen.has(id) || (retainedBy.mainView && !isCovered)) finished.delete(id)
      else if (worked.has(id) && origin !== 'subagent' && !archivedSessionIds.includes(id)) finished.add(id)
      const completionUnread = finished.has(id)
      const { lastTurn } = projectionValues
      if (completionUnread && lastTurn === 'error') failed.add(id)
      else if (!completionUnread || lastTurn) failed.delete(id)
      if (running || completionUnread || pendingInteraction)
        next[id] = {
          running,
          ...(completionUnread && { completionUnread }),
          ...(failed.has(id) && { failed: true }),
          ...(pendingInteraction && { pendingInteraction }),
        }
    }
    before = byId
    working.set(keepEqualParts(working.getSnapshot(), works))
    asking.set(keepEqualParts(asking.getSnapshot(), asks))
    failures.set(
      keepEqualParts(
        failures.getSnapshot(),
        [...failed].filter((id) => byId[id]),
      ),
    )
    unread.set(keepEqualParts(unread.getSnapshot(), [...finished].slice(-MOST_UNREAD)))
    statuses.set(keepEqualParts(statuses.getSnapshot(), next))
  }

  function cover(covered: boolean): void {
    if (covered === isCovered) return
    isCovered = covered
    look()
  }

  follow()
  return { statuses, cover, dispose: list.subscribe(follow) }
}
