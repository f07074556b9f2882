import type { Translate } from '@kestrove-ai/kvr-client'
import Archive from 'lucide-react/icons/archive'
import MessagesSquare from 'lucide-react/icons/messages-square'
import { browserStyles as styles } from '../kit/style-modules.ts'
import type { RowState } from '../model/session-model.ts'
import type { Texts } from '../texts/en.ts'

interface EmptySessionsProps {
  isReady: boolean
  rowState: RowState
  onLeaveArchivedOnly: () => void
  t: Translate<Texts>
}

/** Stands in place of the conversations where there are none. */
export function EmptySessions({ isReady, rowState, onLeaveArchivedOnly, t }: EmptySessionsProps) {
  // Thousands of conversations are still on their way when the page is drawn for the first time.
  if (!isReady) return null
  if (rowState.archivedFilter !== 'only')
    return (
      <div className={styles.emptyState} data-row-key="empty">
        <MessagesSquare size={24} aria-hidden />
        {t('empty.none')}
      </div>
    )
  return (
    <div className={styles.emptyState} data-row-key="empty">
      <Archive size={24} aria-hidden />
      {t('empty.noneArchived')}
      <button type="button" className={styles.emptyAction} onClick={onLeaveArchivedOnly}>
        {t('empty.viewOthers')}
      </button>
    </div>
  )
}
