/*
 * Keeps a scroller at its end while its content grows, until the reader scrolls up. The ref
 * `following` decides whether growth moves the view; the state `atEnd` only tells the caller. Both
 * elements must be mounted when the layout effect runs.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from 'react'

/** Stays at the end while the reader is there, and leaves everyone else alone. */
export function useFollowing(scroller: RefObject<HTMLElement | null>, content: RefObject<HTMLElement | null>) {
  const following = useRef(true)
  const [atEnd, setAtEnd] = useState(true)
  // Kept in state so that callers get the same function on every render.
  const [follow] = useState(() => () => {
    following.current = true
    setAtEnd(true)
    const element = scroller.current!
    element.scrollTop = element.scrollHeight
  })

  useLayoutEffect(() => {
    const element = scroller.current!
    let top = element.scrollTop
    const onScroll = () => {
      const distance = element.scrollHeight - element.clientHeight - element.scrollTop
      // Only a move upwards stops the following: growing content adds distance too, but leaves
      // `scrollTop` where it was.
      if (distance < 4) following.current = true
      else if (element.scrollTop < top) following.current = false
      top = element.scrollTop
      setAtEnd(following.current || distance < element.clientHeight / 2)
    }
    const keepUp = () => {
      if (following.current) element.scrollTop = element.scrollHeight
    }
    keepUp()
    const observer = new ResizeObserver(keepUp)
    observer.observe(element)
    observer.observe(content.current!)
    element.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', onScroll)
    }
  }, [scroller, content])
  return { atEnd, follow }
}
