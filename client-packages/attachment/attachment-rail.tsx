/*
 * Draws items in one sideways-scrolling row, with a button at each end beyond which something is
 * out of sight. A single measurement of the list decides on both buttons; it runs when the number
 * of items changes, on scroll and on resize. The buttons and the wheel only move the list, and the
 * scroll event that follows brings the buttons up to date.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import ChevronLeft from 'lucide-react/icons/chevron-left'
import ChevronRight from 'lucide-react/icons/chevron-right'
import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'

interface AttachmentRailProps<Item> {
  items: readonly Item[]
  labels: ReturnType<typeof attachmentRailLabels>
  draw: (item: Item) => ReactNode
}

export function attachmentRailLabels(t: Translate<ConversationTexts>) {
  return {
    group: t('attachment.pending'),
    scrollLeft: t('attachment.scrollLeft'),
    scrollRight: t('attachment.scrollRight'),
  }
}

/** One row, however many there are. The newest comes into view. */
export function AttachmentRail<Item extends { id: string }>({ items, labels, draw }: AttachmentRailProps<Item>) {
  const list = useRef<HTMLUListElement>(null)
  // Starts at the first count, so a row that mounts with items stays at its beginning.
  const counted = useRef(items.length)
  const [hidden, setHidden] = useState({ left: false, right: false })

  const measure = useCallback(() => {
    const { scrollLeft, scrollWidth, clientWidth } = list.current!
    // One pixel of slack absorbs fractional scroll positions. With 900 px of content in 400 px,
    // the right button goes once `scrollLeft` reaches 499.
    const left = scrollLeft > 1
    const right = scrollLeft < scrollWidth - clientWidth - 1
    // Handing back the same object lets React skip the render, as most scroll events change
    // neither side.
    setHidden((before) => (before.left === left && before.right === right ? before : { left, right }))
  }, [])

  useLayoutEffect(() => {
    // Only growth moves the row; a removal leaves it in place. This must come before `measure`,
    // which reads the new position.
    if (items.length > counted.current) list.current!.scrollLeft = list.current!.scrollWidth
    counted.current = items.length
    measure()
  }, [items.length, measure])

  useEffect(() => {
    const element = list.current!
    const observer = globalThis.ResizeObserver && new ResizeObserver(measure)
    observer?.observe(element)
    // React's own listeners may not keep the page behind from scrolling.
    element.addEventListener('wheel', scrollSideways, { passive: false })
    return () => {
      observer?.disconnect()
      element.removeEventListener('wheel', scrollSideways)
    }
  }, [measure])

  // A list 400 px wide turns by 336, so 64 px of the old view stay visible; a narrow one still
  // moves 200.
  const turn = (direction: 1 | -1) => {
    const { clientWidth } = list.current!
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    list.current!.scrollBy({
      left: direction * Math.max(clientWidth - 64, 200),
      behavior: isCalm ? 'instant' : 'smooth',
    })
  }

  return (
    <div className="kvrAttachmentRail">
      {hidden.left && (
        <button type="button" data-side="left" aria-label={labels.scrollLeft} onClick={() => turn(-1)}>
          <ChevronLeft size={14} aria-hidden />
        </button>
      )}
      <ul ref={list} aria-label={labels.group} onScroll={measure}>
        {items.map((item) => (
          <li key={item.id}>{draw(item)}</li>
        ))}
      </ul>
      {hidden.right && (
        <button type="button" data-side="right" aria-label={labels.scrollRight} onClick={() => turn(1)}>
          <ChevronRight size={14} aria-hidden />
        </button>
      )}
    </div>
  )
}

const LINE_PX = 16
/** One notch of a wheel moves no further. */
const NOTCH_PX = 60

function scrollSideways(event: WheelEvent): void {
  const { deltaX, deltaY, deltaMode } = event
  // What moves sideways by itself does so without help.
  if (!deltaY) return
  event.preventDefault()
  const element = event.currentTarget as HTMLElement
  // Turns the delta into pixels. Pixel mode is not in the table and falls through to 1.
  const unit =
    { [WheelEvent.DOM_DELTA_LINE]: LINE_PX, [WheelEvent.DOM_DELTA_PAGE]: element.clientWidth }[deltaMode] ?? 1
  // Three lines down give 48 px, and 200 px are cut to 60. A sideways delta keeps its full size
  // and sign.
  const left = deltaX ? deltaX * unit : Math.sign(deltaY) * Math.min(Math.abs(deltaY) * unit, NOTCH_PX)
  element.scrollBy({ left, behavior: 'instant' })
}
