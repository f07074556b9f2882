/*
 * Draws one conversation as a row of the tree, with its hover card, menu, status dots and quick
 * actions. A click on the row opens the conversation, so the buttons inside keep their clicks to
 * themselves. An open menu turns the hover card off and takes the title's marquee over from the
 * pointer, and a double click on the title asks for a rename. For drags the row only reports
 * start, hover, drop and end; the list that hands in `drag` keeps the state and decides on the
 * order.
 */
import { HoverCard, StateDot, useRowDragPreview } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import Archive from 'lucide-react/icons/archive'
import Pin from 'lucide-react/icons/pin'
import { type DragEvent, type MouseEvent, useDeferredValue, useEffect, useId, useRef } from 'react'
import { DRAG_PREVIEW_PROPERTIES, rowStyles as styles } from '../kit/style-modules.ts'
import { useTitleMarquee } from '../kit/title-marquee.ts'
import { abbreviateHomePath } from '../model/folder-names.ts'
import type { SessionNode } from '../model/session-model.ts'
import type { EarlierRuns } from '../model/task-runs.ts'
import { rowHalf, type SessionRowDrag } from './row-drag.ts'
import { displayTitle, hoverTimeLabel, type RowStatus, sessionStatuses, timeLabel } from './row-texts.ts'
import { type PlaceInTree, placeProps, pressRow, type RowTools } from './row-tools.ts'

interface SessionNodeProps extends RowTools {
  node: SessionNode
  earlierRuns?: EarlierRuns
  place: PlaceInTree
  /** The conversation in the main view. */
  currentId?: string
  now: number
  onOpen: (sessionId: string) => void
  onRenameRequest: (sessionId: string, currentTitle: string) => void
  /** The list wants the row in sight, and hears when it is. */
  onReveal?: () => void
  /**
   * Without it the row can neither be dragged nor take a drop.
   */
  drag?: SessionRowDrag
}

