/*
 * Shows the hits for the present query. The loaded sessions and the host's content hits go
 * together into deriveSearchResults, and its list is drawn as a tree whose keys moveInTree
 * handles. Below the rows come placeholders while the host is still searching, or else a word that
 * nothing matched, and a note when there is more than the limit shows.
 */
import { clsx } from 'clsx'
import { useMemo } from 'react'
import { browserStyles as styles } from '../kit/style-modules.ts'
import { moveInTree } from '../kit/tree-keys.ts'
import type { WorkspaceListItem } from '../model/session-model.ts'
import { deriveSearchResults } from '../model/session-search.ts'
import type { BrowserProps } from '../model/surfaces.ts'
import type { WorkspaceView } from '../model/view-store.ts'
import { SearchResultItem } from './SearchResultRow.tsx'
import { NOTHING_FOUND, type RemoteSearch } from './use-session-search.ts'

interface SearchResultsProps
  extends Pick<BrowserProps, 'useSessions' | 'useSessionStatus' | 'useSessionAccess' | 'searchResultLimit' | 't'> {
  workspaces: readonly WorkspaceListItem[]
  archivedSessionIds: readonly string[]
  archivedFilter: WorkspaceView['archivedFilter']
  query: string
  remote: RemoteSearch
  currentId?: string
  onOpen: (sessionId: string) => void
  onUnarchive: (sessionId: string) => void
}

/** What was found on the page at once, and below it what the host still finds in the conversations. */
export function SearchResults(props: SearchResultsProps) {
  const { workspaces, archivedSessionIds, archivedFilter, query, remote, searchResultLimit: limit, t } = props
  const sessions = props.useSessions()
  const statuses = props.useSessionStatus()
  // An answer to an earlier question is none.
  const { status, items: found, hasMore: hasMoreFound } = remote.query === query ? remote : NOTHING_YET
  // The host's items and flag are listed singly as dependencies, because the content object is new
  // in each render. The empty answers share one array, so waiting alone does not set off the work
  // again.
  const { items, hasMore } = useMemo(
    () =>
      deriveSearchResults({
        sessions,
        workspaces,
        query,
        archivedSessionIds,
        archivedFilter,
        statuses,
        content: { items: found, hasMore: hasMoreFound },
        limit,
      }),
    [sessions, workspaces, query, archivedSessionIds, archivedFilter, statuses, found, hasMoreFound, limit],
  )
  // A failed search ends the placeholders just as a finished one does, and hits from the loaded
  // sessions stay.
  const isPending = status === 'loading'
  return (
    <div className={clsx(styles.treeBody, styles.wide)}>
      <div className={styles.list}>
        <div className={styles.searchTree} role="tree" aria-label={t('search.results.aria')} onKeyDown={moveInTree}>
          {items.map((result) => (
            <SearchResultItem key={result.id} {...props} result={result} />
          ))}
        </div>
        {isPending && (
          <div role="status" aria-label={t('search.pending')}>
            {!items.length && <SkeletonRow />}
            <SkeletonRow />
          </div>
        )}
        {!isPending && !items.length && <p className={styles.empty}>{t('search.noMatches')}</p>}
        {hasMore && <p className={styles.searchStatus}>{t('search.hasMore', { n: limit })}</p>}
      </div>
    </div>
  )
}

/**
 * Counts as loading, since the hook's own state follows only in an effect after the query has
 * changed. When "ab" is typed while remote still answers "a", the placeholder shows instead of a
 * brief word that nothing matched.
 */
const NOTHING_YET: RemoteSearch = { query: '', status: 'loading', ...NOTHING_FOUND }

/**
 * Hidden from assistive technology, as the status element around it carries the label. An empty
 * list gets two of these, a list with hits gets one.
 */
function SkeletonRow() {
  return (
    <div className={styles.skeletonRow} aria-hidden>
      <span className={styles.skeletonDot} />
      <span className={styles.skeletonBars}>
        <span className={styles.skeletonBar} />
        <span className={clsx(styles.skeletonBar, styles.skeletonBarWide)} />
      </span>
    </div>
  )
}
