/*
 * Merges matches found on the page with hits the host supplies into one limited result list. Both
 * kinds pass the same visibility check, page matches come first by recency, and a session found
 * both ways appears once. Nothing is stored between calls.
 */
import type { SessionList, SessionStatuses } from '@kestrove-ai/kvr-api-remotes/client'
import { workspaceLabel } from './folder-names.ts'
import {
  type ArchivedFilter,
  activity,
  type ContentResult,
  mainSessionId,
  orderByRecency,
  type SessionSearchResult,
  sessionTitle,
  sessionVisible,
  type WorkspaceListItem,
} from './session-model.ts'

/** Finds by title, workspace and id on the page, and adds what the host found in the conversations' texts. */
export function deriveSearchResults(search: {
  sessions: SessionList
  workspaces: readonly WorkspaceListItem[]
  query: string
  archivedSessionIds: readonly string[]
  archivedFilter: ArchivedFilter
  statuses: SessionStatuses
  content: ContentResult
  limit: number
}): { items: SessionSearchResult[]; hasMore: boolean } {
  const { sessions, workspaces, archivedFilter, statuses, content, limit } = search
  const query = plain(search.query.trim())
  // Every text includes the empty string, so a blank query would otherwise match everything.
  if (!query) return { items: [], hasMore: false }

  const archived = new Set(search.archivedSessionIds)
  const current = mainSessionId(sessions)
  const labels = new Map<string, string>()
  // The first workspace that lists a session names it, in line with `owningGroupKey`.
  for (const { title, sessionIds } of workspaces)
    for (const id of sessionIds) if (!labels.has(id)) labels.set(id, title)
  const labelOf = (id: string) => labels.get(id) ?? workspaceLabel(sessions.byId[id]?.cwd)
  const canShow = (id: string) => {
    const summary = sessions.byId[id]
    // Blank sessions are refused here because `sessionVisible` lets the open one through.
    return summary && !summary.blank && sessionVisible(summary, current, archived, archivedFilter)
  }
  const matches = (text: string) => plain(text).includes(query)
  const local = sessions.ids.filter(
    (id) => canShow(id) && (matches(sessionTitle(sessions.byId[id]!)) || matches(labelOf(id)) || matches(id)),
  )
  // A set keeps the first place of an id, so a host hit cannot move a page match down.
  const found = new Set([
    ...orderByRecency(local, sessions.byId),
    ...content.items.map(({ sessionId }) => sessionId).filter(canShow),
  ])
  const items = [...found].slice(0, limit).map((id) => {
    // Both sources have dropped ids without a summary, which makes the assertion hold.
    const summary = sessions.byId[id]!
    const snippet = content.items.find(({ sessionId }) => sessionId === id)?.snippet
    return {
      id,
      title: sessionTitle(summary),
      workspace: labelOf(id),
      ...activity(summary, sessions, statuses),
      archived: archived.has(id),
      ...(snippet !== undefined && { snippet }),
    }
  })
  return { items, hasMore: content.hasMore || found.size > limit }
}

/** Chinese input methods write the same letters and digits in another width. */
function plain(text: string): string {
  // Query and texts must both pass through here, or full-width `ＮＯＴＥＳ` would miss `notes`.
  return text.normalize('NFKC').toLowerCase()
}
