/*
 * Drives both feedback remotes through a scripted host: one prompt yields an answer, which is then
 * rated, rated again and cleared. Each accepted change returns the version that the next one must
 * name. The refusals come last, when no rating is left.
 */
import * as plugin from '@kestrove-ai/kvr-feedback'
import { expect, test } from 'vitest'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'

test('an answer is rated, and a change that has not seen the last one is refused', async () => {
  await scriptedHome({ text: ['Hi.'] })
  const { root, remote } = await startHost()
  await root.plugin(plugin)
  const sessionId = await remote('sessions').call('create', {})
  await remote('sessions').call('prompt', sessionId, { text: 'Hello' })
  const agent = root.agents.get(sessionId)!
  await agent.whenIdle()
  const answer = agent.session.events.find((event) => event.type === 'assistant/message')!
  const messageId = answer.data.message.id

  const feedback = remote('messageFeedback')
  // `ifVersion` null claims that the answer has no rating yet.
  const rate = (rating: string, ifVersion: string | null, more = {}) =>
    feedback.call('put', { sessionId, messageId, rating, ifVersion, ...more })
  const first = await rate('positive', null, { note: 'Kind', category: 'task-result' })
  const item = { messageId, rating: 'positive', note: 'Kind', category: 'task-result', version: expect.any(String) }
  expect(first).toEqual({ ok: true, value: item })
  // Null is out of date now, and the refusal carries the current rating so that the page can catch
  // up.
  expect(await rate('negative', null)).toEqual({
    ok: false,
    error: { code: 'version-conflict', current: first.value },
  })
  const second = await rate('negative', first.value.version)
  expect(await feedback.call('list', { sessionId })).toEqual({ ok: true, value: { items: [second.value] } })
  await feedback.call('delete', { sessionId, messageId, ifVersion: second.value.version })
  expect(await feedback.call('list', { sessionId })).toEqual({ ok: true, value: { items: [] } })

  // The rating is deleted, so null is the right version again and no refusal here is a version
  // conflict. The note of 4001 characters is one over the limit.
  const failures = [
    [rate('positive', null, { note: ' ' }), 'note-blank'],
    [rate('positive', null, { note: 'x'.repeat(4001) }), 'note-too-large'],
    [rate('positive', null, { messageId: 'none' }), 'target-not-found'],
    [rate('positive', null, { sessionId: 'none' }), 'session-not-found'],
  ] as const
  for (const [call, code] of failures) expect(await call).toEqual({ ok: false, error: { code } })
  const record = await remote('sessionFeedback').call('record', { sessionId, text: 'Good.' })
  expect(record).toEqual({ ok: true, value: { recorded: true } })
})
