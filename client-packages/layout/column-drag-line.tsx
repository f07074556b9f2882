/*
 * Turns a drag of a column's edge into new widths for `resize`. The drag lives in a ref from the
 * press until `end`, only the pointer that began it is followed, and its moves are gathered into
 * one call for each animation frame.
 */
import type { PointerEvent } from 'react'
import { useEffect, useRef, useState } from 'react'

interface ColumnDragLineProps {
  side: 'sidebar' | 'rightbar'
  /** Where the edge is. */
  at: number
  /** How wide the column is. */
  width: number
  resize: (width: number) => void
  hold: (dragging: boolean) => void
}

interface Drag {
  pointer: number
  from: number
  to: number
  width: number
  frame?: number
}

/** The edge of a column, for the pointer. */
export function ColumnDragLine({ side, at, width, resize, hold }: ColumnDragLineProps) {
  const handle = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag>(undefined)
  const [dragging, setDragging] = useState(false)

  const held = ({ pointerId }: PointerEvent) => (drag.current?.pointer === pointerId ? drag.current : undefined)
  const follow = (current: Drag) => {
    const distance = current.to - current.from
    // Measured from the start of the drag, not from the last step, so limits applied by `resize`
    // add up to no drift. The right bar grows leftwards: 585 wide and moved by 85, it becomes 500.
    resize(current.width + (side === 'sidebar' ? distance : -distance))
  }
  const end = () => {
    const { current } = drag
    if (!current) return
    // Cleared first, so that the loss of capture caused below finds no drag and does not end it
    // twice.
    drag.current = undefined
    if (current.frame !== undefined) cancelAnimationFrame(current.frame)
    if (handle.current?.hasPointerCapture(current.pointer)) handle.current.releasePointerCapture(current.pointer)
    setDragging(false)
    hold(false)
  }
  const leave = useRef(end)
  // Renewed at each drawing, so the cleanup on unmount calls the latest `end`.
  leave.current = end
  useEffect(() => () => leave.current(), [])

  return (
    <div
      ref={handle}
      className="kvr-frame-handle"
      data-side={side}
      data-dragging={dragging || undefined}
      style={{ left: at }}
      aria-hidden
      onPointerDown={(event) => {
        if (event.button !== 0 || drag.current) return
        event.currentTarget.setPointerCapture(event.pointerId)
        drag.current = { pointer: event.pointerId, from: event.clientX, to: event.clientX, width }
        setDragging(true)
        hold(true)
      }}
      onPointerMove={(event) => {
        const current = held(event)
        if (!current) return
        current.to = event.clientX
        current.frame ??= requestAnimationFrame(() => {
          current.frame = undefined
          follow(current)
        })
      }}
      onPointerUp={(event) => {
        const current = held(event)
        if (!current) return
        current.to = event.clientX
        // Applied at once, since `end` cancels the waiting frame and the last position would be
        // lost.
        follow(current)
        end()
      }}
      onPointerCancel={(event) => held(event) && end()}
      onLostPointerCapture={(event) => held(event) && end()}
    />
  )
}
