/*
 * Gives the sidebar header a search button that widens into a field, and decides when that field
 * takes the keyboard. useSearchBox holds the open state and the two refs; SearchBox draws from
 * that state and attaches the refs, without which the hook has nothing to focus. A request comes
 * in as a changed searchRequest: state is adjusted while rendering, then effects move the focus,
 * after the slide if the sidebar was narrow. The text itself lives with the caller.
 */
import type { ShortcutRow, Translate } from '@kestrove-ai/kvr-client'
import { Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import Search from 'lucide-react/icons/search'
import X from 'lucide-react/icons/x'
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { browserStyles as styles } from '../kit/style-modules.ts'
import type { Texts } from '../texts/en.ts'

/** What the sidebar takes to its full width. */
const EXPAND_SLIDE_MS = 300

interface SearchRequests {
  wide: boolean
  /** Rises with every request for the search. */
  searchRequest: number
  expandSidebar: () => void
  closeAddWorkspace: () => void
}

interface SearchBoxState {
  isExpanded: boolean
  /** The header's spacing glides: the box was opened or closed at full width. */
  hasMotion: boolean
  expand: (isExpanded: boolean) => void
  box: RefObject<HTMLDivElement | null>
  field: RefObject<HTMLInputElement | null>
}

/** Whether the search is open, and who brings the keyboard to it. */
export function useSearchBox(props: SearchRequests & { hasQuery: boolean }): SearchBoxState {
  const { wide, searchRequest, expandSidebar, closeAddWorkspace, hasQuery } = props
  const box = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const [isExpanded, setExpanded] = useState(false)
  const [hasMotion, setMotion] = useState(false)
  const [isFocusPending, setFocusPending] = useState(false)
  // The last request taken into the state. It starts at 0, so a box mounted with searchRequest 3
  // opens at once, and one mounted with 0 stays closed.
  const [answered, setAnswered] = useState(0)
  const expand = (next: boolean) => {
    setExpanded(next)
    setMotion(wide)
  }
  // Set while rendering, so that React renders again before anything is painted. The check of
  // hasMotion ends the repetition.
  if (!wide && hasMotion) setMotion(false)
  if (searchRequest !== answered) {
    // Noted before anything else: the next render finds both numbers equal and does not come in
    // here again.
    setAnswered(searchRequest)
    if (searchRequest) {
      expand(true)
      if (!wide) setFocusPending(true)
    }
  }

  // An effect event sees the present width and callbacks, though the effect that calls it runs
  // only when searchRequest changes.
  const reach = useEffectEvent(() => {
    closeAddWorkspace()
    // Nothing inside an inert part can take focus, so a wide but inert sidebar is treated like a
    // narrow one: the focus is left pending.
    if (wide && !field.current?.closest('[inert]')) {
      field.current?.focus({ preventScroll: true })
      return
    }
    setFocusPending(true)
    expandSidebar()
  })
  useEffect(() => {
    if (searchRequest) reach()
  }, [searchRequest])
  // The wait starts once the sidebar is wide. If it narrows again within the 300 ms, the timer is
  // dropped but the pending focus is kept for the next widening.
  useEffect(() => {
    if (!wide || !isFocusPending) return
    const timer = setTimeout(() => {
      field.current?.focus({ preventScroll: true })
      setFocusPending(false)
    }, EXPAND_SLIDE_MS)
    return () => clearTimeout(timer)
  }, [wide, isFocusPending])

  // Stays false while a focus is pending, which keeps the effect below from focusing the field in
  // the middle of the slide.
  const isOpen = wide && isExpanded && !isFocusPending
  useEffect(() => {
    if (isOpen) field.current?.focus({ preventScroll: true })
  }, [isOpen])
  useEffect(() => {
    if (!isOpen) return
    // A click outside takes the keyboard from the field in any case, but closes the box only when
    // there is no query, so results in use stay.
    const leave = ({ target }: MouseEvent) => {
      if (box.current?.contains(target as Node)) return
      field.current?.blur()
      if (!hasQuery) {
        setExpanded(false)
        setMotion(true)
      }
    }
    // Listens in the capture phase, so a handler further down that stops the click cannot hide it
    // from here.
    document.addEventListener('click', leave, true)
    return () => document.removeEventListener('click', leave, true)
  }, [isOpen, hasQuery])
  return { isExpanded, hasMotion, expand, box, field }
}

interface SearchBoxProps {
  state: SearchBoxState
  text: string
  onType: (text: string) => void
  closeAddWorkspace: () => void
  requestSearch: () => void
  shortcut?: ShortcutRow
  t: Translate<Texts>
}

/** A button that opens to a field over the whole width of the header. */
export function SearchBox({ state, text, onType, closeAddWorkspace, requestSearch, shortcut, t }: SearchBoxProps) {
  const { isExpanded, expand, box, field } = state
  const close = () => {
    onType('')
    expand(false)
    // Left in the closed field, the keyboard would search unseen.
    box.current?.querySelector('button')?.focus({ preventScroll: true })
  }
  return (
    <div className={clsx(styles.searchSlot, isExpanded && styles.searchSlotExpanded)}>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button inside does the same. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: likewise. */}
      <div
        ref={box}
        className={clsx(styles.search, isExpanded && styles.searchExpanded)}
        onClick={() => {
          // A click on the search button bubbles up to here as well, after its own requestSearch.
          closeAddWorkspace()
          expand(true)
          field.current?.focus({ preventScroll: true })
        }}
      >
        <SearchButton
          shortcut={shortcut}
          size={isExpanded ? 11 : 14}
          isExpanded={isExpanded}
          onClick={requestSearch}
          t={t}
        />
        <input
          ref={field}
          className={styles.searchInput}
          value={text}
          maxLength={500}
          placeholder={t('search.placeholder')}
          aria-label={t('search.placeholder')}
          tabIndex={isExpanded ? 0 : -1}
          onChange={(event) => onType(event.target.value)}
          onKeyDown={(event) => {
            // While an input method is composing, Enter and Escape belong to it.
            if (event.nativeEvent.isComposing) return
            const [first] = document.querySelectorAll<HTMLElement>('[data-sidebar-list-area] [role=treeitem]')
            // With no row in the list, ArrowDown and Enter do nothing, yet are still used up.
            // Enter on blanks alone opens nothing.
            const act = { Escape: close, ArrowDown: () => first?.focus(), Enter: () => text.trim() && first?.click() }
            if (!Object.hasOwn(act, event.key)) return
            // Used up: the drawer in which this may stand is left open.
            event.preventDefault()
            act[event.key as keyof typeof act]()
          }}
        />
        {isExpanded && (
          <button
            type="button"
            className={styles.clearButton}
            aria-label={t('search.clear')}
            onClick={(event) => {
              // Otherwise the click would go on to the box, whose handler would open again what
              // was just closed.
              event.stopPropagation()
              close()
            }}
          >
            <X size={14} aria-hidden />
          </button>
        )}
      </div>
    </div>
  )
}

interface SearchButtonProps {
  shortcut?: ShortcutRow
  size: number
  /** Given where the button has a field beside it. */
  isExpanded?: boolean
  onClick: () => void
  t: Translate<Texts>
}

/**
 * Without isExpanded the button carries no aria-expanded and keeps its tooltip. With it, the
 * tooltip is off while the field is open.
 */
export function SearchButton({ shortcut, size, isExpanded, onClick, t }: SearchButtonProps) {
  return (
    <Tooltip label={t('search')} keys={shortcut?.keys} disabled={isExpanded}>
      <button
        type="button"
        className={styles.searchButton}
        aria-label={t('search.sessions.aria')}
        aria-keyshortcuts={shortcut?.aria || undefined}
        aria-expanded={isExpanded}
        onClick={onClick}
      >
        <Search size={size} aria-hidden />
      </button>
    </Tooltip>
  )
}
