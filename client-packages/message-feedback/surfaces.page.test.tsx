/*
 * Tries the rating buttons and the dialog together in a browser, and the surface by itself,
 * against an in-memory host. `show` draws both components around one surface, wired as the
 * package's entry does it. The first two tests click and type as a user would, while the last two
 * drive the dialog controller directly and read its snapshots.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw, hook } from '../workspace/model/test-page.tsx'
import { FeedbackDialog } from './FeedbackDialog.tsx'
import { createFeedbackSurface } from './feedback-surface.ts'
import { MessageFeedbackActions } from './MessageFeedbackActions.tsx'
import { AWAY, feedbackHost, rated } from './test-host.ts'
import { dictionaries } from './texts.ts'

/**
 * A key without an English text shows as the key itself.
 */
const t: SlotProps['t'] = (key) => (dictionaries.en as Record<string, string>)[key] ?? key

/** The answer "a" of a conversation, and its composer. */
function show(...known: Parameters<typeof feedbackHost>) {
  const host = feedbackHost(...known)
  const { messages, dialog } = createFeedbackSurface('talk', host)
  // The tests supply only these two of the general slot props, hence the cast.
  const given = { t, useAccess: () => true } as unknown as SlotProps
  draw(
    <>
      <MessageFeedbackActions
        {...given}
        messageId="a"
        useFeedback={hook(messages)}
        ensure={() => messages.ensure()}
        current={(id) => messages.getSnapshot().items.get(id)}
        retract={(id, rating) => messages.retract(id, rating)}
        openDialog={(messageId, rating) => dialog.open({ kind: 'message', messageId, rating })}
      />
      <div data-composer-card>
        <FeedbackDialog
          {...given}
          useDialog={hook(dialog.state)}
          edit={(draft) => dialog.edit(draft)}
          submit={() => void dialog.submitDraft()}
          dismiss={() => dialog.dismiss()}
          dismissFailure={() => dialog.dismissFailure()}
          dismissToast={(seq) => dialog.dismissToast(seq)}
        />
      </div>
    </>,
  )
  return { ...host, dialog }
}

/**
 * Without `exact`, a name would also match buttons that merely contain it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a rating counts once it is submitted, and a second press takes it back', async () => {
  const { calls, refusals } = show()
  await userEvent.click(button('Good response'))
  // Typed into whatever has the focus, so this also needs the dialog to focus its text field on
  // opening. The blanks around the word must be gone from the note that is sent.
  await userEvent.keyboard('  Short. ')
  // 'Task result' replaces 'Other', and pressing it again clears the choice, which is why the
  // expected requests have no category.
  for (const category of ['Other', 'Task result', 'Task result']) await userEvent.click(button(category))
  refusals.push('note-too-large')
  await userEvent.click(button('submit'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('The description is too long')
  await userEvent.click(button('submit'))
  await expect.element(page.getByRole('status')).toHaveTextContent('Thanks for your feedback')
  const rating = { messageId: 'a', rating: 'positive', note: 'Short.', ifVersion: null }
  // The refused request and the repeated one are equal: the refusal cost the user neither the text
  // nor the rating, and version null still held.
  expect(calls).toEqual(['list', rating, rating])

  await expect.element(button('Remove rating')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(button('Remove rating')).toHaveFocus()
  refusals.push('session-not-found')
  // A space presses the focused button. The first retraction is refused and leaves the rating in
  // place, so the second still finds it and takes it back, without a dialog in either case.
  await userEvent.keyboard(' ')
  await expect.element(page.getByText('Could not save feedback')).toBeVisible()
  await userEvent.keyboard(' ')
  await expect.element(button('Good response')).toHaveAttribute('aria-pressed', 'false')
  expect(page.getByRole('dialog').elements()).toEqual([])
})

test('an answer whose rating is unknown can be judged all the same', async () => {
  const { state } = show(rated('a', 'negative'))
  // The host holds a negative rating, but it cannot be loaded. The press therefore opens the
  // dialog, where a known negative rating would have been taken back.
  state.isAway = true
  await userEvent.click(button('Bad response'))
  await expect.element(page.getByText('Could not load feedback')).toBeInTheDocument()
  await userEvent.click(button('submit'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not save feedback')
  // The next submit loads the ratings before it writes, so it names version 'old' and the host
  // accepts the change.
  state.isAway = false
  await userEvent.click(button('submit'))
  await expect.element(button('Remove rating')).toHaveAttribute('aria-pressed', 'true')
})

test('what becomes of feedback whose dialog was closed is told only when it is good news', async () => {
  const host = feedbackHost()
  const { dialog } = createFeedbackSurface('talk', host)
  const answerLate = async (answer: Awaited<ReturnType<typeof host.sessionFeedback.record>>) => {
    const sent = Promise.withResolvers<typeof answer>()
    // Takes effect although the surface already exists, because the surface looks `record` up at
    // each submission.
    host.sessionFeedback.record = () => sent.promise
    dialog.open({ kind: 'session' })
    const submitted = dialog.submitDraft()
    // Closed and opened anew while the answer is still pending, so the snapshot shows whether the
    // late answer touches the new draft.
    dialog.dismiss()
    dialog.open({ kind: 'session' })
    dialog.edit({ text: 'Another' })
    sent.resolve(answer)
    await submitted
    return dialog.state.getSnapshot()
  }
  const untouched = { text: 'Another', submitting: false, failure: null }
  // The late failure leaves no trace, neither in the new draft nor as a toast. The late success
  // below raises the toast to 1 and leaves the draft alone as well.
  expect(await answerLate(AWAY)).toMatchObject({ ...untouched, toast: 0 })
  expect(await answerLate({ ok: true, value: { ok: true, value: {} } })).toMatchObject({ ...untouched, toast: 1 })
})

test('a text is kept until it was sent, and nothing is written that could not be sent', async () => {
  const host = feedbackHost()
  // As long as this holds a code, the dialog refuses to open and reports the code as its failure.
  let missing: string | undefined
  const { dialog } = createFeedbackSurface('talk', host, () => missing)
  const shown = () => dialog.state.getSnapshot()
  dialog.open({ kind: 'message', messageId: 'a', rating: 'negative' })
  dialog.edit({ text: 'Wrong', category: 'other' })
  dialog.dismiss()
  dialog.open({ kind: 'session' })
  expect(shown()).toMatchObject({ text: '', category: null })
  missing = 'account-required'
  dialog.open({ kind: 'message', messageId: 'a', rating: 'negative' })
  expect(shown()).toMatchObject({ target: null, failure: missing })
  missing = undefined
  dialog.open({ kind: 'message', messageId: 'a', rating: 'positive' })
  // The draft belongs to the message and not to the rating: what was written for 'negative' comes
  // back for 'positive', and the barred attempt in between did not lose it.
  expect(shown()).toMatchObject({ text: 'Wrong', category: 'other', failure: null })
  await dialog.submitDraft()
  dialog.open({ kind: 'message', messageId: 'a', rating: 'negative' })
  // Once sent, the draft is gone, so the same message starts empty.
  expect(shown()).toMatchObject({ text: '', category: null })
})
