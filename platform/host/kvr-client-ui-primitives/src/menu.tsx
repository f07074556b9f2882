import { clsx } from 'clsx'
import Check from 'lucide-react/icons/check'
import type { KeyboardEvent, ReactNode } from 'react'
import { useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { type Align, placeBeside, type Side } from './position.ts'
import { rememberFocus } from './remember-focus.ts'

export interface MenuItem {
  id: string
  label: ReactNode
  icon?: ReactNode
  /** The keys that do the same. */
  keys?: string
  /** Given at all, the item is one choice of several. */
  selected?: boolean
  disabled?: boolean
  danger?: boolean
  separatorBefore?: boolean
  /** Names the items from this one on. */
  heading?: string
}

/** An element to hang from, or a point of the window. */
export type MenuAnchor = HTMLElement | { x: number; y: number }

interface MenuProps {
  label?: string
  className?: string
  items: readonly MenuItem[]
  /** Stands below the items. Its buttons are reached like theirs. */
  children?: ReactNode
  /** Items that stay in sight at the end, however long the rest is. */
  footer?: readonly MenuItem[]
  anchor: MenuAnchor
  side?: Side
  align?: Align
  onSelect: (id: string) => void
  onClose: () => void
}

/** An open menu; render it only while it shows. Every way out of it ends in `onClose`. */
export function Menu(props: MenuProps) {
  const { anchor } = props
  const [point, setPoint] = useState<HTMLSpanElement | null>(null)
  if (anchor instanceof HTMLElement) return createPortal(<MenuList {...props} anchor={anchor} />, document.body)
  return createPortal(
    <>
      <span ref={setPoint} className="kvr-menu-point" style={{ left: anchor.x, top: anchor.y }} />
      {point && <MenuList {...props} anchor={point} />}
    </>,
    document.body,
  )
}

function MenuList({
  label,
  className,
  items,
  children,
  footer = [],
  anchor,
  side = 'bottom',
  align = 'start',
  onSelect,
  onClose,
}: MenuProps & { anchor: HTMLElement }) {
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const returnFocus = rememberFocus()
    const menu = list.current!
    const first = menu.querySelector<HTMLElement>('[aria-checked=true]') ?? menu.querySelector<HTMLElement>(ENABLED)
    ;(first ?? menu).focus({ preventScroll: true })
    return () => {
      // Whoever took the focus meanwhile, such as a dialog that the menu opened, keeps it.
      const free = menu.contains(document.activeElement) || document.activeElement === document.body
      if (free) returnFocus()
    }
  }, [])

  const actions = { onSelect, onClose }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a click beside the menu closes it; Escape does the same.
    <div
      className="kvr-menu-layer"
      onPointerDown={(event) => event.target === event.currentTarget && onClose()}
      onContextMenu={(event) => event.preventDefault()}
    >
      <div
        ref={list}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        className={clsx('kvr-menu', className)}
        style={placeBeside(anchor, side, align)}
        onKeyDown={(event) => moveByKey(event, onClose)}
      >
        {items.map((item) => (
          <Item key={item.id} item={item} {...actions} />
        ))}
        {children}
        {footer.length > 0 && (
          <div className="kvr-menu-footer">
            {footer.map((item) => (
              <Item key={item.id} item={item} {...actions} />
            ))}
          </div>
        )}
      </div>
    </div>
  )
}

function Item({ item, onSelect, onClose }: { item: MenuItem } & Pick<MenuProps, 'onSelect' | 'onClose'>) {
  return (
    <>
      {item.separatorBefore && <hr />}
      {item.heading && <div className="kvr-menu-heading">{item.heading}</div>}
      <button
        type="button"
        {...(item.selected === undefined
          ? { role: 'menuitem' }
          : { role: 'menuitemradio', 'aria-checked': item.selected })}
        data-danger={item.danger || undefined}
        disabled={item.disabled}
        tabIndex={-1}
        onPointerEnter={(event) => event.currentTarget.focus({ preventScroll: true })}
        onClick={() => {
          onClose()
          onSelect(item.id)
        }}
      >
        {item.icon}
        <span>{item.label}</span>
        {item.keys && <kbd>{item.keys}</kbd>}
        {item.selected && <Check size={14} aria-hidden />}
      </button>
    </>
  )
}

const ENABLED = 'button:not(:disabled)'

function moveByKey(event: KeyboardEvent<HTMLElement>, close: () => void): void {
  if (event.key === 'Escape' || event.key === 'Tab') {
    event.preventDefault()
    event.stopPropagation()
    close()
    return
  }
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(ENABLED)]
  const at = items.indexOf(document.activeElement as HTMLElement)
  const next = target(event.key, items, at)
  if (!next) return
  event.preventDefault()
  event.stopPropagation()
  next.focus()
}

function target(key: string, items: HTMLElement[], at: number): HTMLElement | undefined {
  if (key === 'ArrowDown') return items[(at + 1) % items.length]
  if (key === 'ArrowUp') return items.at(at <= 0 ? -1 : at - 1)
  if (key === 'Home') return items[0]
  if (key === 'End') return items.at(-1)
  if (key.length !== 1 || key === ' ') return undefined
  const following = [...items.slice(at + 1), ...items.slice(0, at + 1)]
  return following.find((item) => item.textContent?.toLowerCase().startsWith(key.toLowerCase()))
}