/** One conversation in the tree or in the flat list. */
export function SessionNodeItem(props: SessionNodeProps) {
  const { node, earlierRuns, currentId, now, onOpen, onReveal, drag, t } = props
  const { id, title, blank, archived, pinned } = node
  // Prefix for the ids of the state, the title and the rest, from which `aria-labelledby` puts the
  // name of the row together.
  const partId = useId()
  const row = useRef<HTMLDivElement>(null)
  const titleText = useRef<HTMLSpanElement>(null)
  const marquee = useTitleMarquee(titleText)
  const preview = useRowDragPreview(styles.dragPreview, DRAG_PREVIEW_PROPERTIES)
  const renaming = useRenameByDoubleClick(props)
  const reorderable = props.useSessionAccess(id, 'workspace/insertSessionBefore')
  // The menu target is shared by the rows, so each has to compare both kind and session id to know
  // whether the open menu is its own.
  const menuOpen = props.useContextMenuTarget(
    (open) => open?.kind === 'session' && (open.value as { sessionId: string }).sessionId === id,
  )
  const shownTitle = displayTitle(node, t)
  const statuses = sessionStatuses(node, t)
  // `trailingLabel` is read from it below without a check, so there has to be at least one status.
  const [primary] = statuses
  // What is hidden at first comes a moment later: a list of many rows is there sooner.
  const areActionsDrawn = useDeferredValue(true, false)
  const owner = { sessionId: id, displayTitle: title }
  // A blank conversation has no target, and so offers no session menu.
  const target = blank ? undefined : { kind: 'session', value: owner }

  // Runs when `onReveal` is handed in or replaced, not on each render. `nearest` scrolls nothing
  // if the row is in sight already, and the list is told only after the scroll was asked for.
  useEffect(() => {
    if (!onReveal) return
    row.current?.scrollIntoView({ block: 'nearest' })
    onReveal()
  }, [onReveal])
  // The pointer handlers below do nothing while the menu is open, so a leave in that time goes
  // unheard. Once the menu closes, this effect asks anew whether the pointer is still over the
  // row.
  useEffect(() => {
    if (menuOpen || row.current?.matches(':hover')) marquee.enter()
    else marquee.leave()
  }, [menuOpen, marquee])

  return (
    <HoverCard
      disabled={menuOpen || drag?.active}
      content={<SessionHoverContent {...props} />}
      copy={title ? { text: title, label: t('copy'), copiedLabel: t('hover.copied') } : undefined}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keys come with those of the menu. */}
      <div
        ref={row}
        role="treeitem"
        // Its buttons, which show with the focus, are no part of its name. Of a question it shows other words than it says.
        aria-labelledby={primary.trailingLabel ? undefined : `${partId}state ${partId}title ${partId}rest`}
        aria-selected={id === currentId}
        {...placeProps(props.place)}
        aria-description={archived ? t('toast.archivedNotOpenable') : undefined}
        tabIndex={0}
        data-row-key={`session:${id}`}
        className={clsx(
          styles.sessionRow,
          id === currentId && styles.selected,
          menuOpen && styles.menuOpen,
          archived && styles.archived,
          drag?.marker && (drag.marker === 'before' ? styles.dropBefore : styles.dropAfter),
        )}
        // The second press of a double click was meant for what stood here at the first.
        onClick={({ detail }) => detail > 1 || onOpen(id)}
        {...props.useContextMenu().getTriggerProps(target, pressRow)}
        onPointerEnter={(event) => menuOpen || marquee.enter(event)}
        onPointerLeave={() => menuOpen || marquee.leave()}
        {...(drag && dragHandlers(drag))}
        {...(drag &&
          reorderable &&
          !blank &&
          !archived && {
            draggable: true,
            onDragStart(event: DragEvent<HTMLElement>) {
              event.dataTransfer.effectAllowed = 'move'
              // Some browsers start no drag without data. The rows themselves never read it back:
              // a drop goes by what `drag.start` has stored.
              event.dataTransfer.setData('text/plain', id)
              drag.start()
              preview.start(event)
            },
            // After a drop on a row the drag is already taken, so `end` finds nothing left to
            // commit. Let go elsewhere on the page, it commits the place hovered last, unless the
            // drag was taken back.
            onDragEnd: (event: DragEvent) => preview.clear() && drag.end(event),
          })}
      >
        <span id={`${partId}state`} className={styles.slot}>
          {archived || blank ? null : primary.state === 'idle' ? (
            props.renderSlot('sidebar.session.row.leading', { sessionId: id })
          ) : (
            <SessionStatusDots statuses={statuses} />
          )}
        </span>
        <span ref={titleText} id={`${partId}title`} className={styles.title} {...renaming}>
          {shownTitle}
        </span>
        {earlierRuns && <EarlierRunsButton {...earlierRuns} t={t} />}
        {/* Nothing of it is seen, but read out the title must not run into what follows. */}{' '}
        {!blank && (
          <span id={`${partId}rest`} className={styles.rowResting}>
            {primary.trailingLabel ? (
              <span className={styles.time} aria-hidden>
                {primary.trailingLabel}
              </span>
            ) : (
              <span className={clsx(styles.time, styles.timestamp)}>{timeLabel(node.updatedAt, now, t)}</span>
            )}
            {props.renderSlot('sidebar.session.row.trailing', { sessionId: id })}
            {pinned && <PinnedIndicator label={t('row.pinned')} />}
          </span>
        )}
        {!blank && areActionsDrawn && (
          // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the clicks on its buttons from the row.
          // biome-ignore lint/a11y/useKeyWithClickEvents: the row takes no keys of its buttons.
          <span className={styles.rowActions} onClick={(event) => event.stopPropagation()}>
            {props.renderFactorySlot('contextMenu.button', {
              target,
              label: t('actions.session.aria', { name: shownTitle }),
              className: styles.iconButton,
              tabIndex: -1,
            })}
            <span className={styles.rowQuickActions}>
              {props.renderSlot('sidebar.workspaces.session.row.action', owner)}
            </span>
          </span>
        )}
      </div>
    </HoverCard>
  )
}

/**
 * With a count of 3 it reads `+3` while the runs are folded and a minus sign while they are open.
 * The label tells the number in both cases, as the sign alone would not.
 */
function EarlierRunsButton({ count, isOpen, toggle, t }: EarlierRuns & Pick<RowTools, 't'>) {
  const label = t('row.earlierRuns', { n: count })
  return (
    <button
      type="button"
      className={styles.earlierRuns}
      tabIndex={-1}
      title={label}
      aria-label={label}
      aria-expanded={isOpen}
      onClick={(event) => {
        // Otherwise the click would reach the row and open the conversation as well.
        event.stopPropagation()
        toggle()
      }}
    >
      {isOpen ? '−' : `+${count}`}
    </button>
  )
}

