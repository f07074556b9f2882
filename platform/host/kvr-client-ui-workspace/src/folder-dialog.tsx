/*
 * Lets the user walk through the host's folders in a modal and hands back the path of the folder
 * that is listed. The start, the way up, a click on a child and a typed path all go through `go`,
 * which stores either a new listing or a failure text. The choose button gives the path of the
 * listing, not what stands in the field, so a typed path counts only once it has been submitted
 * and listed.
 */
import type { RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, IconButton, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import type { DirectoryListing } from '@kestrove-ai/kvr-host-directory-picker-auto'
import ArrowUp from 'lucide-react/icons/arrow-up'
import Folder from 'lucide-react/icons/folder'
import { useEffect, useState } from 'react'

export interface FolderServices {
  /** Without a path: the user's home. */
  listFolder: (path?: string) => Promise<RemoteAnswer<DirectoryListing>>
}

interface Props extends FolderServices {
  t: Translate
  onChoose: (path: string) => void
  onClose: () => void
}

/** Finds a folder on the host's machine where the system has no dialog for it. */
export function FolderDialog({ t, listFolder, onChoose, onClose }: Props) {
  const [listing, setListing] = useState<DirectoryListing>()
  const [failure, setFailure] = useState('')
  // A failed answer leaves the former listing in place, so the user can go on from there; the next
  // good answer clears the message.
  const go = async (path?: string) => {
    const answer = await listFolder(path)
    setFailure(answer.ok ? '' : answer.error.message)
    if (answer.ok) setListing(answer.value)
  }
  // Runs once, without a path. `void` matters: React would take a returned promise for a cleanup
  // function.
  useEffect(() => void go(), [])

  return (
    <Modal
      open
      title={t('workspace.choose')}
      closeLabel={t('close')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('cancel')}</Button>
          <Button look="primary" disabled={!listing} onClick={() => onChoose(listing!.path)}>
            {t('folder.choose')}
          </Button>
        </>
      }
    >
      <form
        className="kvr-folders-path"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew. The
          // field is uncontrolled and keyed by the listed path: going from `/a` to `/a/b` mounts a
          // new field with `/a/b`, while a failed step keeps what was typed.
          event.preventDefault()
          void go(String(new FormData(event.currentTarget).get('path')))
        }}
      >
        <IconButton
          label={t('folder.up')}
          disabled={!listing?.parent}
          onClick={() => listing?.parent && void go(listing.parent)}
        >
          <ArrowUp size={16} aria-hidden />
        </IconButton>
        <input
          key={listing?.path}
          name="path"
          aria-label={t('folder.path')}
          defaultValue={listing?.path}
          spellCheck={false}
          data-modal-autofocus
        />
      </form>
      {failure && (
        <p className="kvr-folders-failure" role="alert">
          {failure}
        </p>
      )}
      <ul className="kvr-folders">
        {listing?.directories.map(({ name, path }) => (
          <li key={path}>
            <button type="button" onClick={() => void go(path)}>
              <Folder size={15} aria-hidden />
              {name}
            </button>
          </li>
        ))}
        {listing?.directories.length === 0 && <li>{t('folder.empty')}</li>}
      </ul>
    </Modal>
  )
}
