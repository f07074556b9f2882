/*
 * Draws the conversations by workspace, lets them be opened and renamed in place, and limits how
 * many rows are drawn. SessionList groups the rows from the stores, spends one allowance of rows
 * over all groups in turn and gives each Row its own flags. Which row is being edited is kept
 * outside, in the `renaming` store, so a double click, F2 and the context menu all lead to the
 * same field.
 */
import { workspaceTitle } from '@kestrove-ai/kvr-api-remotes'
import type { SessionRow } from '@kestrove-ai/kvr-api-remotes/client'
import type { ContextMenus, HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { StateDot } from '@kestrove-ai/kvr-client-ui-primitives'
import { memo, useMemo, useState } from 'react'
import { groupSessions } from './groups.ts'

export interface SessionListServices {
  open: (sessionId: string) => void
  rename: (sessionId: string, title: string) => void
  setRenaming: (sessionId: string | null) => void
}

type Props = SlotProps & SessionListServices & HooksOf<{ renaming: ExternalStore<string | null> }> & { wide: boolean }

/** Conversations drawn at first; the older ones come when they are asked for. */
const BATCH = 100

export function SessionList(props: Props) {
  const { t, wide, open, rename, setRenaming, useSessions, useWorkspaces, useRenaming, usePanelInfo, useContextMenu } =
    props
  const sessions = useSessions()
  const workspaces = useWorkspaces()
  // Grouping goes through the whole list, so it is repeated only when one of the two snapshots
  // changes, not when a rename starts or the limit grows.
  const groups = useMemo(() => groupSessions(sessions, workspaces), [sessions, workspaces])
  const renaming = useRenaming()
  const inPanel = usePanelInfo(({ activePanelId }) => activePanelId !== null)
  const { getTriggerProps } = useContextMenu()
  const [limit, setLimit] = useState(BATCH)
  // The early returns must stay below the hooks, which React needs in the same order on every
  // render.
  if (!wide) return null
  // Before the list is ready, no groups does not yet mean no conversations.
  if (sessions.phase === 'ready' && !groups.length) return <p className="kvr-sessions-empty">{t('empty')}</p>

  let room = limit
  return (
    <div className="kvr-sessions">
      {groups.map(({ workspaceId, title, rows }) => {
        // With a limit of 100 and groups of 70, 50 and 10 rows, the first shows 70, the second 30
        // and the third none. `room` is then already -20, and without `Math.max` the slice would
        // count from the end.
        const shown = rows.slice(0, Math.max(0, room))
        // Takes off the full length, not what was drawn, so a value below zero at the end means
        // that rows are hidden and the button is needed. Exactly 100 rows leave 0 and no button.
        room -= rows.length
        const heading = title === undefined ? t('ungrouped') : workspaceTitle(title, t('workspace.default'))
        return shown.length ? (
          <section key={workspaceId ?? ''} aria-label={heading}>
            <h2>{heading}</h2>
            <ul>
              {shown.map((row) => (
                <Row
                  key={row.id}
                  row={row}
                  current={!inPanel && Boolean(row.retainedBy.mainView)}
                  renaming={renaming === row.id}
                  runningText={t('running')}
                  titleText={t('session.title')}
                  getTriggerProps={getTriggerProps}
                  open={open}
                  rename={rename}
                  setRenaming={setRenaming}
                />
              ))}
            </ul>
          </section>
        ) : null
      })}
      {room < 0 && (
        <button type="button" className="kvr-sessions-more" onClick={() => setLimit(limit + BATCH)}>
          {t('more')}
        </button>
      )}
    </div>
  )
}

interface RowProps extends SessionListServices {
  row: SessionRow
  current: boolean
  renaming: boolean
  runningText: string
  titleText: string
  getTriggerProps: ContextMenus['getTriggerProps']
}

/**
 * `memo` compares props by identity, so SessionList hands the callbacks on as they are; wrapping
 * them in a new function per row would redraw every row each time.
 */
const Row = memo(function Row(props: RowProps) {
  const { row, current, renaming, runningText, titleText, getTriggerProps, open, rename, setRenaming } = props
  const { id, displayTitle, running } = row
  if (renaming) {
    // Editing ends first, whatever the text. An empty or unchanged title is not sent: `Plan ` is
    // trimmed to `Plan` and equals the old one.
    const settle = (title: string) => {
      setRenaming(null)
      if (title && title !== displayTitle) rename(id, title)
    }
    return (
      <li>
        <input
          className="kvr-sessions-title"
          aria-label={titleText}
          defaultValue={displayTitle}
          ref={(field) => field?.select()}
          onBlur={(event) => settle(event.currentTarget.value.trim())}
          onKeyDown={(event) => {
            // While an input method is composing, Enter and Escape belong to it and must not end
            // the edit.
            if (event.nativeEvent.isComposing) return
            // Enter only leaves the field; `onBlur` then settles, so the title is sent from one
            // place.
            if (event.key === 'Enter') event.currentTarget.blur()
            if (event.key === 'Escape') setRenaming(null)
          }}
        />
      </li>
    )
  }
  return (
    <li>
      <button
        type="button"
        aria-current={current ? 'true' : undefined}
        title={displayTitle}
        onClick={() => open(id)}
        onDoubleClick={() => setRenaming(id)}
        {...getTriggerProps({ kind: 'session', value: { sessionId: id, displayTitle } }, (event) => {
          if (event.key === 'F2') setRenaming(id)
        })}
      >
        <span>{displayTitle}</span>
        {running && (
          <>
            <StateDot state="ongoing" size={7} />
            <span className="kvr-hidden">{runningText}</span>
          </>
        )}
      </button>
    </li>
  )
})
