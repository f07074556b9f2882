/*
 * Draws all conversations as a flat tree. The given order is filtered by deriveFlat, earlier runs
 * are folded away, and what remains goes to SeenItems with the part that is to be drawn. A drop
 * takes the way back: it is worked out against the same folded list and reported through onReorder
 * under the flat list's key.
 */
import { AnimatedList, HoverCardGroup } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import { useMemo, useRef } from 'react'
import { SeenItems, useSeenPart } from '../kit/seen-items.tsx'
import { browserStyles as styles } from '../kit/style-modules.ts'
import { focusedRow, moveInTree } from '../kit/tree-keys.ts'
import { deriveFlat, FLAT_SESSION_ORDER_KEY } from '../model/session-model.ts'
import { useFoldedRuns } from '../model/task-runs.ts'
import { EmptySessions } from './EmptySessions.tsx'
import { isAsked, type ListProps, useNow } from './list-props.ts'
import { sessionDragOrder, useSessionDrag } from './row-drag.ts'
import { ROW_GAP, ROW_HEIGHT } from './row-sizes.ts'
import { SessionNodeItem } from './SessionRow.tsx'

/** Every conversation in one list. */
export function FlatList({ order, ...props }: ListProps & { order: readonly string[] }) {
  const { sessions, statuses, rowState, isReady, resetKey, currentId, revealId, onReorder, t } = props
  const { fold, runsBehind } = useFoldedRuns(statuses, currentId, revealId)
  const all = useMemo(() => deriveFlat(sessions, order, rowState, statuses), [sessions, order, rowState, statuses])
  const folded = useMemo(() => fold(all), [all, fold])
  const rows = folded.sessions
  // The keys match the data-row-key of what is drawn; with no rows that is the empty state, keyed
  // "empty".
  const rowKeys = useMemo(() => (rows.length ? rows.map(({ id }) => `session:${id}`) : ['empty']), [rows])
  const { drag, handOff } = useSessionDrag((dragged, target) => {
    // Starts from the whole order and not from the rows, which lack the folded runs. No result
    // means there is nothing to save.
    const next = sessionDragOrder(order, folded, dragged, target)
    if (next) onReorder(FLAT_SESSION_ORDER_KEY, next)
  })
  const body = useRef<HTMLDivElement>(null)
  // These rows stay drawn even when scrolled out of sight. Removing the dragged one could lose the
  // end of its drag, and removing the focused one would lose the keyboard's place.
  const kept = new Set([revealId, drag?.sessionId, focusedRow()].filter((id) => id !== undefined))
  const seen = useSeenPart(body, kept)
  // Read once for the list, so that all rows reckon their ages from the same moment.
  const now = useNow()

  return (
    <HoverCardGroup disabled={isAsked(props)}>
      <div ref={body} className={clsx(styles.treeBody, styles.wide)}>
        <AnimatedList
          className={clsx(styles.list, styles.flatList)}
          role="tree"
          aria-label={t('section.sessions')}
          onKeyDown={moveInTree}
          rowKeys={rowKeys}
          ready={isReady && !drag}
          resetKey={resetKey}
        >
          {!rows.length && <EmptySessions {...props} />}
          <SeenItems items={rows} keyOf={({ id }) => id} heightOf={() => ROW_HEIGHT} gap={ROW_GAP} seen={seen}>
            {(node, _, index) => (
              <SessionNodeItem
                key={node.id}
                {...props}
                node={node}
                earlierRuns={runsBehind(node, folded)}
                place={{ level: 1, index, count: rows.length }}
                now={now}
                onReveal={node.id === revealId ? props.onRevealed : undefined}
                drag={handOff(FLAT_SESSION_ORDER_KEY, node)}
              />
            )}
          </SeenItems>
        </AnimatedList>
      </div>
    </HoverCardGroup>
  )
}
