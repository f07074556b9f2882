import type { SessionList, SessionRow } from '@kestrove-ai/kvr-api-remotes/client'
import type { WorkspaceListItem } from './session-model.ts'

export function session(id: string, rest: Partial<SessionRow> = {}): SessionRow {
  return {
    id,
    title: id,
    displayTitle: id,
    blank: false,
    updatedAt: 0,
    running: false,
    projectionValues: {},
    retainedBy: {},
    ...rest,
  }
}

/** In the order given, which is the host's. */
export function listOf(...rows: SessionRow[]): SessionList {
  return {
    phase: 'ready',
    ids: rows.map(({ id }) => id),
    byId: Object.fromEntries(rows.map((row) => [row.id, row])),
    projectionsBySession: {},
  }
}

export function workspace(workspaceId: string, sessionIds: string[] = [], rest: Partial<WorkspaceListItem> = {}) {
  return { workspaceId, title: `Room ${workspaceId}`, path: `/${workspaceId}`, createdAt: '', sessionIds, ...rest }
}

export const SHOWN = { retainedBy: { mainView: 1 } }
