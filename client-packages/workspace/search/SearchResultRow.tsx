/*
 * Draws one search hit as a tree item with its title, its workspace and, if there is one, a
 * snippet. A click hands the id to onOpen, for archived hits too, so what becomes of those is up
 * to the caller. Status dots are for hits that are not archived; the button that brings a
 * conversation back is for archived ones, where access allows it.
 */
import { Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import ArchiveRestore from 'lucide-react/icons/archive-restore'
import { rowStyles as styles } from '../kit/style-modules.ts'
import type { SessionSearchResult } from '../model/session-model.ts'
import { sessionStatuses } from '../sessions/row-texts.ts'
import { pressRow, type RowTools } from '../sessions/row-tools.ts'
import { SessionStatusDots } from '../sessions/SessionRow.tsx'

interface SearchResultProps extends Pick<RowTools, 'useSessionAccess' | 't'> {
  result: SessionSearchResult
  currentId?: string
  onOpen: (sessionId: string) => void
  onUnarchive: (sessionId: string) => void
}

export function SearchResultItem({ result, currentId, onOpen, onUnarchive, useSessionAccess, t }: SearchResultProps) {
  const { id, title, workspace, archived, snippet } = result
  // The hook stands before archived on purpose. The other way round it would be skipped for some
  // hits, and React needs the same hooks in every render.
  const canUnarchive = useSessionAccess(id, 'workspace/unarchiveSession') && archived
  // The first entry is read below without a check, so there must be at least one. An idle
  // conversation gives a single idle status, which leaves the slot empty but in place.
  const statuses = sessionStatuses(result, t)
  return (
    <div
      role="treeitem"
      aria-selected={id === currentId}
      aria-description={archived ? t('toast.archivedNotOpenable') : undefined}
      tabIndex={0}
      className={clsx(styles.searchResultRow, id === currentId && styles.selected, archived && styles.archived)}
      onClick={() => onOpen(id)}
      onKeyDown={pressRow}
    >
      <span className={styles.searchResultHeading}>
        <span className={styles.slot}>
          {!archived && statuses[0].state !== 'idle' && <SessionStatusDots statuses={statuses} />}
        </span>
        <span className={styles.searchResultTitle}>{title || t('session.untitled')}</span>
        {canUnarchive && (
          <span className={styles.rowActions}>
            <Tooltip label={t('actions.unarchive')} align="end">
              <button
                type="button"
                className={styles.iconButton}
                tabIndex={-1}
                aria-label={t('menu.unarchiveSession')}
                onClick={(event) => {
                  // The button lies inside the row, so the click would also open the conversation.
                  event.stopPropagation()
                  onUnarchive(id)
                }}
              >
                <ArchiveRestore size={14} aria-hidden />
              </button>
            </Tooltip>
          </span>
        )}
      </span>
      <span className={styles.searchResultMeta}>
        <span className={styles.searchResultWorkspace}>{workspace || t('group.ungrouped')}</span>
        {snippet && <span className={styles.searchResultSnippet}>{snippet}</span>}
      </span>
    </div>
  )
}
