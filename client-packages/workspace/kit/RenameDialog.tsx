import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, Modal, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useRef, useState } from 'react'
import type { Texts } from '../texts/en.ts'
import { browserStyles } from './style-modules.ts'

interface Props {
  title: string
  /** Names the field. */
  label: string
  currentName: string
  /** A name that would change nothing. */
  storedName?: string
  isTaken?: (name: string) => boolean
  rename: (name: string) => Promise<void>
  onSettle: () => void
  t: Translate<Texts>
}

/** Asks for another name until it is taken over or the user thinks better of it. */
export function RenameDialog({ title, label, currentName, storedName, isTaken, rename, onSettle, t }: Props) {
  const [draft, setDraft] = useState(currentName)
  const { busy, refusal, forget, attempt } = useAttempt(onSettle)
  const field = useRef<HTMLInputElement>(null)
  const name = draft.trim()
  const taken = name !== '' && isTaken?.(name)
  const blocked = busy || !name || name === storedName || taken
  const confirm = () => {
    if (!blocked) void attempt(() => rename(name))
  }
  const cancel = () => {
    if (!busy) onSettle()
  }
  useEffect(() => {
    // The field lost the focus when it was disabled.
    if (refusal !== undefined) field.current?.focus()
  }, [refusal])

  return (
    <Modal
      open
      title={title}
      closeLabel={t('close')}
      onClose={cancel}
      footer={
        <>
          <Button disabled={busy} onClick={cancel}>
            {t('cancel')}
          </Button>
          <Button look="primary" disabled={blocked} onClick={confirm}>
            {t('rename')}
          </Button>
        </>
      }
    >
      <input
        ref={field}
        className={browserStyles.renameInput}
        aria-label={label}
        data-modal-autofocus
        value={draft}
        disabled={busy}
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => {
          setDraft(event.currentTarget.value)
          forget()
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          event.preventDefault()
          confirm()
        }}
      />
      {taken && (
        <div role="alert" className={browserStyles.renameError}>
          {t('conflict.named', { name })}
        </div>
      )}
      {refusal !== undefined && (
        <div role="alert" className={browserStyles.renameError}>
          {t(refusal)}
        </div>
      )}
    </Modal>
  )
}
