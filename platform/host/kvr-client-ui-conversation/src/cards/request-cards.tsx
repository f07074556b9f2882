import { useAttempt, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import type { UserAnswer, UserRequest } from '@kestrove-ai/kvr-session'
import MessageCircleQuestion from 'lucide-react/icons/message-circle-question-mark'
import ShieldAlert from 'lucide-react/icons/shield-alert'
import { type MouseEvent, type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { useTexts } from '../use-texts.ts'
import { PermissionCard } from './permission-card.tsx'
import { QuestionCard } from './question-card.tsx'

/** How long the cards must have stood still, and nobody have clicked, before a click on them can allow anything. */
const STEADY_MS = 500

/** Fails with a sentence for the user. */
export type AnswerRequest = (requestId: string, answer: UserAnswer) => Promise<void>

interface RequestsProps {
  requests: readonly UserRequest[]
  turn?: string
  answer: AnswerRequest
}

/** What the agent waits for the user to decide. Answered here or elsewhere, a card goes when its request is over. */
export function Requests({ requests, turn, answer }: RequestsProps) {
  const restlessAt = useRef(0)
  const ids = requests.map(({ id }) => id).join()
  useLayoutEffect(() => {
    if (ids) restlessAt.current = performance.now()
  }, [ids])
  // A click that was meant for what stood here a moment ago allows nothing. Keys have a detail of 0.
  const isMeant = ({ detail }: MouseEvent) => {
    if (detail === 0) return true
    const now = performance.now()
    const isSteady = now - restlessAt.current > STEADY_MS
    // Whoever clicks on quickly has not read anything meanwhile.
    if (!isSteady) restlessAt.current = now
    return isSteady
  }
  return requests.map((request) => (
    <Card key={request.id} request={request} answer={answer}>
      {(send, busy) =>
        request.kind === 'question' ? (
          <QuestionCard
            request={request}
            turn={turn}
            busy={busy}
            send={(answers) => send({ kind: 'question', answers })}
          />
        ) : (
          <PermissionCard
            request={request}
            busy={busy}
            isMeant={isMeant}
            decide={(kind) => send({ kind: 'approval', decision: kind })}
          />
        )
      }
    </Card>
  ))
}

interface CardProps {
  request: UserRequest
  answer: AnswerRequest
  children: (send: (answer: UserAnswer) => Promise<boolean>, busy: boolean) => ReactNode
}

function Card({ request, answer, children }: CardProps) {
  const t = useTexts()
  const id = useId()
  const card = useRef<HTMLElement>(null)
  // Once it is answered, the host takes it away.
  const { busy, refusal, attempt } = useAttempt(() => undefined)
  const send = (given: UserAnswer) => attempt(() => answer(request.id, given))
  useLayoutEffect(() => {
    const element = card.current!
    return () => {
      // The card would take the keyboard along.
      if (element.contains(document.activeElement)) fieldBeside(element)?.focus({ preventScroll: true })
    }
  }, [])
  const isApproval = request.kind === 'approval'
  const Icon = isApproval ? ShieldAlert : MessageCircleQuestion
  return (
    <section ref={card} className="kvr-request" aria-labelledby={id}>
      <h2 id={id}>
        <Icon size={16} aria-hidden />
        {t(isApproval ? 'request.approval' : 'request.question')}
        {isApproval && <code>{request.toolName}</code>}
      </h2>
      {children(send, busy)}
      {refusal && (
        <p className="kvr-request-failure" role="alert">
          <WarningIcon size={14} />
          {t(refusal)}
        </p>
      )}
    </section>
  )
}

function fieldBeside(element: HTMLElement): HTMLElement | null | undefined {
  return element
    .closest('[data-conversation-content]')
    ?.querySelector<HTMLElement>('[data-composer-card] :is(textarea, [contenteditable])')
}
