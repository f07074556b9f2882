/*
 * Draws the conversations by workspace as one tree, with workspaces below others if nesting is on.
 * On a render, parents and expansion decide which groups are open, groups are derived and their
 * runs folded, baselines and watermarks settle how much of each is shown, and the resulting
 * branches are drawn recursively. The watermarks are state of this component, while expansion
 * belongs to the caller and changes through `setExpanded`. Effects open the groups of the current
 * and the revealed conversation. Positions are reckoned from row heights on the way down, for the
 * part of the list that is seen.
 */
import type { ShortcutRow } from '@kestrove-ai/kvr-client'
import { AnimatedList, HoverCardGroup, named } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import { type CSSProperties, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { SeenItems, useSeenPart } from '../kit/seen-items.tsx'
import { browserStyles as styles } from '../kit/style-modules.ts'
import { focusedRow, moveInTree } from '../kit/tree-keys.ts'
import {
  activity,
  deriveGroups,
  owningGroupKey,
  sessionTitle,
  UNGROUPED_KEY,
  type WorkspaceListItem,
} from '../model/session-model.ts'
import type { ActiveOrders } from '../model/session-orders.ts'
import { useFoldedRuns } from '../model/task-runs.ts'
import { raiseWatermarks, SESSION_WATERMARK_BASE, type Watermarks } from '../model/watermarks.ts'
import { EmptySessions } from './EmptySessions.tsx'
import { isAsked, type ListProps, useNow } from './list-props.ts'
import { ProjectRowItem } from './ProjectRow.tsx'
import { sessionDragOrder, useSessionDrag } from './row-drag.ts'
import { ROW_GAP, ROW_HEIGHT, SECTION_GAP } from './row-sizes.ts'
import { displayTitle, sessionStatuses } from './row-texts.ts'
import type { PlaceInTree } from './row-tools.ts'
import { SessionNodeItem } from './SessionRow.tsx'
import {
  ancestorsOf,
  type Branch,
  baselinesOf,
  growBranches,
  heightOf,
  hiddenQuestions,
  type Parents,
  parentWorkspaces,
  rowKeysOf,
} from './workspace-branches.ts'
import { useWorkspaceDrag } from './workspace-drag.ts'

interface SessionTreeProps extends ListProps {
  workspaces: readonly WorkspaceListItem[]
  orders: ActiveOrders
  /** Workspaces stand below the one whose folder holds theirs. */
  isNested: boolean
  /**
   * Holds only what was set. A missing key is not the same as `false`: it leaves the choice to the
   * defaults below.
   */
  expansion: Readonly<Record<string, boolean>>
  setExpanded: (key: string, expanded: boolean) => void
  onCreate: (workspaceId: string) => void
  insertWorkspaceBefore: (workspaceId: string, anchorId?: string) => Promise<void>
  newShortcut?: ShortcutRow
}

/**
 * One map for all renders, so that the memos depending on it hold while nothing is nested.
 */
const NO_PARENTS: Parents = new Map()
/**
 * Pixels for each level: a workspace at depth 2 is set in by 24.
 */
const INDENT = 12

/** The conversations of each workspace, and at the end those of none. */
export function SessionTree(props: SessionTreeProps) {
  const { sessions, statuses, rowState, orders, isNested, isReady, expansion, setExpanded, t } = props
  const { currentId, revealId } = props
  const parents = useMemo(
    () => (isNested ? parentWorkspaces(props.workspaces) : NO_PARENTS),
    [isNested, props.workspaces],
  )
  const expandedGroups = useMemo(() => {
    const withChildren = new Set(parents.values())
    const keys = [...props.workspaces.map(({ workspaceId }) => workspaceId), UNGROUPED_KEY]
    // `??` lets a stored `false` stand. Without an entry, a workspace with others below it is open
    // and one without is folded.
    return new Set(keys.filter((key) => expansion[key] ?? withChildren.has(key)))
  }, [props.workspaces, parents, expansion])
  // A folded group shows no order.
  const workspaces = useMemo(
    () =>
      props.workspaces.map((item) =>
        expandedGroups.has(item.workspaceId) ? { ...item, sessionIds: orders.of(item.workspaceId) } : item,
      ),
    [props.workspaces, expandedGroups, orders],
  )
  const ungroupedOrder = orders.of(UNGROUPED_KEY)
  // Until both lists are complete the group is left open, so that the effects below expand nothing
  // on half the data.
  const keyOf = (id: string | undefined) => (id === undefined || !isReady ? undefined : owningGroupKey(workspaces, id))
  const currentKey = keyOf(currentId)
  const revealKey = keyOf(revealId)
  const { fold, runsBehind } = useFoldedRuns(statuses, currentId, revealId)
  const allGroups = useMemo(
    () => deriveGroups(sessions, workspaces, rowState, statuses, { expandedGroups, ungroupedOrder }),
    [sessions, workspaces, rowState, statuses, expandedGroups, ungroupedOrder],
  )
  // `fold` lays its fields over those of the group. The drag order and the earlier runs further
  // down read the folded group.
  const groups = useMemo(() => allGroups.map((group) => ({ ...group, ...fold(group.sessions) })), [allGroups, fold])

  const [watermarks, setWatermarks] = useState<Watermarks>(() => new Map())
  // Goes into `resetKey`, so that the animated list takes a paged list for another one.
  const [pagings, setPagings] = useState(0)
  const baselines = useMemo(
    () => baselinesOf(groups, { currentId, revealId, revealKey }),
    [groups, currentId, revealId, revealKey],
  )
  // A group inside a folded one does not raise its mark yet. One at the top has no ancestors, so
  // it passes.
  const inSight = [...baselines].filter(([key]) => ancestorsOf(key, parents).every((one) => expandedGroups.has(one)))
  const raised = raiseWatermarks(watermarks, new Map(inSight))
  // Setting state while rendering makes React render again at once. It ends only because
  // `raiseWatermarks` gives back the same map when nothing has to rise. The rest of this pass
  // already uses `raised`.
  if (raised !== watermarks) setWatermarks(raised)
  const branches = useMemo(
    () => growBranches({ groups, parents, baselines, watermarks: raised }),
    [groups, parents, baselines, raised],
  )
  // Finds which rows have to tell of a waiting conversation that is hidden below them. Archived
  // ones are left out.
  const questions = useMemo(() => {
    const asked = Object.keys(statuses).filter(
      (id) => statuses[id]?.pendingInteraction && !rowState.archivedSessionIds.includes(id),
    )
    const places = asked.map((sessionId) => ({ sessionId, key: owningGroupKey(workspaces, sessionId) }))
    return hiddenQuestions(places, branches, parents)
  }, [statuses, rowState, workspaces, branches, parents])
  // The notice for an empty tree counts as a row of its own, with the key `empty`.
  const rowKeys = useMemo(() => (branches.length ? rowKeysOf(branches) : ['empty']), [branches])

  // Opens the group of the current conversation only while nothing is stored for it. Once the user
  // has folded it, `false` is stored and it stays folded.
  useEffect(() => {
    if (currentKey !== undefined && expansion[currentKey] === undefined) setExpanded(currentKey, true)
  }, [currentKey, expansion, setExpanded])
  useEffect(() => {
    if (revealKey === undefined) return
    // A reveal is stronger and also opens what was folded by hand. An ancestor without an entry is
    // open by default, as it has children, so only `false` needs a change there; the group itself
    // may be closed without one.
    for (const key of [revealKey, ...ancestorsOf(revealKey, parents)])
      if (expansion[key] === false || (key === revealKey && !expansion[key])) setExpanded(key, true)
  }, [revealKey, parents, expansion, setExpanded])

  const page = (marks: Watermarks) => {
    setWatermarks(marks)
    setPagings((count) => count + 1)
  }
  const toggle = (key: string) => {
    if (expandedGroups.has(key)) {
      // Folding forgets how far this group and those below it were paged, so they start small when
      // opened again.
      const kept = [...raised].filter(([other]) => other !== key && !ancestorsOf(other, parents).includes(key))
      // Counts as paging only if a mark was dropped; a plain fold leaves `resetKey` as it is.
      if (kept.length < raised.size) page(new Map(kept))
    }
    setExpanded(key, !expandedGroups.has(key))
  }
  // Shows the next portion, or goes back to the first when nothing is hidden. If the base were 5,
  // a group with 5 shown and 12 hidden would get the mark 10, and one with 4 hidden no limit at
  // all.
  const showMore = ({ group: { key }, hidden, shown }: Branch) => {
    // A copy, because `raised` may be the very map held in state.
    const next = new Map(raised)
    // Blank conversations don't count towards the mark.
    const mark = shown.filter(({ blank }) => !blank).length
    if (hidden === 0) next.delete(key)
    else next.set(key, hidden <= SESSION_WATERMARK_BASE ? Number.POSITIVE_INFINITY : mark + SESSION_WATERMARK_BASE)
    page(next)
  }

  const sessionDrag = useSessionDrag((dragged, target) => {
    const key = dragged.accountKey
    const group = findBranch(branches, key)?.group
    // The group may be gone since the drag began, and a drop that changes nothing gives no order;
    // in both cases nothing is reported.
    const next = group && sessionDragOrder(orders.of(key), group, dragged, target)
    if (next) props.onReorder(key, next)
  })
  const workspaceDrag = useWorkspaceDrag(workspaces, parents, props.insertWorkspaceBefore)

  const body = useRef<HTMLDivElement>(null)
  // These rows must be drawn even out of sight: a reveal needs an element to scroll to, a dragged
  // element that is removed gets no `dragend`, and a removed one loses the focus.
  const wanted = [revealId, sessionDrag.drag?.sessionId, workspaceDrag.drag?.workspaceId, focusedRow()]
  const kept = new Set<string>()
  for (const id of wanted) {
    if (id === undefined) continue
    // An id that belongs to no conversation is taken for the key of a group.
    const key = sessions.byId[id] ? owningGroupKey(workspaces, id) : id
    // A row is drawn inside the section of its group, and that inside those of its ancestors, so
    // they have to be kept along with it.
    for (const one of [id, key, ...ancestorsOf(key, parents)]) kept.add(one)
  }
  const seen = useSeenPart(body, kept)
  const now = useNow()

  // The words for a hidden question: the title of the conversation with the label of its first
  // status. An unknown id gives none.
  const questionIn = (id: string | undefined) => {
    const summary = sessions.byId[id ?? '']
    if (!summary) return undefined
    const [{ label }] = sessionStatuses(activity(summary, sessions, statuses), t)
    return named(displayTitle({ blank: summary.blank, title: sessionTitle(summary) }, t), label)
  }
  /** `count` is that of all rows on this level: the conversations of the workspace around come after these. */
  const drawAll = (all: readonly Branch[], depth: number, top: number, count = all.length): ReactNode => (
    <SeenItems
      items={all}
      keyOf={({ group }) => group.key}
      heightOf={({ height }) => height}
      gap={SECTION_GAP}
      top={top}
      seen={seen}
    >
      {(branch, height, index) => draw(branch, height, { level: depth + 1, index, count })}
    </SeenItems>
  )
  const draw = (branch: Branch, top: number, place: PlaceInTree) => {
    const { group, children, shown, hidden, hasOverflow } = branch
    const { key, workspaceId } = group
    // Levels count from 1 and depths from 0.
    const depth = place.level - 1
    // Child workspaces and conversations share one count. With 2 children and 3 conversations it
    // is 5, and the conversations have the indexes 2 to 4.
    const count = children.length + group.sessionCount
    // Where the content below the workspace row begins. Child workspaces come first; the
    // conversations start lower by their height and one gap, or right here if there are none.
    const below = top + ROW_HEIGHT + ROW_GAP
    return (
      <section
        key={key}
        // Rows count as rows of the tree only where nothing else stands between.
        role="none"
        className={clsx(styles.groupSection, workspaceDrag.markerOf(workspaceId))}
        style={{ '--kvr-workspace-indent': `${depth * INDENT}px` } as CSSProperties}
        {...workspaceDrag.targetOf(workspaceId)}
      >
        <ProjectRowItem
          {...props}
          group={group}
          place={place}
          hiddenQuestion={questionIn(questions.get(key))}
          containsCurrentDescendant={currentKey !== undefined && ancestorsOf(currentKey, parents).includes(key)}
          onToggle={() => toggle(key)}
          onCreate={(id) => {
            // A folded group is opened too, or the new conversation would come in out of sight.
            setExpanded(id, true)
            props.onCreate(id)
          }}
          drag={workspaceId === undefined ? undefined : workspaceDrag.handOff(workspaceId)}
        />
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form. */}
        {children.length > 0 && <div role="group">{drawAll(children, depth + 1, below, count)}</div>}
        <SeenItems
          items={shown}
          keyOf={({ id }) => id}
          heightOf={() => ROW_HEIGHT}
          gap={ROW_GAP}
          top={below + (children.length && heightOf(children) + ROW_GAP)}
          seen={seen}
        >
          {(node, _, index) => (
            <SessionNodeItem
              key={node.id}
              {...props}
              node={node}
              earlierRuns={runsBehind(node, group)}
              place={{ level: depth + 2, index: children.length + index, count }}
              now={now}
              onReveal={node.id === revealId && key === revealKey ? props.onRevealed : undefined}
              drag={sessionDrag.handOff(key, node)}
            />
          )}
        </SeenItems>
        {hasOverflow && (
          <button
            type="button"
            className={styles.sessionOverflowButton}
            data-row-key={`overflow:${key}`}
            aria-expanded={hidden === 0}
            onClick={() => showMore(branch)}
          >
            {hidden ? t('sessions.expand', { n: hidden }) : t('sessions.collapse')}
          </button>
        )}
      </section>
    )
  }

  const [first] = branches
  const { drag } = workspaceDrag
  // The workspace would land above the first one. This line is drawn before the list, not by the
  // section itself.
  const isOverTop = drag?.over?.half === 'before' && drag.over.id === first?.group.workspaceId
  return (
    <HoverCardGroup disabled={isAsked(props)}>
      <div ref={body} className={clsx(styles.treeBody, styles.wide)}>
        {isOverTop && <div className={styles.listTopDropIndicator} />}
        <AnimatedList
          className={clsx(styles.list, isOverTop && styles.listTopDropActive)}
          role="tree"
          aria-label={t('section.sessions')}
          onKeyDown={moveInTree}
          rowKeys={rowKeys}
          ready={isReady && !drag && !sessionDrag.drag}
          resetKey={`${props.resetKey}/${pagings}`}
        >
          {first ? drawAll(branches, 0, 0) : <EmptySessions {...props} />}
        </AnimatedList>
      </div>
    </HoverCardGroup>
  )
}

/**
 * Searches depth first, since a group can stand at any level; undefined if no branch has the key.
 */
function findBranch(branches: readonly Branch[], key: string): Branch | undefined {
  for (const branch of branches) {
    const found = branch.group.key === key ? branch : findBranch(branch.children, key)
    if (found) return found
  }
  return undefined
}
