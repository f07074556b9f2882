import type { SessionList, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import { useEffect, useMemo } from 'react'
import {
  FLAT_SESSION_ORDER_KEY,
  mainSessionId,
  type OrderState,
  orderByRecency,
  pinCurrentBlank,
  reconcileManualOrder,
  sessionMemberIds,
  UNGROUPED_KEY,
  ungroupedIds,
} from './session-model.ts'
import type { BrowserProps } from './surfaces.ts'
import type { WorkspaceView } from './view-store.ts'

/** The order in which each list shows its conversations now. It is worked out when it is asked for. */
export interface ActiveOrders {
  of(key: string): string[]
  all(): Record<string, string[]>
}

/** Also keeps the saved orders up with the workspaces, and with what is about to be written. */
export function useSessionOrders(
  sessions: SessionList,
  { items, phase, state }: WorkspacesState,
  orderState: OrderState,
  { orderBy, sessionOrderByAccount: saved }: WorkspaceView,
  actions: Pick<BrowserProps['actions'], 'retainAccountKeys' | 'syncSessionOrders'>,
): ActiveOrders {
  const currentId = mainSessionId(sessions)
  const blankId = currentId !== undefined && sessions.byId[currentId]?.blank ? currentId : undefined
  const orders = useMemo(() => {
    const members = new Map<string, () => readonly string[]>([
      [UNGROUPED_KEY, () => ungroupedIds(sessions, items)],
      [FLAT_SESSION_ORDER_KEY, () => sessionMemberIds(sessions)],
      ...items.map(({ workspaceId, sessionIds }) => [workspaceId, () => sessionIds] as const),
    ])
    const known = new Map<string, string[]>()
    const order = (key: string): string[] => {
      const ids = members.get(key)?.() ?? []
      const ordered =
        orderBy === 'updated'
          ? orderByRecency(ids, sessions.byId)
          : reconcileManualOrder(ids, saved[key], sessions.byId, orderState)
      return blankId !== undefined && ids.includes(blankId) ? pinCurrentBlank(ordered, blankId) : ordered
    }
    const of = (key: string) => known.get(key) ?? known.set(key, order(key)).get(key)!
    return { of, all: () => Object.fromEntries([...members.keys()].map((key) => [key, of(key)])) }
  }, [sessions, items, orderState, orderBy, saved, blankId])

  const { retainAccountKeys, syncSessionOrders } = actions
  useEffect(() => {
    if (phase === 'ready')
      retainAccountKeys([UNGROUPED_KEY, FLAT_SESSION_ORDER_KEY, ...items.map(({ workspaceId }) => workspaceId)])
  }, [phase, items, retainAccountKeys])

  // What is about to be written stands first in the user's own order too, and stays there once it is written.
  useEffect(() => {
    if (sessions.phase !== 'ready' || orderBy !== 'manual' || blankId === undefined) return
    const shown = orders.all()
    const behind = Object.keys(shown).filter((key) => shown[key]?.[0] === blankId && saved[key]?.[0] !== blankId)
    if (phase === 'ready' && state !== 'loading') {
      if (behind.length) syncSessionOrders(shown)
      return
    }
    // The workspaces may still lack conversations whose places are saved.
    const sure = behind.filter((key) => phase === 'ready' || key === FLAT_SESSION_ORDER_KEY)
    const synced = sure.map((key) => [key, pinCurrentBlank(saved[key] ?? [], blankId)])
    if (synced.length) syncSessionOrders(Object.fromEntries(synced))
  }, [sessions.phase, phase, state, orderBy, blankId, orders, saved, syncSessionOrders])
  return orders
}
