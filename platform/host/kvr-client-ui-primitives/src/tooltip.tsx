import type { ReactNode } from 'react'
import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { type Align, placeBeside, type Side } from './position.ts'

interface TooltipProps {
  label: ReactNode
  /** The keys that do the same, shown after the label. */
  keys?: string
  side?: Side
  align?: Align
  /** Milliseconds of hovering before it shows; under the keyboard's focus it shows at once. */
  delay?: number
  /** Shows it on a click too, for an element that has nothing else to do. */
  byClick?: boolean
  disabled?: boolean
  children: ReactNode
}

/** Explains the one element that it wraps. The element keeps its own accessible name. */
export function Tooltip({
  label,
  keys,
  side = 'bottom',
  align = 'center',
  delay = 500,
  byClick,
  disabled,
  children,
}: TooltipProps) {
  const wrapper = useRef<HTMLSpanElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)

  const show = () => setAnchor(wrapper.current?.firstElementChild as HTMLElement | null)
  const hide = () => {
    clearTimeout(timer.current)
    setAnchor(null)
  }
  useEffect(() => () => clearTimeout(timer.current), [])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches the control inside.
    <span
      ref={wrapper}
      className="kvr-tooltip-anchor"
      onPointerEnter={(event) => {
        if (event.pointerType === 'touch') return
        clearTimeout(timer.current)
        timer.current = setTimeout(show, delay)
      }}
      onPointerLeave={hide}
      onPointerDown={hide}
      onClick={byClick ? show : undefined}
      onFocus={(event) => event.target.matches(':focus-visible') && show()}
      onBlur={hide}
      onKeyDown={(event) => event.key === 'Escape' && hide()}
    >
      {children}
      {anchor &&
        !disabled &&
        createPortal(
          <div role="tooltip" className="kvr-tooltip" style={placeBeside(anchor, side, align)}>
            {label}
            {keys && <kbd>{keys}</kbd>}
          </div>,
          document.body,
        )}
    </span>
  )
}
