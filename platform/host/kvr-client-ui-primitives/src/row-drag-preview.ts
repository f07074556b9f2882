import type { DragEvent } from 'react'
import { useEffect, useState } from 'react'

interface RowDragPreview {
  /** Draws the row of this event beside the pointer. */
  start(event: DragEvent<HTMLElement>): void
  /** Answers whether there was a drag to end. */
  clear(): boolean
}

/**
 * The picture of a row that is being dragged: a copy of it with the given class. The named style
 * variables, which the copy would no longer inherit, keep the values that they have in the row.
 */
export function useRowDragPreview(className: string, properties: readonly string[]): RowDragPreview {
  const [preview] = useState(() => {
    let copy: HTMLElement | undefined
    return {
      start(row: HTMLElement, event: DragEvent, className: string, properties: readonly string[]) {
        copy?.remove()
        copy = row.cloneNode(true) as HTMLElement
        copy.classList.add(...className.split(' ').filter(Boolean))
        copy.inert = true
        const style = getComputedStyle(row)
        for (const name of properties) copy.style.setProperty(name, style.getPropertyValue(name))
        const { left, top, width } = row.getBoundingClientRect()
        // The browser takes its picture of what is on the page, if out of sight.
        Object.assign(copy.style, { position: 'fixed', top: '-1000px', left: '0', width: `${width}px` })
        document.body.append(copy)
        event.dataTransfer.setDragImage(copy, event.clientX - left, event.clientY - top)
      },
      clear() {
        const active = copy !== undefined
        copy?.remove()
        copy = undefined
        return active
      },
    }
  })
  useEffect(() => () => void preview.clear(), [preview])
  return {
    start: (event) => preview.start(event.currentTarget, event, className, properties),
    clear: preview.clear,
  }
}
