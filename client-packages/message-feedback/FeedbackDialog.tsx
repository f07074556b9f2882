/*
 * Renders one conversation's feedback dialog together with the notices on how sending went. All of
 * it reads the state behind `useDialog`, and input goes back through the operations in the props,
 * so the text and category live outside these components and outlast them. A failure or a
 * thank-you is shown as a toast beside the composer, not inside the dialog.
 */
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { Button, Modal, Toast, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import type { FeedbackDialogState, FeedbackDraft } from './feedback-dialog-controller.ts'
import { CATEGORIES } from './feedback-remotes.ts'
import type { Texts } from './texts.ts'

interface Operations {
  edit: (draft: FeedbackDraft) => void
  submit: () => void
  dismiss: () => void
  dismissFailure: () => void
  dismissToast: (seq: number) => void
}

type Props = SlotProps<Texts> & HooksOf<{ dialog: ExternalStore<FeedbackDialogState> }> & Operations

/**
 * Codes that are not listed here get the generic text.
 */
const FAILURE_COPY: Readonly<Record<string, string>> = {
  'account-required': 'error.account',
  'version-conflict': 'error.conflict',
  'note-too-large': 'error.noteTooLarge',
}

/** Stands in the composer, beside which its notices appear. */
export function FeedbackDialog(props: Props) {
  const { t, useDialog, submit, dismiss, dismissFailure } = props
  const { target, submitting, failure, toast } = useDialog()
  // State rather than a ref: once the span is in the page the component renders again, and only
  // then can the card around it be found.
  const [marker, setMarker] = useState<HTMLElement | null>(null)
  const card = marker?.closest<HTMLElement>('[data-composer-card]')
  // A failure takes precedence over thanks. It can also come while the dialog is closed, when
  // `open` meets an obstacle, so its toast stands outside the modal. The keys give each new thanks
  // or different failure a fresh toast.
  return (
    <>
      <span ref={setMarker} hidden />
      {toast > 0 && !failure && <Thanks key={toast} {...props} seq={toast} card={card} />}
      {failure && (
        <Toast
          key={failure}
          look="error"
          icon={<WarningIcon />}
          text={t(FAILURE_COPY[failure] ?? 'error.generic')}
          holdMs={6000}
          anchor={card}
          onDone={dismissFailure}
        />
      )}
      <Modal
        open={target !== null}
        name="message-feedback"
        title={t('dialog.title')}
        closeLabel={t('close')}
        onClose={dismiss}
        footer={
          <Button look="primary" className="kvrFeedback_submit" busy={submitting} onClick={submit}>
            {t(submitting ? 'submitting' : 'submit')}
          </Button>
        }
      >
        <Form {...props} />
      </Modal>
    </>
  )
}

/**
 * Passes its own number when it goes. If thanks 2 replace thanks 1, the clean-up sends 1, which
 * `FeedbackDialogController.dismissToast` ignores because the state already says 2.
 */
function Thanks({ t, seq, card, dismissToast }: Props & { seq: number; card?: HTMLElement | null }) {
  // A user who comes back to this conversation has been thanked.
  useEffect(() => () => dismissToast(seq), [dismissToast, seq])
  return <Toast look="success" text={t('toast.recorded')} anchor={card} onDone={() => dismissToast(seq)} />
}

/**
 * Pressing the chosen category again clears it. The category buttons are only marked as disabled
 * while sending and still react to clicks; it is `FeedbackDialogController.edit` that drops
 * changes then.
 */
function Form({ t, useDialog, edit }: Props) {
  const { category, text, submitting } = useDialog()
  return (
    <div className="kvrFeedback_form">
      <fieldset aria-label={t('dialog.categories')}>
        {CATEGORIES.map((id) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === category}
            aria-disabled={submitting || undefined}
            onClick={() => edit({ category: id === category ? null : id })}
          >
            {t(`category.${id}`)}
          </button>
        ))}
      </fieldset>
      <textarea
        aria-label={t('dialog.detail')}
        placeholder={t('dialog.hint')}
        value={text}
        readOnly={submitting}
        onChange={(event) => edit({ text: event.currentTarget.value })}
      />
    </div>
  )
}
