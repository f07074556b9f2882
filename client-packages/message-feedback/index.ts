/*
 * Connects the feedback feature to the page: adds the styles as soon as the module is evaluated,
 * then registers the texts, the rating buttons and the dialog when `apply` runs. Both slot entries
 * and the `feedbackUi` service take their controllers from one map keyed by session id, so a press
 * on a button opens the very dialog that the same conversation's overlay shows. Surfaces are made
 * on first use and disposed together.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import type {} from '@kestrove-ai/kvr-client-ui-message-feedback/client'
import { addStylesOnce } from '../styles.ts'
import dialogCss from './FeedbackDialog.css?inline'
import { FeedbackDialog } from './FeedbackDialog.tsx'
import type { FeedbackDraft, Obstacle } from './feedback-dialog-controller.ts'
import type { Rating } from './feedback-remotes.ts'
import { createFeedbackSurface, type FeedbackSurface } from './feedback-surface.ts'
import actionsCss from './MessageFeedbackActions.css?inline'
import { MessageFeedbackActions } from './MessageFeedbackActions.tsx'
import { dictionaries, NS } from './texts.ts'

const PACKAGE = '@kestrove-ai/kvr-client-ui-message-feedback'

export const inject = ['slots', 'remote', 'remote.messageFeedback', 'remote.sessionFeedback', 'locale']

addStylesOnce(PACKAGE, 'FeedbackDialog', dialogCss)
addStylesOnce(PACKAGE, 'MessageFeedbackActions', actionsCss)

/** Lets the user rate answers, and say what they think of one or of a whole conversation. */
export function apply(ctx: PageContext, obstacle?: Obstacle): void {
  const { slots } = ctx
  const { messageFeedback, sessionFeedback } = ctx.remote
  const surfaces = new Map<string, FeedbackSurface>()
  // Remembers the surface on the first request, so later ones for the same id share its ratings
  // and its draft. Two surfaces for one conversation would leave the buttons opening a dialog that
  // nobody draws.
  const surfaceFor = (sessionId: string) => {
    const surface =
      surfaces.get(sessionId) ?? createFeedbackSurface(sessionId, { messageFeedback, sessionFeedback }, obstacle)
    surfaces.set(sessionId, surface)
    return surface
  }
  const openSession = (sessionId: string) => surfaceFor(sessionId).dialog.open({ kind: 'session' })

  ctx.effect(() => ctx.locale.register(NS, dictionaries), 'ui-message-feedback: dictionaries')
  // Sets nothing up and only hands back the cleanup, which disposes whatever surfaces exist by
  // then, however many conversations were opened.
  ctx.effect(
    () => () => {
      for (const surface of surfaces.values()) surface.dispose()
      surfaces.clear()
    },
    'ui-message-feedback: per-session surfaces',
  )
  ctx.provide('feedbackUi', { openSession })
  ctx.on('connection/reset', () => {
    // A cold view has not begun to load, so its first `ensure` fetches fresh ratings anyway. The
    // others, failed ones included, are loaded again.
    for (const { messages } of surfaces.values()) if (messages.getSnapshot().status !== 'cold') void messages.resync()
  })

  ctx.effect(
    () =>
      slots.inject('conversation.chat.assistant-actions', () =>
        slots.register(
          {
            name: 'conversation.chat.assistant-actions',
            id: 'feedback',
            order: 10,
            locale: NS,
            inject: (sessionId) => {
              // Counts on the slot to come with a session id, which is both the key in the map and
              // what the remote is asked with.
              const { messages, dialog } = surfaceFor(sessionId!)
              return {
                ensure: () => messages.ensure(),
                // Reads the snapshot at the time of the call, because each change replaces the map
                // of items and a captured one would go stale.
                current: (messageId: string) => messages.getSnapshot().items.get(messageId),
                retract: (messageId: string, rating: Rating) => messages.retract(messageId, rating),
                openDialog: (messageId: string, rating: Rating) => dialog.open({ kind: 'message', messageId, rating }),
                hooks: { feedback: messages },
              }
            },
          },
          MessageFeedbackActions,
        ),
      ),
    'ui-message-feedback: rating buttons',
  )
  ctx.effect(
    () =>
      slots.inject('conversation.input.overlay', () =>
        slots.register(
          {
            name: 'conversation.input.overlay',
            id: 'feedback-dialog',
            order: 2,
            locale: NS,
            inject: (sessionId) => {
              const { dialog } = surfaceFor(sessionId!)
              return {
                edit: (draft: FeedbackDraft) => dialog.edit(draft),
                // The promise is dropped because the outcome reaches the component through
                // `dialog.state`.
                submit: () => void dialog.submitDraft(),
                dismiss: () => dialog.dismiss(),
                dismissFailure: () => dialog.dismissFailure(),
                dismissToast: (seq: number) => dialog.dismissToast(seq),
                hooks: { dialog: dialog.state },
              }
            },
          },
          FeedbackDialog,
        ),
      ),
    'ui-message-feedback: dialog',
  )
  // Asked for apart from the `inject` list above, so that only this decoration depends on
  // `commandUi`.
  ctx.inject(['commandUi'], (scope) =>
    scope.effect(
      () => scope.commandUi.decorate('feedback', { available: () => true, run: openSession }),
      'ui-message-feedback: /feedback decoration',
    ),
  )
}
