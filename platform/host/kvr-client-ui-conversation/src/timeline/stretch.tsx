import { type ReactNode, startTransition, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

interface StretchProps {
  /** Always drawn; all others while somebody is near. */
  atOnce: boolean
  /** About how high it will be. */
  height: number
  /** How much room it may keep while it is not drawn. */
  mostRoom?: number
  className: string
  /** What it says, for the browser's search until it is drawn. */
  text: () => string
  children: () => ReactNode
}

/**
 * A part of something long, of which only what is near is made of elements. The rest keeps its room and its
 * text: the browser finds that, has the part drawn and goes on to the place in it.
 */
export function Stretch({ atOnce, height, mostRoom = Infinity, className, text, children }: StretchProps) {
  const place = useRef<HTMLDivElement>(null)
  /** As high as it was when it was drawn. */
  const [room, setRoom] = useState(height)
  const [near, setNear] = useState(atOnce)
  const [findable, setFindable] = useState(false)
  const isDrawn = atOnce || near

  useLayoutEffect(() => {
    if (atOnce) return
    const element = place.current!
    return watch(element, (isNear) => {
      if (!isNear && isInUse(element)) return
      if (!isNear) setRoom(element.offsetHeight)
      setNear(isNear)
    })
  }, [atOnce])
  useLayoutEffect(() => {
    if (isDrawn) return
    const element = place.current!
    const draw = () => flushSync(() => setNear(true))
    // React knows the attribute without this value only.
    element.setAttribute('hidden', 'until-found')
    element.addEventListener('beforematch', draw)
    const idle = requestIdleCallback(() => startTransition(() => setFindable(true)))
    return () => {
      cancelIdleCallback(idle)
      element.removeEventListener('beforematch', draw)
      element.removeAttribute('hidden')
    }
  }, [isDrawn])

  return (
    <div
      ref={place}
      className={`kvr-stretch ${className}`}
      style={isDrawn ? { containIntrinsicHeight: `auto ${room}px` } : { height: Math.min(room, mostRoom) }}
    >
      {isDrawn ? children() : findable && text()}
    </div>
  )
}

/** Whether the reader would miss something: what he has opened there or selected, or where the keyboard is. */
function isInUse(element: Element): boolean {
  const selection = getSelection()
  const isSelected = selection?.type === 'Range' && selection.getRangeAt(0).intersectsNode(element)
  const isOpen = element.querySelector('details[open], [aria-expanded=true]')
  return Boolean(isSelected || isOpen || element.contains(document.activeElement))
}

const watched = new WeakMap<Element, (isNear: boolean) => void>()
const observers = new WeakMap<Element, IntersectionObserver>()

/** Tells whenever the element comes near the part in sight, and when it is left behind. */
function watch(element: Element, tell: (isNear: boolean) => void): () => void {
  // By name: with `scrollMargin` browsers tell of what the wheel brings near only when it is in sight, and the text jumps.
  const root = element.closest('.kvr-timeline-scroller') ?? document.body
  const observer =
    observers.get(root) ??
    new IntersectionObserver(
      (entries) => {
        // In this frame: whoever drags the scroll bar is there already.
        flushSync(() => {
          for (const { target, isIntersecting } of entries) watched.get(target)?.(isIntersecting)
        })
      },
      { root, rootMargin: '1500px 0px' },
    )
  observers.set(root, observer)
  watched.set(element, tell)
  observer.observe(element)
  return () => observer.unobserve(element)
}
