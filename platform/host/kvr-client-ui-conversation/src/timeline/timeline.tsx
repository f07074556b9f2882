/*
 * Draws a chat as one scrolling log. pagesOf groups its turns into pages, and each Page hands its
 * turns to a Stretch together with a reckoned height and a way to get their text. Requests, notes
 * and the caller's children follow the last page inside the same content element, so useFollowing
 * measures them too. The hook's `follow` is the one way to the end, shared by the handle, the
 * buttons below and the effect for new requests.
 */
import { Button, IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowDown from 'lucide-react/icons/arrow-down'
import { memo, type ReactNode, type RefObject, useEffect, useImperativeHandle, useMemo, useRef } from 'react'
import requests from '../cards/request-cards.css?inline'
import { Requests } from '../cards/request-cards.tsx'
import type { Chat, ChatTurn } from '../chat.ts'
import markdown from '../markdown/markdown.css?inline'
import { useTexts } from '../use-texts.ts'
import { Announcer } from './announcer.tsx'
import { copySelection } from './copy-selection.ts'
import { useFoundWords } from './found-words.ts'
import steps from './steps.css?inline'
import { Stretch } from './stretch.tsx'
import timeline from './timeline.css?inline'
import { heightOfTurn, pagesOf, textOf } from './timeline-pages.ts'
import { Turn, type TurnActions } from './turn.tsx'
import { useFollowing } from './use-following.ts'

/** In pixels. Browsers lay everything below 33 million upon each other, where all of it would be in sight. */
const MOST_HEIGHT = 16_000_000

/**
 * `?inline` gives the css as strings that the bundler doesn't add to the page, so whoever shows
 * the view has to put them there.
 */
export const styles = { timeline, markdown, steps, requests }

export interface TimelineHandle {
  /** Goes to the end and stays there while the answer grows. */
  follow(): void
}

export interface TimelineProps {
  /**
   * Has to be a new object whenever something in it changes, since the pages are only reckoned
   * anew for another one.
   */
  chat: Chat
  /**
   * Compared by identity in Page: a new object on every render would draw all pages again.
   */
  actions: TurnActions
  /**
   * Filled while the view is mounted, and null before and after.
   */
  handle: RefObject<TimelineHandle | null>
  /** What the reader looks for. */
  wanted?: string
  /** Stands below the last turn. */
  children?: ReactNode
}

export function TimelineView({ chat, actions, handle, wanted, children }: TimelineProps) {
  const t = useTexts()
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const pages = useMemo(() => pagesOf(chat), [chat])
  // Undefined for a chat without turns, in spite of the `!`; the lookup below bears that.
  const last = chat.order.at(-1)!
  // The string is the key under which the reader's place is kept on leaving and looked up on
  // coming back. A new last turn or another end of it changes the key, as from `b undefined` to `b
  // aborted`, and he then starts at the end.
  const { atEnd, follow, leaveEnd } = useFollowing(scroller, content, `${last} ${chat.turns[last]?.end}`)
  // Gets `leaveEnd` because the next change of size would otherwise pull a following reader back
  // to the end, away from a found word.
  useFoundWords({ words: wanted, pages, content, leaveEnd })
  useImperativeHandle(handle, () => ({ follow }), [follow])

  // Whoever is near the end sees what he is asked; everyone else is told, and left where he reads.
  const asked = chat.requests.length
  // `atEnd` already holds within half a view of the end: below 400 pixels in a view 800 high.
  // While something is asked, scrolling back into that range also leads to the end.
  useEffect(() => {
    if (asked && atEnd) follow()
  }, [asked, atEnd, follow])

  return (
    <div className="kvr-timeline">
      <div
        ref={scroller}
        className="kvr-timeline-scroller"
        role="log"
        aria-label={t('timeline')}
        // Read out by the announcer: whole, and not piece by piece.
        aria-live="off"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard.
        tabIndex={0}
        onCopy={copySelection}
      >
        <div ref={content} className="kvr-column">
          {pages.map((turns, index) => (
            <Page
              key={turns[0]!.id}
              turns={turns}
              atOnce={index >= pages.length - 2}
              last={index === pages.length - 1}
              mostRoom={MOST_HEIGHT / pages.length}
              actions={actions}
            />
          ))}
          <Requests requests={chat.requests} turn={chat.order.at(-1)} answer={actions.answer} />
          {chat.delay && (
            <p className="kvr-timeline-note" role="status">
              {t('turn.delayed', { reason: t(chat.delay) })}
            </p>
          )}
          {chat.unsaved && (
            <p className="kvr-timeline-note" role="status">
              {t('unsaved', { reason: t(chat.unsaved) })}
            </p>
          )}
          {children}
        </div>
      </div>
      {!atEnd && (
        <div className="kvr-timeline-latest">
          {asked ? (
            <Button look="quiet" onClick={follow}>
              <ArrowDown size={15} aria-hidden />
              {t('timeline.asked')}
            </Button>
          ) : (
            <IconButton label={t('timeline.latest')} side="top" onClick={follow}>
              <ArrowDown size={16} aria-hidden />
            </IconButton>
          )}
        </div>
      )}
      <Announcer chat={chat} content={content} />
    </div>
  )
}

interface PageProps {
  turns: readonly ChatTurn[]
  /**
   * True for the last two pages: of five, those at index 3 and 4. A lone page counts too.
   */
  atOnce: boolean
  last: boolean
  /**
   * An equal share of MOST_HEIGHT: with 40 pages, 400,000 pixels each.
   */
  mostRoom: number
  actions: TurnActions
}

/**
 * Turns are compared one by one, as a changed chat brings new arrays around the same turns. A turn
 * changed in place would not be drawn again. `mostRoom` isn't compared, so another share alone
 * redraws nothing.
 */
const Page = memo(
  ({ turns, atOnce, last, mostRoom, actions }: PageProps) => {
    const height = turns.reduce((sum, turn) => sum + heightOfTurn(turn), 0)
    return (
      <Stretch
        className="kvr-timeline-page"
        atOnce={atOnce}
        height={height}
        mostRoom={mostRoom}
        text={() => turns.map(({ nodes }) => textOf(nodes)).join('\n\n')}
      >
        {() =>
          turns.map((turn, index) => (
            <Turn key={turn.id} turn={turn} last={last && index === turns.length - 1} actions={actions} />
          ))
        }
      </Stretch>
    )
  },
  (before, after) =>
    before.atOnce === after.atOnce &&
    before.last === after.last &&
    before.actions === after.actions &&
    before.turns.length === after.turns.length &&
    before.turns.every((turn, index) => turn === after.turns[index]),
)
