import type { ReactNode } from 'react'
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { placeBeside, type Side } from './position.ts'

export interface ToastAction {
  label: string
  onClick: () => void
  /** Read before the label, such as " or ". */
  prefix?: string
}

interface ToastProps {
  text: ReactNode
  look?: 'plain' | 'success' | 'error'
  icon?: ReactNode
  actions?: readonly ToastAction[]
  holdMs?: number
  /** Shown beside this element in place of the window's top. */
  anchor?: HTMLElement | null
  side?: Side
  onDone: () => void
}

/** A notice that leaves by itself, though never while the pointer or the focus is on it. */
export function Toast({
  text,
  look = 'plain',
  icon,
  actions,
  holdMs = 4000,
  anchor,
  side = 'top',
  onDone,
}: ToastProps) {
  const [held, setHeld] = useState(false)
  const done = useEffectEvent(onDone)
  useEffect(() => {
    if (held) return
    const timer = setTimeout(() => done(), holdMs)
    return () => clearTimeout(timer)
  }, [held, holdMs])

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: hovering only keeps it readable.
    <div
      className="kvr-toast"
      data-look={look}
      role={look === 'error' ? 'alert' : 'status'}
      style={anchor ? placeBeside(anchor, side, 'center') : undefined}
      data-anchored={anchor ? '' : undefined}
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onBlur={() => setHeld(false)}
    >
      {icon}
      <span>
        {text}
        {actions?.map(({ label, onClick, prefix }) => (
          <span key={label}>
            {prefix}
            <button type="button" onClick={onClick}>
              {label}
            </button>
          </span>
        ))}
      </span>
    </div>,
    document.body,
  )
}
