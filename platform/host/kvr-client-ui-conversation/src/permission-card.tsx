/*
 * Shows the reason and detail of an approval request and passes the chosen decision to its owner.
 * Both ways of allowing must first pass the isMeant check, while a rejection goes through at once.
 */
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ApprovalDecision, UserRequest } from '@kestrove-ai/kvr-session'
import type { MouseEvent } from 'react'
import { reasonBeside, reasonIn } from './request-reason.ts'
import { useTexts } from './texts.tsx'

interface PermissionCardProps {
  request: Extract<UserRequest, { kind: 'approval' }>
  /**
   * Set as aria-disabled, which, unlike disabled, lets a button keep the keyboard focus.
   */
  busy: boolean
  isMeant: (event: MouseEvent) => boolean
  decide: (decision: ApprovalDecision) => void
}

/** What an agent wants to do, and the buttons that decide it. */
export function PermissionCard({ request: { displayReason, detail }, busy, isMeant, decide }: PermissionCardProps) {
  const t = useTexts()
  // When this comes out empty, the paragraph is left out.
  const reason = reasonBeside(detail, reasonIn(t, displayReason))
  // Builds the click handler for one decision; a click that isMeant turns down is dropped without
  // a message.
  const allow = (decision: ApprovalDecision) => (event: MouseEvent) => {
    if (isMeant(event)) decide(decision)
  }
  return (
    <>
      {reason && <p>{reason}</p>}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long command is scrolled by keyboard too. */}
      {detail && <pre tabIndex={0}>{detail}</pre>}
      <div className="kvr-request-actions">
        <Button look="primary" aria-disabled={busy} onClick={allow('allowed-once')}>
          {t('request.allowOnce')}
        </Button>
        <Button aria-disabled={busy} onClick={allow('allowed-for-conversation')}>
          {t('request.allowAll')}
        </Button>
        <Button look="quiet" aria-disabled={busy} onClick={() => decide('rejected')}>
          {t('request.reject')}
        </Button>
      </div>
    </>
  )
}
