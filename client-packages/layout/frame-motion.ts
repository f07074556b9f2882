import type { RefObject, TransitionEvent } from 'react'
import { useCallback, useEffect, useState } from 'react'
import type { FrameGeometry } from './columns.ts'

/** The longest that a change of the columns may glide. */
const SETTLED_MS = 600

interface Frame {
  frame: RefObject<HTMLElement | null>
  geometry: FrameGeometry
  rightbarTrack: boolean
  viewportWidth: number
}

/**
 * What of a change glides. Columns do when something opened or closed them, and follow at once when
 * the window changed its width; the drawer does when it opens and closes, not when it comes to be.
 */
export function useFrameMotion({ frame, geometry, rightbarTrack, viewportWidth }: Frame) {
  const { collapsed, centred, drawer } = geometry
  const now = { collapsed, centred, drawer, rightbarTrack, viewportWidth }
  const [last, setLast] = useState({ ...now, animating: false, drawerInstant: drawer && collapsed })
  if (Object.entries(now).some(([name, value]) => last[name as keyof typeof now] !== value)) {
    const still = last.viewportWidth === viewportWidth && last.drawer === drawer
    setLast({ ...now, animating: still, drawerInstant: drawer && collapsed && !(still && !last.collapsed) })
  }

  const settle = useCallback(() => setLast((state) => ({ ...state, animating: false })), [])
  useEffect(() => {
    if (!last.animating) return
    const timer = setTimeout(settle, SETTLED_MS)
    return () => clearTimeout(timer)
  }, [last, settle])

  const onTransitionEnd = ({ target, propertyName }: TransitionEvent) => {
    if (target === frame.current && propertyName === 'grid-template-columns') settle()
  }
  return { animating: last.animating, drawerInstant: last.drawerInstant, onTransitionEnd }
}
