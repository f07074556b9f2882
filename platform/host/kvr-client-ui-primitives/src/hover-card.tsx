import Check from 'lucide-react/icons/check'
import Copy from 'lucide-react/icons/copy'
import { createContext, type ReactNode, use, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { writeClipboard } from './clipboard.ts'
import { type Align, placeBeside, type Side } from './position.ts'

interface HoverCardProps {
  content: ReactNode
  /** Milliseconds of hovering before it shows. */
  delay?: number
  side?: Side
  align?: Align
  disabled?: boolean
  /** Offers to copy this text. */
  copy?: { text: string; label: string; copiedLabel: string }
  /** The one element that the card tells more about. */
  children: ReactNode
}

/** Long enough for the pointer to reach the card, or the next anchor of the group. */
const GRACE_MS = 200

/** Cards of which one is open at a time. The next one then opens without waiting. */
interface Group {
  disabled?: boolean
  close?: () => void
  closedAt: number
}

const GroupContext = createContext<Group | undefined>(undefined)

/** While `disabled`, none of its cards shows. */
export function HoverCardGroup({ disabled, children }: { disabled?: boolean; children: ReactNode }) {
  const [group] = useState<Group>(() => ({ closedAt: Number.NEGATIVE_INFINITY }))
  useLayoutEffect(() => {
    group.disabled = disabled
    if (disabled) group.close?.()
  }, [group, disabled])
  return <GroupContext value={group}>{children}</GroupContext>
}

/** Tells more about an element while the pointer or the keyboard's focus rests on it. */
export function HoverCard(props: HoverCardProps) {
  const { content, delay = 800, side = 'right', align = 'start', disabled, copy, children } = props
  const group = use(GroupContext)
  const wrapper = useRef<HTMLSpanElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isOver = useRef(false)
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const [hide] = useState(() => () => {
    clearTimeout(timer.current)
    setAnchor(null)
    if (group?.close !== hide) return
    group.close = undefined
    group.closedAt = performance.now()
  })

  const after = (milliseconds: number, work: () => void) => {
    clearTimeout(timer.current)
    timer.current = setTimeout(work, milliseconds)
  }
  const show = () => {
    if (group?.disabled) return
    if (group && group.close !== hide) {
      group.close?.()
      group.close = hide
    }
    setAnchor(wrapper.current?.firstElementChild as HTMLElement | null)
  }
  const followsAnother = () => group && (group.close || performance.now() - group.closedAt < GRACE_MS)
  useEffect(() => {
    if (disabled) hide()
  }, [disabled, hide])
  useEffect(() => hide, [hide])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches the element inside.
    <span
      ref={wrapper}
      className="kvr-tooltip-anchor"
      // A list can also move under a pointer that rests; whoever owns that looks elsewhere.
      onPointerMove={(event) => {
        if (isOver.current || event.pointerType === 'touch') return
        isOver.current = true
        after(followsAnother() ? 0 : delay, show)
      }}
      onPointerEnter={() => anchor && clearTimeout(timer.current)}
      onPointerLeave={() => {
        isOver.current = false
        after(GRACE_MS, hide)
      }}
      // Whoever presses the element is done with looking; the card itself can be pressed.
      onPointerDown={(event) => event.currentTarget.contains(event.target as Node) && hide()}
      onFocus={(event) => event.target.matches(':focus-visible') && after(delay, show)}
      onBlur={hide}
      onKeyDown={(event) => event.key === 'Escape' && hide()}
    >
      {children}
      {anchor &&
        !disabled &&
        createPortal(
          <div role="note" className="kvr-hover-card" style={placeBeside(anchor, side, align)}>
            <div>{content}</div>
            {copy && <CopyText {...copy} />}
          </div>,
          document.body,
        )}
    </span>
  )
}

function CopyText({ text, label, copiedLabel }: { text: string; label: string; copiedLabel: string }) {
  const [copied, setCopied] = useState(false)
  return (
    <button
      type="button"
      className="kvr-icon-button"
      aria-label={copied ? copiedLabel : label}
      title={copied ? copiedLabel : label}
      // The focus stays where it is: with it the card would go.
      onMouseDown={(event) => event.preventDefault()}
      onClick={async () => setCopied(await writeClipboard(text))}
    >
      {copied ? <Check size={14} aria-hidden /> : <Copy size={14} aria-hidden />}
    </button>
  )
}
