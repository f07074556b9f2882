import type { SessionList, SessionRow, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'

interface SessionGroup {
  /** Nothing for conversations outside all workspaces. */
  workspaceId?: string
  title?: string
  rows: readonly SessionRow[]
}

/** The conversations by workspace, the one used last first. What is not written, archived or a helper's stays out. */
export function groupSessions(sessions: SessionList, { items, archivedSessionIds }: WorkspacesState): SessionGroup[] {
  const archived = new Set(archivedSessionIds)
  const rows = sessions.ids
    .map((id) => sessions.byId[id]!)
    .filter(({ id, blank, origin }) => !blank && !archived.has(id) && origin !== 'subagent')
  const byWorkspace = Map.groupBy(rows, ({ workspaceId }) =>
    items.some((item) => item.workspaceId === workspaceId) ? workspaceId : undefined,
  )
  return [...byWorkspace].map(([workspaceId, members]) => ({
    workspaceId,
    title: items.find((item) => item.workspaceId === workspaceId)?.title,
    rows: members,
  }))
}
