import type { SessionList, SessionRow, SessionStatuses, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'

export type SessionSummary = SessionRow
export type WorkspaceListItem = WorkspacesState['items'][number]
export type Summaries = SessionList['byId']

/** Archived conversations are hidden, shown among the others, or shown alone. */
export type ArchivedFilter = 'default' | 'show' | 'only'

export type OrderState = Readonly<Pick<WorkspacesState, 'pinnedSessionIds' | 'archivedSessionIds'>>

export interface RowState extends OrderState {
  readonly archivedFilter: ArchivedFilter
}

export type PendingInteraction = 'approval' | 'plan-review' | 'question'

export interface SessionNode {
  id: string
  title: string
  blank: boolean
  running: boolean
  runningSubagentCount: number
  completed: boolean
  /** Completed, but with an error in place of an answer. */
  failed?: boolean
  pinned: boolean
  archived: boolean
  updatedAt: number
  cwd?: string
  pendingInteraction?: PendingInteraction
}

interface Group {
  /** The id of the workspace; empty for the sessions of none. */
  key: string
  workspaceId?: string
  cwd?: string
  createdAt?: number
  label: string
}

export interface WorkspaceGroup extends Group {
  /** Also while the group is folded. */
  sessionCount: number
  expanded: boolean
  containsCurrent: boolean
  /** Nothing while the group is folded. */
  sessions: readonly SessionNode[]
}

export interface SessionSearchResult {
  id: string
  title: string
  workspace: string
  running: boolean
  runningSubagentCount: number
  pendingInteraction?: PendingInteraction
  completed: boolean
  failed?: boolean
  archived: boolean
  snippet?: string
}

/** What the host found in the texts of conversations. */
export interface ContentResult {
  items: readonly { sessionId: string; snippet: string }[]
  hasMore: boolean
}

/** Names the saved order of the flat list, as a workspace's id names that of its sessions. */
export const FLAT_SESSION_ORDER_KEY = '__flat_session_order__'
/** Names the group and the saved order of the sessions that no workspace lists. */
export const UNGROUPED_KEY = ''

/** Everybody asks for it after each change, and the list may be long. */
const mainSessions = new WeakMap<Summaries, string | undefined>()

/** The conversation in the main view. */
export function mainSessionId({ ids, byId }: Pick<SessionList, 'ids' | 'byId'>): string | undefined {
  if (!mainSessions.has(byId))
    mainSessions.set(
      byId,
      ids.find((id) => byId[id]?.retainedBy.mainView),
    )
  return mainSessions.get(byId)
}

export function sessionTitle({ blank, title }: SessionSummary): string {
  return blank ? '' : (title?.trim() ?? '')
}

/** A helper shows on its parent's row, and what is not written yet only while it is open. */
export function sessionVisible(
  { id, origin, blank }: SessionSummary,
  currentId: string | undefined,
  archived: ReadonlySet<string>,
  filter: ArchivedFilter,
): boolean {
  if (origin === 'subagent' || (blank && id !== currentId)) return false
  switch (filter) {
    case 'default':
      return !archived.has(id)
    case 'show':
      return true
    case 'only':
      return archived.has(id)
    default:
      throw new Error(`unreachable variant: ${JSON.stringify(filter)}`)
  }
}

export function visibleSessionIds(
  sessions: SessionList,
  archivedIds: readonly string[],
  filter: ArchivedFilter,
): string[] {
  return visibleAmong(sessions.ids, sessions, new Set(archivedIds), filter).map(({ id }) => id)
}

function visibleAmong(
  ids: readonly string[],
  sessions: SessionList,
  archived: ReadonlySet<string>,
  filter: ArchivedFilter,
): SessionSummary[] {
  const current = mainSessionId(sessions)
  const visible: SessionSummary[] = []
  for (const id of ids) {
    const summary = sessions.byId[id]
    if (summary && sessionVisible(summary, current, archived, filter)) visible.push(summary)
  }
  return visible
}

/** The conversations that have a place in the flat list, shown at the moment or not. */
export function sessionMemberIds(sessions: SessionList): string[] {
  return visibleSessionIds(sessions, [], 'show')
}

/** Those that exist and that no workspace lists. */
export function ungroupedIds(sessions: SessionList, workspaces: readonly WorkspaceListItem[]): string[] {
  const placed = new Set(workspaces.flatMap(({ sessionIds }) => sessionIds))
  return sessions.ids.filter((id) => sessions.byId[id] && !placed.has(id))
}

export function orderByRecency(ids: readonly string[], summaries: Summaries): string[] {
  const rows = ids.flatMap((id) => summaries[id] ?? [])
  rows.sort((one, other) => other.updatedAt - one.updatedAt || (one.id < other.id ? -1 : Number(one.id > other.id)))
  return rows.map(({ id }) => id)
}

/**
 * The order that the user made, with what it does not know yet: what was pinned since comes first,
 * the rest by its age at the end, the archived last of all.
 */
export function reconcileManualOrder(
  memberIds: readonly string[],
  savedOrder: readonly string[] | undefined,
  summaries: Summaries,
  state?: OrderState,
): string[] {
  const waiting = new Set(memberIds)
  const archived = new Set(state?.archivedSessionIds)
  // Taking an id out of those that wait places it once.
  const saved = (savedOrder ?? []).filter((id) => waiting.delete(id))
  const pinned = (state?.pinnedSessionIds ?? []).filter(
    (id) => !archived.has(id) && summaries[id] && waiting.delete(id),
  )
  const rest = Object.groupBy(orderByRecency([...waiting], summaries), (id) => (archived.has(id) ? 'last' : 'next'))
  return [...pinned, ...saved, ...(rest.next ?? []), ...(rest.last ?? [])]
}

/** A conversation that is about to be written stands above all others. */
export function pinCurrentBlank(order: readonly string[], blankId?: string): string[] {
  return blankId === undefined ? [...order] : [blankId, ...order.filter((id) => id !== blankId)]
}

/** What is not written yet, then what is pinned, then the rest, each in the order given. */
export function sectionMembers(
  summaries: readonly SessionSummary[],
  pinned: ReadonlySet<string>,
  archived: ReadonlySet<string>,
): SessionSummary[] {
  const sections: [SessionSummary[], SessionSummary[], SessionSummary[]] = [[], [], []]
  for (const summary of summaries) {
    const isPinned = pinned.has(summary.id) && !archived.has(summary.id)
    sections[summary.blank ? 0 : isPinned ? 1 : 2].push(summary)
  }
  return sections.flat()
}

export function orderedUngrouped(
  summaries: readonly SessionSummary[],
  savedOrder: readonly string[] | undefined,
  byId: Summaries,
): SessionSummary[] {
  const ids = summaries.map(({ id }) => id)
  const order = savedOrder ? reconcileManualOrder(ids, savedOrder, byId) : orderByRecency(ids, byId)
  return order.flatMap((id) => byId[id] ?? [])
}

/** The visible sessions of each workspace, and at the end those of none. */
export function groupByWorkspace(
  sessions: SessionList,
  workspaces: readonly WorkspaceListItem[],
  archived: ReadonlySet<string>,
  filter: ArchivedFilter,
  ungroupedOrder?: readonly string[],
): (Group & { sessions: readonly SessionSummary[] })[] {
  const visible = (ids: readonly string[]) => visibleAmong(ids, sessions, archived, filter)
  const groups = workspaces.map(({ workspaceId, path, title, createdAt, sessionIds }) => ({
    key: workspaceId,
    workspaceId,
    cwd: path,
    createdAt: Date.parse(createdAt),
    label: title,
    sessions: visible(sessionIds),
  }))
  const ungrouped = orderedUngrouped(visible(ungroupedIds(sessions, workspaces)), ungroupedOrder, sessions.byId)
  return [
    ...(filter === 'only' ? groups.filter((group) => group.sessions.length) : groups),
    ...(ungrouped.length ? [{ key: UNGROUPED_KEY, label: '', sessions: ungrouped }] : []),
  ]
}

export function deriveGroups(
  sessions: SessionList,
  workspaces: readonly WorkspaceListItem[],
  { pinnedSessionIds, archivedSessionIds, archivedFilter }: RowState,
  statuses: SessionStatuses,
  view: { expandedGroups: ReadonlySet<string>; ungroupedOrder?: readonly string[] },
): WorkspaceGroup[] {
  const pinned = new Set(pinnedSessionIds)
  const archived = new Set(archivedSessionIds)
  const lists = { sessions, statuses, pinned, archived }
  const current = mainSessionId(sessions)
  const currentKey = current === undefined ? undefined : owningGroupKey(workspaces, current)
  return groupByWorkspace(sessions, workspaces, archived, archivedFilter, view.ungroupedOrder).map(
    ({ sessions: members, ...group }) => {
      const expanded = view.expandedGroups.has(group.key)
      const shown = expanded ? sectionMembers(members, pinned, archived) : []
      return {
        ...group,
        sessionCount: members.length,
        expanded,
        containsCurrent: group.key === currentKey,
        sessions: shown.map((summary) => sessionNode(summary, lists)),
      }
    },
  )
}

export function sessionNode(summary: SessionSummary, lists: Lists): SessionNode {
  return new LookedUpNode(summary, lists)
}

interface Lists {
  sessions: SessionList
  statuses: SessionStatuses
  pinned: ReadonlySet<string>
  archived: ReadonlySet<string>
}

/** Of thousands of rows few are drawn, so what a row tells is looked up when it is asked. */
class LookedUpNode implements SessionNode {
  readonly id: string
  readonly blank: boolean
  readonly updatedAt: number
  readonly #summary: SessionSummary
  readonly #lists: Lists

  constructor(summary: SessionSummary, lists: Lists) {
    this.id = summary.id
    this.blank = summary.blank
    this.updatedAt = summary.updatedAt
    this.#summary = summary
    this.#lists = lists
  }

  get title() {
    return sessionTitle(this.#summary)
  }
  get cwd() {
    return this.#summary.cwd || undefined
  }
  get archived() {
    return this.#lists.archived.has(this.id)
  }
  get pinned() {
    return this.#lists.pinned.has(this.id) && !this.archived
  }
  get running() {
    return this.#activity.running
  }
  get runningSubagentCount() {
    return this.#activity.runningSubagentCount
  }
  get completed() {
    return this.#activity.completed
  }
  get failed() {
    return this.#activity.failed
  }
  get pendingInteraction() {
    return this.#activity.pendingInteraction
  }

  get #activity() {
    return activity(this.#summary, this.#lists.sessions, this.#lists.statuses)
  }
}

export function deriveFlat(
  sessions: SessionList,
  orderedIds: readonly string[],
  { pinnedSessionIds, archivedSessionIds, archivedFilter }: RowState,
  statuses: SessionStatuses,
): SessionNode[] {
  const pinned = new Set(pinnedSessionIds)
  const archived = new Set(archivedSessionIds)
  const lists = { sessions, statuses, pinned, archived }
  const members = visibleAmong(orderedIds, sessions, archived, archivedFilter)
  return sectionMembers(members, pinned, archived).map((summary) => sessionNode(summary, lists))
}

/** The group that a session stands in: that of the first workspace that lists it. */
export function owningGroupKey(workspaces: readonly WorkspaceListItem[], sessionId: string): string {
  return workspaces.find(({ sessionIds }) => sessionIds.includes(sessionId))?.workspaceId ?? UNGROUPED_KEY
}

export function activity(
  summary: SessionSummary,
  { byId, projectionsBySession }: SessionList,
  statuses: SessionStatuses,
): Pick<SessionNode, 'running' | 'runningSubagentCount' | 'completed' | 'failed' | 'pendingInteraction'> {
  const isRunning = (id: string) => statuses[id]?.running ?? byId[id]?.running ?? false
  const children = projectionsBySession[summary.id]?.values.subagentCatalog as readonly { id: string }[] | undefined
  const status = statuses[summary.id]
  const kind = status?.pendingInteraction?.kind
  return {
    running: status?.running ?? summary.running,
    runningSubagentCount: children?.filter(({ id }) => isRunning(id)).length ?? 0,
    completed: status?.completionUnread === true,
    failed: status?.failed === true,
    ...((kind === 'approval' || kind === 'plan-review' || kind === 'question') && { pendingInteraction: kind }),
  }
}