/** A row that can't be dragged itself still shows where another one would land. */
function dragHandlers(drag: SessionRowDrag) {
  return {
    onDragOver(event: DragEvent<HTMLElement>) {
      // `active` holds only for rows of the list the drag began in, and only among pinned or among
      // unpinned ones.
      if (!drag.active) return
      // An element takes a drop only if the default of `dragover` is prevented.
      event.preventDefault()
      event.dataTransfer.dropEffect = 'move'
      // Comes again and again while the pointer rests here, but the store changes only with
      // another row or half. In a row from 100 to 132 the middle is 116: a pointer at 110 means
      // before, one at 116 after.
      drag.hover(rowHalf(event))
    },
    onDrop(event: DragEvent<HTMLElement>) {
      if (!drag.active) return
      event.preventDefault()
      // The half is measured again at the drop, so it does not depend on the last hover.
      drag.drop(rowHalf(event))
    },
  }
}

/** Both presses must be meant for the title: one that only brings the window to the front counts for nothing. */
function useRenameByDoubleClick({ node, useSessionAccess, onRenameRequest }: SessionNodeProps) {
  const { id, title, blank } = node
  // A blank conversation can't be renamed, even where the access would allow it.
  const renamable = useSessionAccess(id, 'session/rename') && !blank
  const disarm = useRef<() => void>(undefined)
  // Takes the listener off the window if the row goes away between the two presses.
  useEffect(() => () => disarm.current?.(), [])
  return {
    onMouseDown({ detail }: MouseEvent) {
      // `detail` counts the presses in a row: the first arms, and the second must leave what the
      // first has set up.
      if (detail !== 1) return
      // At most one listener is on the window; a press that was never followed by a second is
      // cleared here.
      disarm.current?.()
      const armed = new AbortController()
      // Aborting removes the `blur` listener, and the emptied ref is what `onDoubleClick` reads as
      // not armed.
      disarm.current = () => {
        armed.abort()
        disarm.current = undefined
      }
      // A window that loses the focus between the presses disarms the rename.
      window.addEventListener('blur', disarm.current, { once: true, signal: armed.signal })
    },
    onDoubleClick(event: MouseEvent) {
      if (!renamable) return
      event.stopPropagation()
      // Not armed means that the first press was not on this title, or that the window lost the
      // focus since.
      if (!disarm.current) return
      disarm.current()
      // Passes the stored title, not the one shown, which `displayTitle` may have put in its
      // place.
      onRenameRequest(id, title)
    },
  }
}

/**
 * Only the first status gets a dot, and an empty list shows as idle. The labels of all are there
 * for screen readers; they serve as keys, so no two may be the same.
 */
export function SessionStatusDots({ statuses }: { statuses: readonly RowStatus[] }) {
  return (
    <>
      <StateDot state={statuses[0]?.state ?? 'idle'} />
      {statuses.map(({ label }) => (
        <span key={label} className={styles.visuallyHidden}>
          {label}
        </span>
      ))}
    </>
  )
}

/**
 * The icon is hidden from screen readers, so the span around it carries role and label.
 */
function PinnedIndicator({ label }: { label: string }) {
  return (
    <span role="img" aria-label={label} title={label} className={styles.pinIndicator}>
      <Pin size={14} fill="currentColor" aria-hidden />
    </span>
  )
}

function SessionHoverContent({ node, now, home, renderSlot, t }: SessionNodeProps) {
  const { id, blank, cwd, updatedAt, archived } = node
  // For an archived conversation `done` and `idle` are left out, as the line about the archive
  // stands there instead; other states are still told.
  const isTold = ({ state }: RowStatus) => !archived || (state !== 'done' && state !== 'idle')
  return (
    <div className={styles.hoverContent}>
      <span className={styles.hoverTitle}>{displayTitle(node, t)}</span>
      {cwd && <span className={styles.hoverPath}>{abbreviateHomePath(cwd, home)}</span>}
      {!blank && <span className={styles.hoverTime}>{hoverTimeLabel(updatedAt, now, t)}</span>}
      {renderSlot('sidebar.session.row.hover', { sessionId: id })}
      {sessionStatuses(node, t)
        .filter(isTold)
        .map(({ state, label }) => (
          <span key={label} className={styles.hoverStatus}>
            <StateDot state={state} />
            {label}
          </span>
        ))}
      {archived && (
        <span className={styles.hoverArchived}>
          <Archive size={16} aria-hidden />
          {t('row.archived')}
        </span>
      )}
    </div>
  )
}
