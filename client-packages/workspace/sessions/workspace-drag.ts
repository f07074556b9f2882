/*
 * Lets workspace rows be reordered by dragging. handOff starts and ends the drag of one row,
 * targetOf turns each dragover into a place to remember or a refusal, and markerOf shows the
 * remembered place as a class on its row. These share the one drag held by useRowDrag. A drop or
 * the end of the drag takes it out through take, and finish then asks for the move at most once.
 */
import type { DragEvent } from 'react'
import { browserStyles as styles } from '../kit/style-modules.ts'
import type { WorkspaceListItem } from '../model/session-model.ts'
import type { BrowserActions } from '../model/surfaces.ts'
import { type DropTarget, rowHalf, useRowDrag, wasTakenBack } from './row-drag.ts'
import { type Parents, workspaceDropAnchor } from './workspace-branches.ts'

/** Workspaces are dragged among those with the same parent, each taking the room of all that stands in it. */
export function useWorkspaceDrag(
  workspaces: readonly WorkspaceListItem[],
  parents: Parents,
  insertBefore: BrowserActions['insertWorkspaceBefore'],
) {
  const { drag, start, hover, take } = useRowDrag<{ workspaceId: string }>()
  const finish = (target?: DropTarget) => {
    const taken = take()
    // A drop brings its own place. The end of a drag brings none, so the place last hovered
    // counts.
    const place = target ?? taken?.over
    if (!taken || !place) return
    const { workspaceId } = taken
    // Keeps the order of the list. Two workspaces without a parent both give undefined here and so
    // are siblings.
    const siblings = workspaces
      .map((one) => one.workspaceId)
      .filter((id) => parents.get(id) === parents.get(workspaceId))
    const drop = workspaceDropAnchor(siblings, workspaceId, place)
    // Tests the wrapper and not the anchor in it, so an anchor that is undefined is still passed
    // on.
    if (drop)
      insertBefore(workspaceId, drop.anchor).catch((error) => console.warn('workspace reorder rejected:', error))
  }

  /** Answers where it would land, "refused" where it can't, and nothing where the group around decides. */
  const placeIn = (workspaceId: string | undefined, event: DragEvent<HTMLElement>) => {
    if (!drag) return undefined
    const parent = parents.get(workspaceId ?? '')
    const isSibling = workspaceId !== undefined && parent === parents.get(drag.workspaceId)
    // Without this the browser doesn't accept the element as a drop target.
    event.preventDefault()
    // The event goes on bubbling, so a target further out can answer for the row that stands in
    // it.
    if (!isSibling && parent !== undefined) return undefined
    event.stopPropagation()
    return isSibling ? { id: workspaceId, half: rowHalf(event) } : 'refused'
  }
  return {
    drag,
    markerOf(workspaceId: string | undefined) {
      if (!drag?.over || drag.over.id !== workspaceId) return undefined
      return drag.over.half === 'before' ? styles.workspaceDropBefore : styles.workspaceDropAfter
    },
    handOff: (workspaceId: string) => ({
      start: () => start({ workspaceId }),
      end: (event: DragEvent) => (wasTakenBack(event) ? void take() : finish()),
    }),
    targetOf: (workspaceId: string | undefined) => ({
      onDragOver(event: DragEvent<HTMLElement>) {
        const place = placeIn(workspaceId, event)
        if (!place) return
        event.dataTransfer.dropEffect = place === 'refused' ? 'none' : 'move'
        // A refusal also takes back the place hovered before, which finish would otherwise use at
        // the end of the drag.
        hover(place === 'refused' ? undefined : place)
      },
      onDrop(event: DragEvent<HTMLElement>) {
        const place = placeIn(workspaceId, event)
        // Ends the drag without asking for a move.
        if (place === 'refused') take()
        else if (place) finish(place)
      },
    }),
  }
}
