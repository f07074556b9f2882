/*
 * Puts the sidebar together and decides what its list area shows: search results while there is a
 * query, else one flat list or the tree of workspaces. Data comes from the hooks in the props and
 * goes through `useSteady` before it reaches the rows, while orders, search and the search box
 * have hooks of their own. Presses come back through the callbacks built here. A result that is
 * opened ends the search and leaves its id in `revealId`, which the list clears once it has shown
 * the row.
 */
import { clsx } from 'clsx'
import { useCallback, useMemo, useState } from 'react'
import { HeaderActions } from './HeaderActions.tsx'
import { useSteady } from './kit/steady-lists.ts'
import { browserStyles as styles } from './kit/style-modules.ts'
import { workspaceDisplayTitle } from './model/folder-names.ts'
import { FLAT_SESSION_ORDER_KEY, mainSessionId } from './model/session-model.ts'
import { useSessionOrders } from './model/session-orders.ts'
import type { BrowserProps } from './model/surfaces.ts'
import { WorkspaceDialogs } from './projects/WorkspaceDialogs.tsx'
import { SearchBox, SearchButton, useSearchBox } from './search/SearchBox.tsx'
import { SearchResults } from './search/SearchResults.tsx'
import { useSessionSearch } from './search/use-session-search.ts'
import { FlatList } from './sessions/FlatList.tsx'
import type { ListProps } from './sessions/list-props.ts'
import { SessionTree } from './sessions/SessionTree.tsx'

