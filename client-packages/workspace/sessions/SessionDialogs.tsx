/*
 * Shows the two dialogs about a session: one for a new title, one before its work is stopped and
 * it is archived. Each waits for a request from its hook and draws nothing without one. Confirming
 * calls the given action with the session id from the request, and the settle callback is handed
 * down for the dialog to end with. The lines about running work are found through text keys built
 * from kind and number.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import { useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { ConfirmDialog } from '../kit/ConfirmDialog.tsx'
import { RenameDialog } from '../kit/RenameDialog.tsx'
import { browserStyles } from '../kit/style-modules.ts'
import type { ArchiveActivityEntry, SessionArchiveRequest } from '../model/requests.ts'
import type { ArchiveDialogProps, RenameDialogProps } from '../model/surfaces.ts'
import type { Texts } from '../texts/en.ts'

/**
 * The session id as `key` mounts a new dialog when the request changes to another session, so that
 * no state of the first is left in the second.
 */
export function SessionRenameDialog({ useRenameRequest, settleSessionRename, renameSession, t }: RenameDialogProps) {
  const request = useRenameRequest()
  if (!request) return null
  const { sessionId, currentTitle } = request
  return (
    <RenameDialog
      key={sessionId}
      title={t('rename.session.title')}
      label={t('field.sessionName')}
      currentName={currentTitle}
      rename={(title) => renameSession(sessionId, title)}
      onSettle={settleSessionRename}
      t={t}
    />
  )
}

/** Asks whether the work of a session that is to be archived may be stopped. */
export function SessionArchiveConfirmDialog(props: ArchiveDialogProps) {
  const { useArchiveRequest, settleSessionArchive, stopAndArchiveSession, t } = props
  const request = useArchiveRequest()
  return (
    request && (
      <ArchiveConfirmForm
        key={request.sessionId}
        request={request}
        stopAndArchiveSession={stopAndArchiveSession}
        onSettle={settleSessionArchive}
        t={t}
      />
    )
  )
}

/**
 * Apart from its parent because `useAttempt` is a hook and may not stand behind the check for a
 * request. With the key set there, its state starts anew for another session.
 */
function ArchiveConfirmForm({
  request: { sessionId, displayTitle, activity },
  stopAndArchiveSession,
  onSettle,
  t,
}: {
  request: SessionArchiveRequest
  stopAndArchiveSession: (sessionId: string) => Promise<void>
  onSettle: () => void
  t: Translate<Texts>
}) {
  const { busy, refusal, attempt } = useAttempt(onSettle)
  return (
    <ConfirmDialog
      title={t('archive.confirm.title')}
      description={t('archive.confirm.desc', { title: displayTitle })}
      action={t('archive.confirm.action')}
      pending={t('archive.confirm.pending')}
      busy={busy}
      error={refusal}
      onConfirm={() => void attempt(() => stopAndArchiveSession(sessionId))}
      onCancel={onSettle}
      t={t}
    >
      <ul className={browserStyles.archiveActivity} aria-label={t('archive.confirm.activity')}>
        {activity.map((entry) => (
          <li key={entry.kind}>{activityLine(entry, t)}</li>
        ))}
      </ul>
    </ConfirmDialog>
  )
}

const FAMILIES: Readonly<Record<string, string>> = { subagent: 'subagents', job: 'jobs', schedule: 'schedules' }

/**
 * Two items of kind `job` give `archive.confirm.jobs.other` with `n` 2, one gives
 * `archive.confirm.jobs.one`. An entry without items counts 0 and takes `other` too.
 */
function activityLine({ kind, items = [] }: ArchiveActivityEntry, t: Translate<Texts>): string {
  if (kind === 'turn') return t('archive.confirm.turn')
  const names = items.map(({ id, label }) => label ?? id).join(t('archive.confirm.listSeparator'))
  // `hasOwn` keeps a kind such as `toString` from finding what objects inherit; it falls to
  // `other` like the rest that have no entry.
  const family = Object.hasOwn(FAMILIES, kind) ? FAMILIES[kind] : 'other'
  return t(`archive.confirm.${family}.${items.length === 1 ? 'one' : 'other'}`, { n: items.length, names, kind })
}
