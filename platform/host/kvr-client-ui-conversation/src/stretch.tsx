import { type ReactNode, startTransition, useCallback, useEffect, useState } from 'react'

/** Parts that are drawn at once, from the end: that is where a conversation is read. */
const AT_ONCE = 2

/**
 * The first of `count` parts that is to be drawn. The earlier ones follow one by one while nothing else
 * is to be done, so that the browser finds and selects text everywhere.
 */
export function useFirstDrawn(count: number): number {
  const [first, setFirst] = useState(() => Math.max(0, count - AT_ONCE))
  useEffect(() => {
    if (first === 0) return
    const idle = requestIdleCallback(() => startTransition(() => setFirst(first - 1)))
    return () => cancelIdleCallback(idle)
  }, [first])
  return first
}

interface StretchProps {
  drawn: boolean
  /** About how high it will be. */
  height: number
  className: string
  children: () => ReactNode
}

/** A part of something long. Out of sight it is not laid out, and its room is kept before it is drawn. */
export function Stretch({ drawn, height, className, children }: StretchProps) {
  const [near, setNear] = useState(false)
  const hasContent = drawn || near
  const watch = useCallback((element: HTMLElement | null) => {
    const onChange = (event: Event) => {
      if (event.target === element && !(event as ContentVisibilityAutoStateChangeEvent).skipped) setNear(true)
    }
    element?.addEventListener('contentvisibilityautostatechange', onChange)
    return () => element?.removeEventListener('contentvisibilityautostatechange', onChange)
  }, [])
  return (
    <div
      ref={watch}
      className={`kvr-stretch ${className}`}
      style={{ containIntrinsicHeight: `auto ${height}px`, height: hasContent ? undefined : height }}
    >
      {hasContent && children()}
    </div>
  )
}
