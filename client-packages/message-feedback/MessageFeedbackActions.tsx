/*
 * Shows the like and dislike buttons of one message to users who may rate. Pointing at or focusing
 * a button starts loading the ratings; a click waits for that load, then either takes back the
 * same rating or opens the dialog for the chosen one. The pressed look comes from the shared
 * feedback state, while `pending` and `failure` belong to this message alone.
 */
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import { DislikeIcon, IconButton, LikeIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useRef, useState } from 'react'
import type { FeedbackItem, OperationResult, Rating } from './feedback-remotes.ts'
import type { MessageFeedbackController } from './message-feedback-controller.ts'
import type { Texts } from './texts.ts'

interface Operations {
  ensure: () => Promise<OperationResult>
  current: (messageId: string) => FeedbackItem | undefined
  retract: (messageId: string, rating: Rating) => Promise<OperationResult>
  openDialog: (messageId: string, rating: Rating) => void
}

type Props = SlotProps<Texts> & HooksOf<{ feedback: MessageFeedbackController }> & Operations & { messageId: string }

const CHOICES = [
  { rating: 'positive', text: 'action.like', activeText: 'action.likeActive', Icon: LikeIcon },
  { rating: 'negative', text: 'action.dislike', activeText: 'action.dislikeActive', Icon: DislikeIcon },
] as const

/**
 * The access check has a component of its own, so that the hooks of the buttons run only for users
 * who have access.
 */
export function MessageFeedbackActions(props: Props) {
  return props.useAccess('messageFeedback/put') && <FeedbackRatingButtons {...props} />
}

function FeedbackRatingButtons({ t, messageId, useFeedback, ensure, current, retract, openDialog }: Props) {
  const rating = useFeedback(({ items }) => items.get(messageId)?.rating)
  const isUnknown = useFeedback(({ status }) => status === 'error')
  const [pending, setPending] = useState(false)
  const [failure, setFailure] = useState<string>()
  // A ref, as nothing on screen depends on it. It limits the early load to one attempt for each
  // mount; a click calls `ensure` regardless.
  const prepared = useRef(false)
  const mounted = useRef(false)
  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])

  /** What is rated is known before a click, as a rule. */
  const prepare = () => {
    if (prepared.current) return
    prepared.current = true
    // The result can be dropped here, because a failed load shows through the `error` status.
    void ensure()
  }
  // With a stored `positive`, a click on like retracts it, while a click on dislike opens the
  // dialog with `negative` and stores nothing yet.
  const choose = async (chosen: Rating) => {
    setPending(true)
    setFailure(undefined)
    const loaded = await ensure()
    // The message may have left the page during the wait; then no dialog should open for it. The
    // same check follows the second wait.
    if (!mounted.current) return
    // Asks `current` after the load, since `rating` from the render in which the click happened
    // may be older.
    const isTakenBack = loaded.ok && current(messageId)?.rating === chosen
    const result = isTakenBack ? await retract(messageId, chosen) : undefined
    if (!mounted.current) return
    setPending(false)
    if (!result) openDialog(messageId, chosen)
    else if (!result.ok) setFailure(result.error.code === 'version-conflict' ? 'error.conflict' : 'error.generic')
  }

  // A failed retraction is reported ahead of a failed load, and the next click clears it.
  const problem = failure ?? (isUnknown ? 'error.load' : undefined)
  return (
    <>
      {CHOICES.map(({ rating: choice, text, activeText, Icon }) => (
        <IconButton
          key={choice}
          label={t(choice === rating ? activeText : text)}
          className="kvrFeedback_rating"
          aria-pressed={choice === rating}
          // Not `disabled`, which would take the focus away.
          aria-disabled={pending || undefined}
          onPointerEnter={prepare}
          onFocus={prepare}
          onClick={pending ? undefined : () => void choose(choice)}
        >
          <Icon filled={choice === rating} />
        </IconButton>
      ))}
      {problem && (
        <span role="status" className="kvrFeedback_problem">
          {t(problem)}
        </span>
      )}
    </>
  )
}
