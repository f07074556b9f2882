/*
 * Keeps how the sidebar groups, orders, opens and filters its sessions, and persists that under
 * one key. Creating a store first rewrites what is stored into a sound view through readView, and
 * only then makes the store that reads the same key. The actions change the view in place, with
 * shown and synced orders copied so that no array is shared with the caller. For a pin,
 * pinOrderSource gathers the members of the lists and pinOrderAccounts names those to change; both
 * go into pinSessionOrder.
 */
import type { SessionList } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore, defineStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import {
  type ArchivedFilter,
  FLAT_SESSION_ORDER_KEY,
  type OrderState,
  owningGroupKey,
  reconcileManualOrder,
  type Summaries,
  sessionMemberIds,
  UNGROUPED_KEY,
  ungroupedIds,
  type WorkspaceListItem,
} from './session-model.ts'

/**
 * readView lists these values again: one that is added only here falls back to the default when a
 * store is next created.
 */
type GroupBy = 'workspace' | 'workspace-tree' | 'flat'
type OrderBy = 'updated' | 'manual'
/** The ids of each list in their order, by the list's key. */
type SessionOrders = Readonly<Record<string, readonly string[]>>

export interface WorkspaceView {
  groupBy: GroupBy
  orderBy: OrderBy
  /** Groups without an entry open and close by the tree's own rule. */
  groupExpansion: Record<string, boolean>
  /** The orders that the user made; nothing while the newest comes first. */
  sessionOrderByAccount: Record<string, string[]>
  archivedFilter: ArchivedFilter
}

/** What a pinned session is put in front of. */
export interface PinOrderSource {
  members: SessionOrders
  summaries: Summaries
  rowState: OrderState
}

export type ViewStore = ReturnType<typeof viewStore.create>

const PERSISTED = 'kvr.workspace.view.v5'

/**
 * A function, so that each store and each reading gets empty records of its own.
 */
const fresh = (): WorkspaceView => ({
  groupBy: 'workspace',
  orderBy: 'updated',
  groupExpansion: {},
  sessionOrderByAccount: {},
  archivedFilter: 'default',
})

const definition = defineStore({
  persist: PERSISTED,
  state: fresh,
  actions: {
    setGroupBy(view, mode: GroupBy) {
      view.groupBy = mode
    },
    /** Nothing moves at first: the user's order begins with what is shown. */
    setOrderBy(view, mode: OrderBy, shown: SessionOrders) {
      // Without this, choosing 'manual' again would replace the user's orders by what is shown.
      if (mode === view.orderBy) return
      view.sessionOrderByAccount = mode === 'manual' ? copyOf(shown) : {}
      view.orderBy = mode
    },
    setGroupExpanded(view, key: string, expanded: boolean) {
      view.groupExpansion[key] = expanded
    },
    // Drops the expansion and the order of whatever isn't named, so the keys must hold
    // UNGROUPED_KEY and FLAT_SESSION_ORDER_KEY too where those orders are to stay.
    retainAccountKeys(view, keys: readonly string[]) {
      const kept = new Set(keys)
      for (const entries of [view.groupExpansion, view.sessionOrderByAccount])
        for (const key of Object.keys(entries)) if (!kept.has(key)) delete entries[key]
    },
    syncSessionOrders(view, orders: SessionOrders) {
      // Lists with the same key are replaced whole and the others stay: w and '' outlast a sync of
      // { v: ['d'] }.
      if (view.orderBy === 'manual') Object.assign(view.sessionOrderByAccount, copyOf(orders))
    },
    setSessionOrder(view, key: string, order: readonly string[], shown: SessionOrders) {
      const before = view.orderBy === 'manual' ? view.sessionOrderByAccount : {}
      // The key comes last, so the user's order wins: with w shown as b, a and set to a, b, it
      // ends as a, b.
      view.sessionOrderByAccount = { ...before, ...copyOf(shown), [key]: [...order] }
      view.orderBy = 'manual'
    },
    pinSessionOrder(
      view,
      sessionId: string,
      keys: readonly string[],
      { members, summaries, rowState }: PinOrderSource,
    ) {
      // Built anew from members, so the order of a list that isn't among them falls away. The
      // session goes to the front of each named list without a look at whether it is a member, so
      // the keys must name lists that it stands in. With a pinned, c, b, a becomes a, c, b.
      view.sessionOrderByAccount = Object.fromEntries(
        Object.entries(members).map(([key, ids]) => {
          const order = reconcileManualOrder(ids, view.sessionOrderByAccount[key], summaries, rowState)
          return [key, keys.includes(key) ? [sessionId, ...order.filter((id) => id !== sessionId)] : order]
        }),
      )
    },
    setArchivedFilter(view, filter: ArchivedFilter) {
      view.archivedFilter = filter
    },
  },
})

/** How the user wants to see the sidebar. It survives a reload. */
export const viewStore: typeof definition = {
  create() {
    // Earlier versions, or a damaged file, may have left something else.
    const stored = createSnapshotStore<unknown>(fresh(), { persist: PERSISTED })
    // This has to be written before definition.create(), which starts from the same key.
    stored.set(keepEqualParts(stored.getSnapshot(), readView(stored.getSnapshot())))
    return definition.create()
  },
}

export function pinOrderSource(
  workspaces: readonly WorkspaceListItem[],
  sessions: SessionList,
  rowState: OrderState,
): PinOrderSource {
  return {
    members: {
      ...Object.fromEntries(workspaces.map(({ workspaceId, sessionIds }) => [workspaceId, sessionIds])),
      [UNGROUPED_KEY]: ungroupedIds(sessions, workspaces),
      [FLAT_SESSION_ORDER_KEY]: sessionMemberIds(sessions),
    },
    summaries: sessions.byId,
    rowState,
  }
}

/** The lists that a session stands in. */
export function pinOrderAccounts(workspaces: readonly WorkspaceListItem[], sessionId: string): string[] {
  return [owningGroupKey(workspaces, sessionId), FLAT_SESSION_ORDER_KEY]
}

function copyOf(orders: SessionOrders): Record<string, string[]> {
  return Object.fromEntries(Object.entries(orders).map(([key, order]) => [key, [...order]]))
}

function readView(stored: unknown): WorkspaceView {
  const found = (stored ?? {}) as Partial<Record<keyof WorkspaceView, unknown>>
  const usual = fresh()
  // The first allowed value is also the fallback, so 7 for orderBy gives 'updated'. The others are
  // listed by hand: with another default in fresh, 'workspace' would have to be added below.
  const oneOf = <T>(value: unknown, ...allowed: [T, ...T[]]) => allowed.find((one) => one === value) ?? allowed[0]
  // Unsound entries go one by one, and the rest stays: { w: true, v: 1 } keeps w.
  const entries = <T>(value: unknown, isSound: (entry: unknown) => entry is T) =>
    Object.fromEntries(Object.entries(value ?? {}).filter((entry): entry is [string, T] => isSound(entry[1])))
  return {
    groupBy: oneOf<GroupBy>(found.groupBy, usual.groupBy, 'workspace-tree', 'flat'),
    orderBy: oneOf<OrderBy>(found.orderBy, usual.orderBy, 'manual'),
    groupExpansion: entries(found.groupExpansion, (entry) => typeof entry === 'boolean'),
    sessionOrderByAccount: entries(
      found.sessionOrderByAccount,
      (entry): entry is string[] => Array.isArray(entry) && entry.every((id) => typeof id === 'string'),
    ),
    archivedFilter: oneOf<ArchivedFilter>(found.archivedFilter, usual.archivedFilter, 'show', 'only'),
  }
}
