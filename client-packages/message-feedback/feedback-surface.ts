/*
 * Builds the two controllers behind one conversation's feedback and joins them. What the dialog
 * submits goes to the rating controller when its target is a message, and straight to the session
 * remote otherwise. Both work for the same session id, and one dispose call ends both.
 */
import { FeedbackDialogController, type Obstacle } from './feedback-dialog-controller.ts'
import type { MessageFeedbackRemote, SessionFeedbackRemote } from './feedback-remotes.ts'
import { OK, resultOf } from './feedback-remotes.ts'
import { MessageFeedbackController } from './message-feedback-controller.ts'

export interface FeedbackSurface {
  readonly messages: MessageFeedbackController
  readonly dialog: FeedbackDialogController
  dispose(): void
}

/** Everything that one conversation needs to be judged. */
export function createFeedbackSurface(
  sessionId: string,
  remote: { messageFeedback: MessageFeedbackRemote; sessionFeedback: SessionFeedbackRemote },
  obstacle?: Obstacle,
): FeedbackSurface {
  const messages = new MessageFeedbackController(sessionId, remote.messageFeedback)
  const dialog = new FeedbackDialogController(async (target, entry) => {
    if (target.kind === 'message') return messages.rate(target.messageId, target.rating, entry)
    const result = resultOf(await remote.sessionFeedback.record({ sessionId, ...entry }))
    // The host's value is dropped on success, so both branches give the dialog the same plain
    // result. A failure passes on as it is.
    return result.ok ? OK : result
  }, obstacle)
  return {
    messages,
    dialog,
    dispose() {
      messages.dispose()
      dialog.dispose()
    },
  }
}