/** The sidebar's section with every conversation; in the rail only what leads there. */
export function WorkspaceBrowser(props: BrowserProps) {
  const { wide, actions, t } = props
  const view = props.useStore()
  const { groupBy, orderBy, archivedFilter = 'default' } = view
  const search = useSessionSearch(props.searchSessions)
  // `latest` is what the stores say now, `steady` what the rows are drawn from. The two can differ
  // around a press in the list area, so that a double click meets the same row twice.
  const latest = { sessions: props.useSessions(), workspaceList: props.useWorkspaces(), query: search.query }
  const { steady, onPointerDownCapture } = useSteady(latest)
  const { sessions, workspaceList, query } = steady
  const statuses = props.useSessionStatus()
  const { items, phase, state, pinnedSessionIds, archivedSessionIds } = workspaceList
  // Stays the same object while these three do, even if the rest of the workspace list changes.
  const rowState = useMemo(
    () => ({ pinnedSessionIds, archivedSessionIds, archivedFilter }),
    [pinnedSessionIds, archivedSessionIds, archivedFilter],
  )
  const orders = useSessionOrders({
    sessions,
    workspaces: workspaceList,
    orderState: rowState,
    view,
    actions,
  })
  const workspaces = useMemo(
    () => items.map((item) => ({ ...item, title: workspaceDisplayTitle(item.title, t('workspace.defaultName')) })),
    [items, t],
  )
  const home = props.useHostInfo(({ home }) => home)
  const shortcuts = props.useShortcuts()
  const shortcutOf = (id: string) => shortcuts.find((row) => row.id === id)
  const isPanelOpen = props.usePanelInfo(({ activePanelId }) => activePanelId !== null)
  // With a panel open no row is marked. The mark follows `latest`, so it doesn't wait for the
  // rows.
  const currentId = isPanelOpen ? undefined : mainSessionId(latest.sessions)
  const request = props.useWorkspaceActionRequest()

  const [revealId, setRevealId] = useState<string>()
  // A new search drops a row still waiting to be revealed. Setting state while rendering makes
  // React render again at once; the check for `undefined` keeps that from going on forever.
  if (search.query && revealId !== undefined) setRevealId(undefined)
  const searchRequest = props.useWorkspaceShortcuts((controls) => controls.searchRequest)
  const box = useSearchBox({ ...props, searchRequest, hasQuery: search.query !== '' })
  const isSearching = wide && box.isExpanded
  const sectionScroller = props.useSectionScroller()

  /** Answers whether it can be opened. */
  const open = (sessionId: string, words?: string) => {
    const isArchived = archivedSessionIds.includes(sessionId)
    // `props.open` gets a second argument only when there are words to pass.
    if (isArchived) props.notifyArchivedNotOpenable()
    else if (words) props.open(sessionId, words)
    else props.open(sessionId)
    return !isArchived
  }
  const openResult = (sessionId: string) => {
    const isSaid = search.remote.items.some((found) => found.sessionId === sessionId)
    // For an archived conversation the search stays as it is, so another result can be picked.
    if (!open(sessionId, isSaid ? query : undefined)) return
    search.type('')
    box.expand(false)
    // The query must be cleared along with this, or the check during rendering would drop the id
    // again.
    setRevealId(sessionId)
  }
  const unarchive = (sessionId: string) => {
    props.unarchiveSession(sessionId).catch((error) => console.warn('session unarchive rejected:', error))
  }

  // The list counts as ready only when both sessions and workspaces have come. `onRevealed` clears
  // the id it was made for and leaves a newer one alone, so a late call does no harm.
  const list: ListProps = {
    ...props,
    home,
    sessions,
    statuses,
    rowState,
    currentId,
    isReady: sessions.phase === 'ready' && phase === 'ready' && state !== 'loading',
    resetKey: [groupBy, orderBy, archivedFilter].join('/'),
    revealId,
    onRevealed: useCallback(() => setRevealId((now) => (now === revealId ? undefined : now)), [revealId]),
    onOpen: (sessionId) => open(sessionId),
    onRenameRequest: props.requestSessionRename,
    // The orders are gathered at the drop, not while drawing.
    onReorder: (key, order) => actions.setSessionOrder(key, order, orders.all()),
    onLeaveArchivedOnly: () => actions.setArchivedFilter('default'),
  }
  // Goes by the steady query, so the results don't give way to the list in the middle of a press.
  const body = query ? (
    <SearchResults
      {...props}
      workspaces={workspaces}
      archivedSessionIds={archivedSessionIds}
      archivedFilter={archivedFilter}
      query={query}
      remote={search.remote}
      currentId={currentId}
      onOpen={openResult}
      onUnarchive={unarchive}
    />
  ) : groupBy === 'flat' ? (
    <FlatList {...list} order={orders.of(FLAT_SESSION_ORDER_KEY)} />
  ) : (
    <SessionTree
      {...list}
      workspaces={workspaces}
      orders={orders}
      isNested={groupBy === 'workspace-tree'}
      expansion={view.groupExpansion}
      setExpanded={actions.setGroupExpanded}
      onCreate={(workspaceId) => void props.startSession(workspaceId)}
      insertWorkspaceBefore={props.insertWorkspaceBefore}
      newShortcut={shortcutOf('session.new')}
    />
  )

  // In the rail the list area stays empty and gets no scroller. The dialogs don't depend on the
  // width, and their key makes them start afresh for another action or workspace.
  return (
    <div className={clsx(styles.root, !wide && styles.rail)}>
      <div
        className={clsx(styles.sectionHeader, box.hasMotion && styles.searchSpacingMotion)}
        data-sidebar-workspace-header
      >
        {wide && (
          <>
            <span className={clsx(styles.sectionLabel, styles.wide, isSearching && styles.sectionLabelHidden)}>
              {t(groupBy === 'flat' ? 'section.sessions' : 'section.workspaces')}
            </span>
            <SearchBox
              {...props}
              state={box}
              text={search.text}
              onType={search.type}
              shortcut={shortcutOf('session.search')}
            />
          </>
        )}
        <HeaderActions
          {...props}
          view={{ groupBy, orderBy, archivedFilter }}
          orders={orders}
          isHidden={isSearching}
          addShortcut={shortcutOf('workspace.add')}
        />
      </div>
      {!wide && (
        <div className={styles.search}>
          <SearchButton shortcut={shortcutOf('session.search')} size={18} onClick={props.requestSearch} t={t} />
        </div>
      )}
      <div
        ref={wide ? sectionScroller : undefined}
        className={styles.listArea}
        data-sidebar-list-area
        onPointerDownCapture={onPointerDownCapture}
      >
        {wide && body}
      </div>
      {request && (
        <WorkspaceDialogs
          {...props}
          key={`${request.action}/${request.workspaceId}`}
          request={request}
          workspaces={workspaces}
        />
      )}
    </div>
  )
}
