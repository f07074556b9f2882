import { IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowDown from 'lucide-react/icons/arrow-down'
import type { ReactNode, RefObject } from 'react'
import { memo, startTransition, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import type { Chat, ChatTurn } from './chat.ts'
import { useTexts } from './texts.tsx'
import { Turn, type TurnActions } from './turn.tsx'

/** Turns that are drawn, compared and laid out together, so that a long conversation streams like a short one. */
const PAGE = 12
const NOTHING: readonly ChatTurn[] = []

export interface TimelineHandle {
  /** Goes to the end and stays there while the answer grows. */
  follow(): void
}

interface TimelineProps {
  chat: Chat
  actions: TurnActions
  handle: RefObject<TimelineHandle | null>
  /** Stands below the last turn. */
  children?: ReactNode
}

export function Timeline({ chat, actions, handle, children }: TimelineProps) {
  const t = useTexts()
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const pages = Math.ceil(chat.order.length / PAGE)
  const [first, setFirst] = useState(() => Math.max(0, pages - 2))
  const { atEnd, follow } = useFollowing(scroller, content)
  useImperativeHandle(handle, () => ({ follow }), [follow])

  // The earlier pages have their room from the start and are filled while nothing else is to be done.
  useEffect(() => {
    if (first > 0) startTransition(() => setFirst(first - 1))
  }, [first])

  return (
    <div className="kvr-timeline">
      <div
        ref={scroller}
        className="kvr-timeline-scroller"
        role="log"
        aria-label={t('timeline')}
        // An answer is read out when it is complete, not piece by piece.
        aria-busy={!chat.turns[chat.order.at(-1)!]?.end}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard.
        tabIndex={0}
      >
        <div ref={content} className="kvr-column">
          {Array.from({ length: pages }, (_, page) => (
            <Page
              key={page}
              turns={
                page < first ? NOTHING : chat.order.slice(page * PAGE, (page + 1) * PAGE).map((id) => chat.turns[id]!)
              }
              last={page === pages - 1}
              actions={actions}
            />
          ))}
          {children}
        </div>
      </div>
      {!atEnd && (
        <div className="kvr-timeline-latest">
          <IconButton label={t('timeline.latest')} side="top" onClick={follow}>
            <ArrowDown size={16} aria-hidden />
          </IconButton>
        </div>
      )}
    </div>
  )
}

interface PageProps {
  turns: readonly ChatTurn[]
  last: boolean
  actions: TurnActions
}

const Page = memo(
  ({ turns, last, actions }: PageProps) => (
    <div className="kvr-timeline-page" data-empty={turns.length ? undefined : true}>
      {turns.map((turn, index) => (
        <Turn key={turn.id} turn={turn} last={last && index === turns.length - 1} actions={actions} />
      ))}
    </div>
  ),
  (before, after) =>
    before.last === after.last &&
    before.actions === after.actions &&
    before.turns.length === after.turns.length &&
    before.turns.every((turn, index) => turn === after.turns[index]),
)

/** Stays at the end while the reader is there, and leaves everyone else alone. */
function useFollowing(scroller: RefObject<HTMLElement | null>, content: RefObject<HTMLElement | null>) {
  const following = useRef(true)
  const [atEnd, setAtEnd] = useState(true)
  const [follow] = useState(() => () => {
    following.current = true
    setAtEnd(true)
    const element = scroller.current!
    element.scrollTop = element.scrollHeight
  })

  useLayoutEffect(() => {
    const element = scroller.current!
    let top = element.scrollTop
    const onScroll = () => {
      const distance = element.scrollHeight - element.clientHeight - element.scrollTop
      if (distance < 4) following.current = true
      else if (element.scrollTop < top) following.current = false
      top = element.scrollTop
      setAtEnd(following.current || distance < element.clientHeight / 2)
    }
    const keepUp = () => {
      if (following.current) element.scrollTop = element.scrollHeight
    }
    keepUp()
    const observer = new ResizeObserver(keepUp)
    observer.observe(element)
    observer.observe(content.current!)
    element.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', onScroll)
    }
  }, [scroller, content])
  return { atEnd, follow }
}
