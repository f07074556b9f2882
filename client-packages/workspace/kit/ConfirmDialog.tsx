import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ReactNode } from 'react'
import type { Texts } from '../texts/en.ts'
import { browserStyles } from './style-modules.ts'

interface Props {
  title: string
  description: string
  /** What the button that does it says, and what shows while it is being done. */
  action: string
  pending: string
  busy: boolean
  error: string | undefined
  onConfirm: () => void
  onCancel: () => void
  children?: ReactNode
  t: Translate<Texts>
}

/** Asks before something is lost. Nothing closes it while that is being done. */
export function ConfirmDialog(props: Props) {
  const { title, description, action, pending, busy, error, onConfirm, onCancel, children, t } = props
  const cancel = () => {
    if (!busy) onCancel()
  }
  return (
    <Modal
      open
      title={title}
      description={description}
      closeLabel={t('close')}
      onClose={cancel}
      footer={
        <>
          <Button data-modal-autofocus disabled={busy} onClick={cancel}>
            {t('cancel')}
          </Button>
          <Button busy={busy} className={browserStyles.deleteAction} onClick={onConfirm}>
            {action}
          </Button>
        </>
      }
    >
      {children}
      {busy && (
        <div role="status" className={browserStyles.deleteStatus}>
          {pending}
        </div>
      )}
      {error !== undefined && (
        <div role="alert" className={browserStyles.renameError}>
          {t(error)}
        </div>
      )}
    </Modal>
  )
}
