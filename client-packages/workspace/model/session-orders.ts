import type { SessionList, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import { useEffect, useEffectEvent, useMemo } from 'react'
import {
  FLAT_SESSION_ORDER_KEY,
  mainSessionId,
  type OrderState,
  orderByRecency,
  owningGroupKey,
  pinCurrentBlank,
  reconcileManualOrder,
  sessionMemberIds,
  UNGROUPED_KEY,
  ungroupedIds,
} from './session-model.ts'
import type { BrowserProps } from './surfaces.ts'
import { pinOrderAccounts, type WorkspaceView } from './view-store.ts'

/** The order in which each list shows its conversations now. It is worked out when it is asked for. */
export interface ActiveOrders {
  of(key: string): string[]
  all(): Record<string, string[]>
}

interface Shown {
  sessions: SessionList
  workspaces: WorkspacesState
  orderState: OrderState
  view: WorkspaceView
  actions: Pick<BrowserProps['actions'], 'retainAccountKeys' | 'syncSessionOrders'>
}

/** Also keeps the saved orders up with the workspaces, and with what is about to be written. */
export function useSessionOrders({ sessions, workspaces, orderState, view, actions }: Shown): ActiveOrders {
  const { items, phase, state } = workspaces
  const { orderBy, sessionOrderByAccount: saved } = view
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
  // The list of workspaces is another one after each new conversation; their ids seldom are.
  const workspaceIds = JSON.stringify(items.map(({ workspaceId }) => workspaceId))
  useEffect(() => {
    if (phase === 'ready') retainAccountKeys([UNGROUPED_KEY, FLAT_SESSION_ORDER_KEY, ...JSON.parse(workspaceIds)])
  }, [phase, workspaceIds, retainAccountKeys])

  const isWhole = phase === 'ready' && state !== 'loading'
  const putFirst = useEffectEvent((id: string) => {
    // The workspaces may still lack conversations whose places are saved.
    const keys = pinOrderAccounts(items, id).filter((key) => phase === 'ready' || key === FLAT_SESSION_ORDER_KEY)
    const behind = keys.filter((key) => saved[key]?.[0] !== id)
    if (!behind.length) return
    const first = behind.map((key) => [key, pinCurrentBlank(isWhole ? orders.of(key) : (saved[key] ?? []), id)])
    syncSessionOrders({ ...(isWhole && orders.all()), ...Object.fromEntries(first) })
  })
  const newId = sessions.phase === 'ready' && orderBy === 'manual' ? blankId : undefined
  const newKey = useMemo(() => newId && owningGroupKey(items, newId), [items, newId])
  // What is about to be written stands first in the user's own order too, and stays there once it is written.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stands in another list once the workspaces are known.
  useEffect(() => {
    if (newId === undefined) return
    let isWaiting = true
    const settle = () => {
      if (isWaiting) putFirst(newId)
      isWaiting = false
    }
    // It is shown first: to save the places of thousands takes a while.
    const waiting = requestIdleCallback(settle, { timeout: 1000 })
    return () => {
      cancelIdleCallback(waiting)
      settle()
    }
  }, [newId, newKey, isWhole])
  return orders
}
