/*
 * Shows a question with a cancel button, which is marked for the focus, and a danger button that
 * carries out the removal; whether it is open is up to the caller.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, Modal } from '@kestrove-ai/kvr-client-ui-primitives'

interface RemovalDialogProps {
  t: Translate<unknown>
  isOpen: boolean
  title: string
  hint: string
  /** What the button says that does it. */
  action: string
  remove(): void
  close(): void
}

/** Asks before something is gone for good. */
export function RemovalDialog({ t, isOpen, title, hint, action, remove, close }: RemovalDialogProps) {
  return (
    <Modal
      open={isOpen}
      title={title}
      description={hint}
      closeLabel={t('close')}
      onClose={close}
      footer={
        <>
          <Button data-modal-autofocus onClick={close}>
            {t('cancel')}
          </Button>
          <Button
            look="danger"
            onClick={() => {
              // The dialog closes first and does not wait for `remove`, so a failure has to be
              // told elsewhere by the caller.
              close()
              remove()
            }}
          >
            {action}
          </Button>
        </>
      }
    />
  )
}
