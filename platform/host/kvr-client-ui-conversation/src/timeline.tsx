import { IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowDown from 'lucide-react/icons/arrow-down'
import type { ReactNode, RefObject } from 'react'
import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import type { Chat } from './chat.ts'
import { useTexts } from './texts.tsx'
import { Turn, type TurnActions } from './turn.tsx'

/** Turns drawn at first, and added each time the reader comes near the oldest one. */
const BATCH = 24

export interface TimelineHandle {
  /** Goes to the end and stays there while the answer grows. */
  follow(): void
}

export interface TimelineProps {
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
  const [first, setFirst] = useState(() => Math.max(0, chat.order.length - BATCH))
  const { atEnd, follow } = useFollowing(scroller, content)
  useImperativeHandle(handle, () => ({ follow }), [follow])

  // The browser keeps the reader's place when turns appear above it.
  const earlier = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (first === 0) return
    const observer = new IntersectionObserver(
      ([entry]) => entry!.isIntersecting && setFirst((index) => Math.max(0, index - BATCH)),
      { root: scroller.current, rootMargin: '1200px 0px 0px' },
    )
    observer.observe(earlier.current!)
    return () => observer.disconnect()
  }, [first])

  return (
    <div className="kvr-timeline">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard. */}
      <div ref={scroller} className="kvr-timeline-scroller" role="log" aria-label={t('timeline')} tabIndex={0}>
        <div ref={content} className="kvr-column">
          {first > 0 && <div key={first} ref={earlier} className="kvr-timeline-earlier" />}
          {chat.order.slice(first).map((id, index, shown) => (
            <Turn key={id} turn={chat.turns[id]!} last={index === shown.length - 1} actions={actions} />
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
