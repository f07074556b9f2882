import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, Modal } from '@kestrove-ai/kvr-client-ui-primitives'

interface ConfirmDialogProps {
  t: Translate<unknown>
  title: string
  hint: string
  /** What the button says that does it. */
  action: string
  /** Nothing closes the dialog while it is being done. */
  busy?: boolean
  refusal?: string
  confirm(): void
  close(): void
}

/** Asks before something is gone for good. */
export function ConfirmDialog({ t, title, hint, action, busy, refusal, confirm, close }: ConfirmDialogProps) {
  const cancel = () => busy || close()
  return (
    <Modal
      open
      title={title}
      description={hint}
      closeLabel={t('close')}
      onClose={cancel}
      footer={
        <>
          <Button data-modal-autofocus disabled={busy} onClick={cancel}>
            {t('cancel')}
          </Button>
          <Button look="danger" busy={busy} onClick={confirm}>
            {action}
          </Button>
        </>
      }
    >
      {refusal && <p role="alert">{t(refusal)}</p>}
    </Modal>
  )
}
