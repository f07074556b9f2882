/*
 * Checks how the controller queues changes and settles them with the host. Each test starts from
 * `talk`, which puts the controller beside the handles of an in-memory host. Through these a test
 * alters the stored items, queues refusals or takes the host away, and then compares the recorded
 * calls and the ratings that are left.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { MessageFeedbackController } from './message-feedback-controller.ts'
import { AWAY, feedbackHost, rated } from './test-host.ts'

function talk(...known: Parameters<typeof feedbackHost>) {
  const host = feedbackHost(...known)
  const controller = new MessageFeedbackController('talk', host.messageFeedback)
  const ratings = () =>
    [...controller.getSnapshot().items.values()].map(({ messageId, rating }) => `${messageId} ${rating}`)
  return { ...host, controller, ratings }
}

test('ratings are loaded once, and each change is made on what the one before has left', async () => {
  const { controller, calls, ratings } = talk(rated('a', 'positive'))
  await Promise.all([controller.ensure(), controller.ensure()])
  const results = await Promise.all([
    controller.rate('b', 'positive', { text: 'Good' }),
    controller.rate('b', 'negative', { category: 'other' }),
    controller.retract('b', 'positive'),
    controller.retract('a', 'positive'),
  ])
  expect(results).toEqual(results.map(() => ({ ok: true })))
  // The two `ensure` calls share one 'list'. The first put is call number 2, so the host names its
  // version 'change 2', which the next put must send. By then b is negative, so retracting its
  // positive rating sends nothing.
  expect(calls).toEqual([
    'list',
    { messageId: 'b', rating: 'positive', note: 'Good', ifVersion: null },
    { messageId: 'b', rating: 'negative', category: 'other', ifVersion: 'change 2' },
    { messageId: 'a', ifVersion: 'old' },
  ])
  expect(ratings()).toEqual(['b negative'])
})

test('what was changed elsewhere is taken over, and what the host refuses changes nothing', async () => {
  const { controller, items, refusals, ratings } = talk(rated('a', 'positive'), rated('b', 'positive'))
  await controller.ensure()
  // Changes the host behind the controller's back. Its view still has version 'old' for both, so
  // both changes are refused and the view takes over what the host has: a as negative, b as gone.
  items.set('a', rated('a', 'negative', 'theirs'))
  items.delete('b')
  const conflict = { ok: false, error: { code: 'version-conflict', message: 'feedback changed elsewhere' } }
  expect(await controller.retract('a', 'positive')).toEqual(conflict)
  expect(await controller.rate('b', 'negative', {})).toEqual(conflict)
  expect(ratings()).toEqual(['a negative'])
  // Each refusal answers one change. The first code has a text of its own, the second has none and
  // serves as the message itself.
  refusals.push('note-too-large', 'new-rule')
  expect(await controller.rate('a', 'positive', {})).toMatchObject({ error: { message: 'the note is too long' } })
  expect(await controller.rate('a', 'positive', {})).toMatchObject({ error: { message: 'new-rule' } })
  expect(ratings()).toEqual(['a negative'])
})

test('a host that was away is asked again, and nothing more is done once the page has no use for it', async () => {
  const { controller, calls, items, state, ratings } = talk(rated('a', 'positive'))
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  onTestFinished(() => complaint.mockRestore())
  const seen: string[] = []
  // Subscribed ahead of the recording listener, which therefore sees the states below only if a
  // fault in one listener does not stop the round.
  controller.subscribe(() => {
    throw new Error('a fault of its own')
  })
  controller.subscribe(() => void seen.push(controller.getSnapshot().status))
  state.isAway = true
  expect(await controller.rate('a', 'negative', {})).toEqual(AWAY)
  state.isAway = false
  await controller.ensure()
  expect(seen).toEqual(['loading', 'error', 'loading', 'ready'])
  expect(complaint).toHaveBeenCalledWith('[ui-message-feedback] subscriber threw:', expect.any(Error))

  items.set('b', rated('b', 'negative'))
  await controller.resync()
  expect(ratings()).toEqual(['a positive', 'b negative'])
  // The turn starts in a promise callback, after `dispose` has run, so the change never reaches
  // the host and `calls` stays at three.
  const late = controller.rate('a', 'negative', {})
  controller.dispose()
  expect(await late).toMatchObject({ error: { code: 'disposed' } })
  expect(calls).toEqual(['list', 'list', 'list'])
})
