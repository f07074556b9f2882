import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

/** A place in a conversation: so far below the top of this child of its content. */
interface Place {
  child: number
  below: number
}

/** Where readers were when they left, by what they had before them. */
const places = new Map<string, Place>()

/**
 * Stays at the end while the reader is there, and leaves everyone else alone. Whoever comes back finds his place,
 * unless `news` is not what it was.
 */
export function useFollowing(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  news: string,
) {
  const [place] = useState(() => places.get(news))
  const following = useRef(!place)
  const [atEnd, setAtEnd] = useState(!place)
  const [follow] = useState(() => () => {
    following.current = true
    setAtEnd(true)
    const element = scroller.current!
    element.scrollTop = element.scrollHeight
  })
  const [leaveEnd] = useState(() => () => {
    following.current = false
  })
  const leave = useEffectEvent((left: Place | undefined) => {
    if (left) places.set(news, left)
    else places.delete(news)
  })

  useLayoutEffect(() => {
    const element = scroller.current!
    const { children } = content.current!
    const topOf = (child: Element | undefined) =>
      (child?.getBoundingClientRect().top ?? 0) - element.getBoundingClientRect().top
    let held = place
    let top = element.scrollTop
    let selects = hasSelection(element)
    const distance = () => element.scrollHeight - element.clientHeight - element.scrollTop
    const tell = () => setAtEnd(following.current || distance() < element.clientHeight / 2)
    const onScroll = () => {
      const moved = element.scrollTop !== top
      // Its own way to the end is told late, when the reader may have begun to select something there.
      if (distance() < 4) following.current ||= moved || !selects
      else if (element.scrollTop < top) following.current = false
      if (moved) held = undefined
      top = element.scrollTop
      tell()
    }
    /** Text would slip away from under the pointer that is selecting it. */
    const onSelect = () => {
      if (selects === hasSelection(element)) return
      selects = !selects
      following.current = !selects && (following.current || distance() < 4)
    }
    const keepUp = () => {
      if (following.current) element.scrollTop = element.scrollHeight
      // Until the reader moves: what is drawn there has another height than what stood for it.
      else if (held) element.scrollTop += topOf(children[held.child]) + held.below
      // What became shorter has moved it too, and would look like a reader on his way up.
      top = element.scrollTop
      tell()
    }
    keepUp()
    const observer = new ResizeObserver(keepUp)
    observer.observe(element)
    observer.observe(content.current!)
    element.addEventListener('scroll', onScroll, { passive: true })
    document.addEventListener('selectionchange', onSelect)
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', onScroll)
      document.removeEventListener('selectionchange', onSelect)
      const tops = Array.from(children, topOf)
      const child = tops.findLastIndex((top) => top <= 0)
      leave(following.current || child < 0 ? undefined : { child, below: -tops[child]! })
    }
  }, [scroller, content, place])
  return { atEnd, follow, leaveEnd }
}

function hasSelection(element: HTMLElement): boolean {
  const selection = getSelection()
  return selection !== null && !selection.isCollapsed && element.contains(selection.anchorNode)
}
