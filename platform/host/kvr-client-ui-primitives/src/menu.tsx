import { clsx } from 'clsx'
import Check from 'lucide-react/icons/check'
import type { AriaAttributes, KeyboardEvent, ReactNode } from 'react'
import { Fragment, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { ITEM_HEIGHT, useDrawnItems } from './drawn-items.ts'
import { type Align, placeBeside, type Side } from './position.ts'
import { rememberFocus } from './remember-focus.ts'

export interface MenuItem {
  id: string
  label: ReactNode
  /** What typing finds the item by, where the label is more than text. */
  text?: string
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
  const { isLong, indexes, elementOf, listeners } = useDrawnItems(list, items)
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
    const others = event.currentTarget.querySelectorAll<HTMLElement>(`${ENABLED}:not([data-index])`)
    const stops = [...items.keys().filter((index) => !items[index]!.disabled), ...others]
    const active = document.activeElement as HTMLElement
    const at = stops.indexOf(active.dataset.index ? Number(active.dataset.index) : active)
    const text = (stop: number | HTMLElement) => {
      if (typeof stop !== 'number') return stop.textContent
      const { label, text = label } = items[stop]!
      return String(text)
    }
    const word = wordOf(event)
    const next = word ? named(word, stops, at, text) : target(event.key, stops, at)
    // A blank within a name chooses nothing, whether there is such a name or not.
    if (next === undefined && !word) return
    event.preventDefault()
    event.stopPropagation()
    const element = typeof next === 'number' ? elementOf(next) : next
    element?.focus()
  }

  const actions = { onSelect, onClose }
  const draw = (index: number, place: number) => (
    <Fragment key={items[index]!.id}>
      <Room from={indexes[place - 1]} to={index} />
      <Item
        item={items[index]!}
        index={index}
        aria-posinset={isLong ? index + 1 : undefined}
        aria-setsize={isLong ? items.length : undefined}
        {...actions}
      />
    </Fragment>
  )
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
        data-long={isLong || undefined}
        onKeyDown={moveByKey}
        {...listeners}
      >
        {groupsOf(items, indexes).map(({ heading, first, members }) =>
          heading ? (
            // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form.
            <div key={heading} role="group" aria-label={heading}>
              {members.map((index, place) => draw(index, first + place))}
            </div>
          ) : (
            members.map((index, place) => draw(index, first + place))
          ),
        )}
        <Room from={indexes.at(-1)} to={items.length} />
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

/** What is drawn, by the headings above it. `first` is the place of a group's first item. */
function groupsOf(items: readonly MenuItem[], indexes: readonly number[]) {
  const groups: { heading?: string; first: number; members: number[] }[] = [{ first: 0, members: [] }]
  for (const [place, index] of indexes.entries()) {
    const { heading } = items[index]!
    if (heading) groups.push({ heading, first: place, members: [] })
    groups.at(-1)!.members.push(index)
  }
  return groups
}

/** Of the items between two others, which are not drawn. */
function Room({ from = -1, to }: { from?: number; to: number }) {
  const count = to - from - 1
  return count > 0 && <div role="presentation" style={{ height: count * ITEM_HEIGHT }} />
}

interface ItemProps extends Pick<MenuProps, 'onSelect' | 'onClose'>, AriaAttributes {
  item: MenuItem
  index?: number
}

function Item({ item, index, onSelect, onClose, ...position }: ItemProps) {
  return (
    <>
      {item.separatorBefore && <hr />}
      {item.heading && <div className="kvr-menu-heading">{item.heading}</div>}
      <button
        type="button"
        data-index={index}
        {...position}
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

function target<Stop>(key: string, stops: readonly Stop[], at: number): Stop | undefined {
  if (key === 'ArrowDown') return stops[(at + 1) % stops.length]
  if (key === 'ArrowUp') return stops.at(at <= 0 ? -1 : at - 1)
  if (key === 'Home') return stops[0]
  if (key === 'End') return stops.at(-1)
  return undefined
}

/** One letter again and again goes through the names that begin with it. Some are known by their end: "maker/model". */
function named<Stop>(word: string, stops: readonly Stop[], at: number, text: (stop: Stop) => string): Stop | undefined {
  const letter = word[0]!
  const isLetter = word === letter.repeat(word.length)
  const from = Math.max(0, isLetter ? at + 1 : at)
  const following = [...stops.slice(from), ...stops.slice(0, from)]
  const name = (stop: Stop) => text(stop).toLowerCase()
  if (isLetter) return following.find((stop) => name(stop).startsWith(letter))
  return following.find((stop) => name(stop).startsWith(word)) ?? following.find((stop) => name(stop).includes(word))
}
