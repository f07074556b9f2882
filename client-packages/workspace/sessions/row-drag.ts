import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import { type DragEvent, useEffect, useState } from 'react'
import { pinCurrentBlank, type SessionNode } from '../model/session-model.ts'
import type { Folded } from '../model/task-runs.ts'

type Half = 'before' | 'after'

/** Where a dragged row would land: beside the row with this id. */
export interface DropTarget {
  id: string
  half: Half
}

interface SessionDrag {
  /** The list that the row is dragged in. */
  accountKey: string
  sessionId: string
  pinned: boolean
}

/** What a list gives to each of its conversations, so that they can be dragged among each other. */
export interface SessionRowDrag {
  start: () => void
  end: (event: DragEvent) => void
  hover: (half: Half) => void
  drop: (half: Half) => void
  /** Whether the row may take what is dragged at the moment. */
  active: boolean
  /** Where the row shows that it would. */
  marker?: Half
}

/** The one drag of a list. The drop or the drag's end, whichever takes it first, has it alone. */
export function useRowDrag<Dragged extends object>() {
  const [store] = useState(() => createSnapshotStore<(Dragged & { over?: DropTarget }) | null>(null))
  const drag = useStore(store)
  useNativeDragAcceptance(drag !== null)
  return {
    drag,
    start: (dragged: Dragged) => store.set(dragged),
    hover(over: DropTarget | undefined) {
      const current = store.getSnapshot()
      if (current && (current.over?.id !== over?.id || current.over?.half !== over?.half))
        store.set({ ...current, over })
    },
    take() {
      const current = store.getSnapshot()
      store.set(null)
      return current
    },
  }
}

/** Drags of conversations within a list; `commit` gets where one was dropped. */
export function useSessionDrag(commit: (drag: SessionDrag, target: DropTarget) => void) {
  const { drag, start, hover, take } = useRowDrag<SessionDrag>()
  const finish = (target?: DropTarget) => {
    const taken = take()
    const place = target ?? taken?.over
    if (taken && place && place.id !== taken.sessionId) commit(taken, place)
  }
  const handOff = (accountKey: string, { id, pinned, blank }: SessionNode): SessionRowDrag => {
    const isHere = drag?.accountKey === accountKey
    // Nothing stands above what is about to be written.
    const at = (half: Half): DropTarget => ({ id, half: blank ? 'after' : half })
    return {
      start: () => start({ accountKey, sessionId: id, pinned }),
      end: (event) => (wasTakenBack(event) ? void take() : finish()),
      hover: (half) => hover(at(half)),
      drop: (half) => finish(at(half)),
      active: isHere && drag.pinned === pinned,
      marker: isHere && drag.over?.id === id ? drag.over.half : undefined,
    }
  }
  return { drag, handOff }
}

/** The order of a list after a drop; nothing when the drop changes nothing or is not possible. */
export function sessionDragOrder(
  order: readonly string[],
  { sessions: rows, earlierRuns }: Folded,
  { sessionId, pinned }: Pick<SessionDrag, 'sessionId' | 'pinned'>,
  { id, half }: DropTarget,
): string[] | undefined {
  const [dragged, target] = [sessionId, id].map((wanted) => rows.find((row) => row.id === wanted))
  if (!dragged || !target || dragged === target || dragged.blank) return undefined
  if (dragged.pinned !== pinned || target.pinned !== pinned || !order.includes(sessionId)) return undefined

  const behind = half === 'after' ? 1 : 0
  const section = rows.filter((row) => row.pinned === pinned)
  const others = section.filter((row) => row !== dragged)
  if (others.indexOf(target) + behind === section.indexOf(dragged)) return undefined

  // What has no row of its own goes with the one that it stands behind.
  const shown = new Set(rows.map((row) => row.id))
  const withHidden = (head: string) => [head, ...(earlierRuns.get(head) ?? []).filter((run) => !shown.has(run))]
  const moved = withHidden(sessionId)
  const rest = order.filter((other) => !moved.includes(other))
  const place = rest.indexOf(behind ? withHidden(id).at(-1)! : id)
  if (place < 0) return undefined
  return pinCurrentBlank(rest.toSpliced(place + behind, 0, ...moved), rows.find(({ blank }) => blank)?.id)
}

/** Which half of its element the pointer is over. */
export function rowHalf({ clientY, currentTarget }: DragEvent<HTMLElement>): Half {
  const { top, height } = currentTarget.getBoundingClientRect()
  return clientY < top + height / 2 ? 'before' : 'after'
}

/** The user pressed Escape, or let go where nothing takes the row. */
export function wasTakenBack({ isTrusted, dataTransfer }: DragEvent): boolean {
  return isTrusted && dataTransfer.dropEffect === 'none'
}

/** While a row is dragged it may be let go anywhere on the page, which does nothing else with it. */
function useNativeDragAcceptance(active: boolean): void {
  useEffect(() => {
    if (!active) return
    const accept = (event: globalThis.DragEvent) => {
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'move'
    }
    const swallow = (event: Event) => event.preventDefault()
    document.addEventListener('dragover', accept)
    document.addEventListener('drop', swallow)
    return () => {
      document.removeEventListener('dragover', accept)
      document.removeEventListener('drop', swallow)
    }
  }, [active])
}
