/*
 * Shows one approval request and turns a click into a decision. Both ways of allowing pass two
 * gates: the buttons stay disabled until the beginning of the reason and the end of the detail
 * have been in sight, and isMeant must accept the click. Rejecting passes neither, so it is
 * possible at once. What is decided goes to decide, and the card keeps no record of it.
 */
import { legible } from '@kestrove-ai/kvr-api-remotes'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ApprovalDecision, UserRequest } from '@kestrove-ai/kvr-session'
import { type MouseEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { useTexts } from '../use-texts.ts'
import { reasonBeside } from './request-reason.ts'

interface PermissionCardProps {
  request: Extract<UserRequest, { kind: 'approval' }>
  busy: boolean
  isMeant: (event: MouseEvent) => boolean
  decide: (decision: ApprovalDecision) => void
}

/** What an agent wants to do, and the buttons that decide it. */
export function PermissionCard({ request, busy, isMeant, decide }: PermissionCardProps) {
  const t = useTexts()
  // Without covers there is no button for the conversation, and isForGood changes only the wording
  // of the first button.
  const { displayReason, detail, covers, isForGood } = request
  // A site that has got one page's worth has got all that it wants.
  const isOnce = covers?.kind !== 'site'
  const beginning = useRef<HTMLElement>(null)
  const end = useRef<HTMLElement>(null)
  const isRead = useSeen(beginning, end)
  // Takes the decision first and returns the handler, so that both allowing buttons share the same
  // check of the click.
  const allow = (decision: ApprovalDecision) => (event: MouseEvent) => {
    if (isMeant(event)) decide(decision)
  }
  return (
    <>
      <p>
        <i ref={beginning} />
        {reasonBeside(t, displayReason, detail)}
      </p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long command is scrolled by keyboard too. */}
      <pre tabIndex={0}>
        {detail}
        <i ref={end} />
      </pre>
      {covers && <p>{t('request.covers', { what: t(`allowed.${covers.kind}`, { name: legible(covers.name) }) })}</p>}
      <div className="kvr-request-actions">
        {isOnce && (
          <Button look="primary" disabled={!isRead} aria-disabled={busy} onClick={allow('allowed-once')}>
            {t(isForGood ? 'request.allow' : 'request.allowOnce')}
          </Button>
        )}
        {covers && (
          <Button
            look={isOnce ? undefined : 'primary'}
            disabled={!isRead}
            aria-disabled={busy}
            onClick={allow('allowed-for-conversation')}
          >
            {t('request.allowAll')}
          </Button>
        )}
        <Button look="quiet" aria-disabled={busy} onClick={() => decide('rejected')}>
          {t('request.reject')}
        </Button>
        {!isRead && <small>{t('request.unread')}</small>}
      </div>
    </>
  )
}

/** Whether all of the marks have been in sight, each at some time. */
function useSeen(...marks: RefObject<HTMLElement | null>[]): boolean {
  const [seen, setSeen] = useState(false)
  // The rest parameter is a new array on each render. The ref keeps the first one, so the effect
  // can run once without depending on it.
  const watched = useRef(marks)
  useEffect(() => {
    // Refs are set before effects run, so each mark is there, provided that both are drawn on the
    // first render.
    const unseen = new Set(watched.current.map((mark) => mark.current!))
    const observer = new IntersectionObserver(
      (entries) => {
        // A mark is only ever taken out, so one that is scrolled away again still counts as seen.
        for (const { isIntersecting, target } of entries) if (isIntersecting) unseen.delete(target as HTMLElement)
        setSeen(!unseen.size)
      },
      { threshold: 1 },
    )
    for (const mark of unseen) observer.observe(mark)
    return () => observer.disconnect()
  }, [])
  return seen
}
