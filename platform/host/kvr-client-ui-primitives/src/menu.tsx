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
    if (first) menu.scrollTop = first.offsetTop - menu.clientHeight / 2
    return () => {
      // Whoever took the focus meanwhile, such as a dialog that the menu opened, keeps it.
      const free = menu.contains(document.activeElement) || document.activeElement === document.body
      if (free) returnFocus()
    }
  }, [])

  const typed = useRef({ word: '', until: 0 })
  /** What has been typed of an item's name, if the key is a letter of it. */
  const wordOf = ({ key, timeStamp, ctrlKey, altKey, metaKey }: KeyboardEvent) => {
    const before = timeStamp < typed.current.until ? typed.current.word : ''
    const isLetter = key.length === 1 && !ctrlKey && !altKey && !metaKey && (key !== ' ' || before !== '')
    // Shift belongs to a letter that is still to come.
    if (isLetter) typed.current = { word: before + key.toLowerCase(), until: timeStamp + WORD_PAUSE_MS }
    else if (key !== 'Shift') typed.current.until = 0
    return isLetter ? typed.current.word : ''
  }
  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape' || event.key === 'Tab') {
      event.preventDefault()
      event.stopPropagation()
      onClose()
      return
    }
    const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(ENABLED)]
    const at = stops.indexOf(document.activeElement as HTMLElement)
    const word = wordOf(event)
    const next = word ? named(word, stops, at) : target(event.key, stops, at)
    // A blank within a name chooses nothing, whether there is such a name or not.
    if (next === undefined && !word) return
    event.preventDefault()
    event.stopPropagation()
    next?.focus()
  }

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
        onKeyDown={moveByKey}
      >
        {groupsOf(items).map(({ heading, members }) => {
          const drawn = members.map((item) => <Item key={item.id} item={item} {...actions} />)
          return heading ? (
            // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form.
            <div key={heading} role="group" aria-label={heading}>
              {drawn}
            </div>
          ) : (
            drawn
          )
        })}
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

/** The items by the headings above them. */
function groupsOf(items: readonly MenuItem[]) {
  const groups: { heading?: string; members: MenuItem[] }[] = [{ members: [] }]
  for (const item of items) {
    if (item.heading) groups.push({ heading: item.heading, members: [] })
    groups.at(-1)!.members.push(item)
  }
  return groups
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
        // Not as it enters: a list that scrolls by keys would leave the focus below a pointer that rests.
        onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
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

/** Letters that follow each other sooner are one word. */
const WORD_PAUSE_MS = 1000

function target(key: string, stops: readonly HTMLElement[], at: number): HTMLElement | undefined {
  if (key === 'ArrowDown') return stops[(at + 1) % stops.length]
  if (key === 'ArrowUp') return stops.at(at <= 0 ? -1 : at - 1)
  if (key === 'Home') return stops[0]
  if (key === 'End') return stops.at(-1)
  return undefined
}

/** One letter again and again goes through the names that begin with it. Some are known by their end: "maker/model". */
function named(word: string, stops: readonly HTMLElement[], at: number): HTMLElement | undefined {
  const letter = word[0]!
  const isLetter = word === letter.repeat(word.length)
  const from = Math.max(0, isLetter ? at + 1 : at)
  const following = [...stops.slice(from), ...stops.slice(0, from)]
  const name = (stop: HTMLElement) => stop.textContent.toLowerCase()
  if (isLetter) return following.find((stop) => name(stop).startsWith(letter))
  return following.find((stop) => name(stop).startsWith(word)) ?? following.find((stop) => name(stop).includes(word))
}
