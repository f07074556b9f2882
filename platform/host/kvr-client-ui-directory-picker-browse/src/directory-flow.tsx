import type { RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import type { Translate } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Button, IconButton, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import type { DirectoryListing } from '@kestrove-ai/kvr-host-directory-picker-auto'
import ArrowUp from 'lucide-react/icons/arrow-up'
import Folder from 'lucide-react/icons/folder'
import { type FormEvent, useEffect, useMemo, useRef, useState } from 'react'
import { SystemDialog } from './system-dialog.tsx'
import type { Texts } from './texts.ts'

interface Props {
  /** Without a path: the user's home. */
  list: (path?: string) => Promise<RemoteAnswer<DirectoryListing>>
  /** Answers the path of the new folder. */
  createDirectory: (parent: string, name: string) => Promise<RemoteAnswer<string>>
  t: Translate<Texts>
  open: boolean
  /** The folder that was picked is being taken over. */
  busy: boolean
  onPicked: (path: string) => void
  onCancel: () => void
  onError: (message: string) => void
}

/** The folder around the last one that was picked: the next one is often its neighbour. */
const lastPlace = createSnapshotStore<string | null>(null, { persist: 'kvr.directoryPicker.lastPlace' })

/** Lets the user find a folder of the host's machine, or make one. */
export function DirectoryFlow(props: Props) {
  if (!props.open) return null
  return globalThis.__KVR_DESKTOP_PICK_DIRECTORY__ ? <SystemDialog {...props} /> : <DirectoryBrowser {...props} />
}

function DirectoryBrowser({ t, busy, onPicked, onCancel, onError, list, createDirectory }: Props) {
  const [listing, setListing] = useState<DirectoryListing>()
  const [path, setPath] = useState('')
  const [failure, setFailure] = useState('')
  const lastRequest = useRef(0)

  /** Answers nothing when the user has gone elsewhere meanwhile, or when it failed. */
  const ask = async <T,>(work: Promise<RemoteAnswer<T>>): Promise<T | undefined> => {
    const request = ++lastRequest.current
    const answer = await work
    if (request !== lastRequest.current) return undefined
    if (answer.ok) return answer.value
    if (listing) setFailure(answer.error.message)
    else onError(answer.error.message)
    return undefined
  }
  const go = async (target?: string) => {
    const found = await ask(list(target))
    if (!found) return
    setListing(found)
    setPath(found.path)
    setFailure('')
  }
  const choose = async () => {
    // The field may name a folder that was never visited.
    const found = await ask(list(path))
    if (!found) return
    lastPlace.set(found.parent)
    onPicked(found.path)
  }
  const create = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    const created = await ask(createDirectory(listing!.path, String(new FormData(event.currentTarget).get('name'))))
    if (created) await go(created)
  }
  const begin = async () => {
    const last = lastPlace.getSnapshot()
    const isThere = last !== null && (await list(last)).ok
    // Whoever has closed the dialog meanwhile, or gone on, is where they want to be.
    if (lastRequest.current === 0) await go(isThere ? last : undefined)
  }
  useEffect(() => {
    void begin()
    return () => {
      lastRequest.current += 1
    }
  }, [])

  // There can be thousands, which need not be drawn anew for each letter of a path.
  const folders = useMemo(
    () =>
      listing?.directories.map((directory) => (
        <li key={directory.path}>
          <button type="button" onClick={() => void go(directory.path)}>
            <Folder size={15} aria-hidden />
            {directory.name}
          </button>
        </li>
      )),
    [listing],
  )

  return (
    <Modal
      open
      title={t('title')}
      closeLabel={t('close')}
      onClose={() => busy || onCancel()}
      footer={
        <>
          <Button disabled={busy} onClick={onCancel}>
            {t('cancel')}
          </Button>
          <Button look="primary" busy={busy} disabled={!path} onClick={() => void choose()}>
            {t('choose')}
          </Button>
        </>
      }
    >
      <fieldset className="kvr-directory-flow" disabled={busy}>
        <form
          onSubmit={(event) => {
            event.preventDefault()
            void go(path)
          }}
        >
          <IconButton label={t('up')} disabled={listing?.parent == null} onClick={() => void go(listing!.parent!)}>
            <ArrowUp size={16} aria-hidden />
          </IconButton>
          <input
            aria-label={t('path')}
            value={path}
            onChange={(event) => setPath(event.target.value)}
            spellCheck={false}
            data-modal-autofocus
          />
        </form>
        {failure && <p role="alert">{t(failure)}</p>}
        <ul>
          {folders}
          {!listing?.directories.length && <li>{t(listing ? 'empty' : 'loading')}</li>}
        </ul>
        {/* Windows shows its drives in a place that is no folder. */}
        {listing?.path && (
          <form key={listing.path} onSubmit={create}>
            <input name="name" aria-label={t('newName')} placeholder={t('newName')} required spellCheck={false} />
            <Button type="submit">{t('create')}</Button>
          </form>
        )}
      </fieldset>
    </Modal>
  )
}
