import { type ReactNode, startTransition, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

interface StretchProps {
  /** Drawn from the start; all others when somebody comes near. */
  atOnce: boolean
  /** About how high it will be. */
  height: number
  className: string
  /** What it says, for the browser's search until it is drawn. */
  text: () => string
  children: () => ReactNode
}

/**
 * A part of something long, of which only what has been seen is made of elements. The rest keeps its
 * room and its text: the browser finds that, has the part drawn and goes on to the place in it.
 */
export function Stretch({ atOnce, height, className, text, children }: StretchProps) {
  const place = useRef<HTMLDivElement>(null)
  const [seen, setSeen] = useState(atOnce)
  const [findable, setFindable] = useState(false)
  const isDrawn = atOnce || seen

  useLayoutEffect(() => {
    if (isDrawn) return
    const element = place.current!
    const draw = () => flushSync(() => setSeen(true))
    // React knows the attribute without this value only.
    element.setAttribute('hidden', 'until-found')
    element.addEventListener('beforematch', draw)
    const leave = whenNear(element, () => setSeen(true))
    const idle = requestIdleCallback(() => startTransition(() => setFindable(true)))
    return () => {
      cancelIdleCallback(idle)
      leave()
      element.removeEventListener('beforematch', draw)
      element.removeAttribute('hidden')
    }
  }, [isDrawn])

  return (
    <div
      ref={place}
      className={`kvr-stretch ${className}`}
      style={isDrawn ? { containIntrinsicHeight: `auto ${height}px` } : { height }}
    >
      {isDrawn ? children() : findable && text()}
    </div>
  )
}

const waiting = new WeakMap<Element, () => void>()
let observer: IntersectionObserver | undefined

function whenNear(element: Element, act: () => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      const near = entries.filter(({ isIntersecting }) => isIntersecting)
      // In this frame: whoever drags the scroll bar is there already.
      flushSync(() => {
        for (const { target } of near) waiting.get(target)?.()
      })
    },
    { scrollMargin: '1500px 0px' },
  )
  waiting.set(element, act)
  observer.observe(element)
  return () => observer!.unobserve(element)
}
