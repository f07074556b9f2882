import { type ReactNode, type RefObject, useCallback, useRef, useSyncExternalStore } from 'react'

/** The part of a long list that is worth drawing, in pixels from the list's top. */
interface SeenPart {
  top: number
  bottom: number
  /** Items that stay while they are out of sight: one that has the focus, is dragged or is about to be shown. */
  kept: ReadonlySet<string>
}

/** A part changes in steps of this size, and is at least half of one larger at either end. */
const STEP = 200

/** Follows what the window shows of a list, whatever scrolls around it. */
export function useSeenPart(list: RefObject<HTMLElement | null>, kept: ReadonlySet<string>): SeenPart {
  const isPlaced = useRef(false)
  const offset = () => (isPlaced.current && list.current?.getBoundingClientRect().top) || 0
  const follow = useCallback(
    (listener: () => void) => {
      // Asked earlier, the browser would lay out a page that is still being made, and then again for its first picture.
      const frame = requestAnimationFrame(() => {
        isPlaced.current = true
        listener()
      })
      const end = followScrolling(list, listener)
      return () => {
        cancelAnimationFrame(frame)
        end()
      }
    },
    [list],
  )
  const first = useSyncExternalStore(follow, () => Math.floor(-offset() / STEP - 0.5))
  const last = useSyncExternalStore(follow, () => Math.ceil((innerHeight - offset()) / STEP + 0.5))
  return { top: first * STEP, bottom: last * STEP, kept }
}

function followScrolling(list: RefObject<HTMLElement | null>, listener: () => void): () => void {
  const ended = new AbortController()
  const options = { capture: true, passive: true, signal: ended.signal }
  const scrolled = ({ target }: Event) => {
    // An answer that grows beside the list scrolls too, many times a second.
    if (!(target instanceof Element) || target.contains(list.current)) listener()
  }
  addEventListener('scroll', scrolled, options)
  addEventListener('resize', listener, options)
  return () => ended.abort()
}

interface SeenItemsProps<T> {
  items: readonly T[]
  keyOf: (item: T) => string
  heightOf: (item: T) => number
  /** Between two items. */
  gap: number
  /** Where the first item stands. */
  top?: number
  seen: SeenPart
  /** `index` counts all items, seen or not. */
  children: (item: T, top: number, index: number) => ReactNode
}

/** Draws the items of a grid that are seen, and leaves the room of the others empty. */
export function SeenItems<T>({ items, keyOf, heightOf, gap, top = 0, seen, children }: SeenItemsProps<T>) {
  const drawn: ReactNode[] = []
  let place = top
  let emptyFrom = top
  const leaveRoom = (end: number) => {
    const height = end - gap - emptyFrom
    if (height > 0) drawn.push(<div key={`above ${drawn.length}`} role="presentation" style={{ height }} />)
  }
  for (const [index, item] of items.entries()) {
    const end = place + heightOf(item) + gap
    if ((place < seen.bottom && end > seen.top) || seen.kept.has(keyOf(item))) {
      leaveRoom(place)
      drawn.push(children(item, place, index))
      emptyFrom = end
    }
    place = end
  }
  leaveRoom(place)
  return drawn
}
