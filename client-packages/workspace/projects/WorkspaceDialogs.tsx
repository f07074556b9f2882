/*
 * Draws the dialog for one requested action on a workspace and calls settleWorkspaceAction when it
 * is over. Renaming leaves the whole course to RenameDialog. Deleting stays open after it is
 * accepted until the list has lost the workspace, so that a confirmed dialog doesn't close over a
 * list that still shows it.
 */
import type { SlotProps, Translate } from '@kestrove-ai/kvr-client'
import { useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import { ConfirmDialog } from '../kit/ConfirmDialog.tsx'
import { RenameDialog } from '../kit/RenameDialog.tsx'
import type { WorkspaceActionRequest } from '../model/requests.ts'
import type { BrowserActions } from '../model/surfaces.ts'
import type { Texts } from '../texts/en.ts'

interface Props extends Pick<BrowserActions, 'renameWorkspace' | 'deleteWorkspace' | 'settleWorkspaceAction'> {
  renderSlot: SlotProps['renderSlot']
  request: WorkspaceActionRequest
  /** With the titles that are shown. */
  workspaces: readonly { workspaceId: string; title: string; path: string }[]
  t: Translate<Texts>
}

/** Renames or deletes the workspace of the request. Another request needs another `key`. */
export function WorkspaceDialogs(props: Props) {
  const { request, workspaces, renameWorkspace, settleWorkspaceAction, t } = props
  if (request.action === 'delete') return <DeleteWorkspace {...props} />
  // The workspace itself is left out by its id, so its own title doesn't count as taken. Titles
  // are compared exactly, with no trimming or folding of case here.
  return (
    <RenameDialog
      title={t('rename.workspace.title')}
      label={t('field.workspaceName')}
      currentName={request.displayTitle}
      storedName={request.storedTitle}
      isTaken={(name) =>
        workspaces.some(({ workspaceId, title }) => workspaceId !== request.workspaceId && title === name)
      }
      rename={(name) => renameWorkspace(request.workspaceId, name)}
      onSettle={settleWorkspaceAction}
      t={t}
    />
  )
}

/**
 * The path is kept from the first drawing, while isListed follows the list. A workspace that isn't
 * listed at first has no path, and so gets no notice.
 */
function DeleteWorkspace({ request, workspaces, renderSlot, deleteWorkspace, settleWorkspaceAction, t }: Props) {
  const { workspaceId, displayTitle } = request
  // It stays while the list loses the workspace.
  const [path] = useState(() => workspaces.find((workspace) => workspace.workspaceId === workspaceId)?.path)
  const [accepted, setAccepted] = useState(false)
  const { busy, refusal, attempt } = useAttempt(() => setAccepted(true))
  const isListed = workspaces.some((workspace) => workspace.workspaceId === workspaceId)
  // Both are waited for, in either order: the list may lose the workspace before or after accepted
  // is set. Cancelling settles at once, without this.
  useEffect(() => {
    if (accepted && !isListed) settleWorkspaceAction()
  }, [accepted, isListed, settleWorkspaceAction])

  return (
    <ConfirmDialog
      title={t('delete.workspace')}
      description={t('delete.desc', { name: displayTitle })}
      action={t('delete.workspace')}
      pending={t('delete.pending')}
      busy={busy}
      error={refusal}
      onConfirm={() => void attempt(() => deleteWorkspace(workspaceId))}
      onCancel={settleWorkspaceAction}
      t={t}
    >
      {path !== undefined && renderSlot('workspace.delete.notice', { path })}
    </ConfirmDialog>
  )
}
