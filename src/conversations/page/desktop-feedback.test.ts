/*
 * Checks that feedback is uploaded before the host stores it, and that a failed upload keeps it
 * from the host. Uploads and host calls land in one shared array, so their order can be compared
 * directly. The host's services are stubs that give one fixed answer, and the upload is a function
 * passed in place of fetch. The last test installs the page part in a Context and watches which
 * slots are filled.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { Remote } from '@kestrove-ai/kvr-client-connection/client'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { applyDesktopFeedback, desktopFeedbackRemote } from './desktop-feedback.ts'

const STORED = { ok: true, value: { ok: true, value: {} } }
const NOT_UPLOADED = { ok: false, error: { code: 'gateway/internal', message: '反馈提交失败，请重试' } }

/** What is sent, and in which order. */
function page(upload: () => Response | Promise<Response>, stored: unknown = STORED) {
  const calls: unknown[] = []
  const service = (...names: string[]) =>
    Object.fromEntries(
      names.map((name) => [
        name,
        async (input: unknown) => {
          calls.push([name, input])
          return stored
        },
      ]),
    )
  // The number stands for a member that the wrapper does not replace and has to hand through
  // unchanged.
  const host = { sessionFeedback: service('record'), messageFeedback: service('list', 'put', 'delete'), other: 1 }
  const remote = desktopFeedbackRemote(host as unknown as Remote, async (path, { body }) => {
    calls.push([path, JSON.parse(String(body))])
    return upload()
  })
  return { remote, calls }
}

const accept = () => Response.json({ ok: true })
const path = '/api/desktop/session-feedback'
const rating = { sessionId: 's', messageId: 'm', rating: 'positive', category: 'other', note: 'Good', ifVersion: 'v' }

test('what the user says is uploaded first, without what is only of use here', async () => {
  const { remote, calls } = page(accept)
  // Identity matters here: the host's own answer object comes back, not a copy.
  expect(await remote.messageFeedback.put(rating)).toBe(STORED)
  expect(await remote.messageFeedback.put({ sessionId: 's', messageId: 'm', rating: 'negative' })).toBe(STORED)
  expect(await remote.sessionFeedback.record({ sessionId: 's', text: 'Fine' })).toBe(STORED)
  // Neither messageId nor ifVersion is uploaded, while the host gets the whole rating. The note
  // travels as text, and a word on a conversation goes out as a like. Taking the calls out with
  // splice leaves the array empty for the check of list and delete.
  expect(calls.splice(0)).toEqual([
    [path, { sessionId: 's', feedbackType: 'like', category: 'other', text: 'Good' }],
    ['put', rating],
    [path, { sessionId: 's', feedbackType: 'dislike' }],
    ['put', { sessionId: 's', messageId: 'm', rating: 'negative' }],
    [path, { sessionId: 's', feedbackType: 'like', text: 'Fine' }],
    ['record', { sessionId: 's', text: 'Fine' }],
  ])
  await remote.messageFeedback.list({ sessionId: 's' })
  await remote.messageFeedback.delete({ sessionId: 's' })
  expect(calls.map((call) => (call as string[])[0])).toEqual(['list', 'delete'])
  expect(remote.other).toBe(1)
})

// An upload counts only if the status is a success and the body says ok with a real true, so a 500
// with a good body fails, and so does the string 'true'. A body that cannot be parsed and a
// rejected request end in the same refusal.
test.each<[string, () => Response | Promise<Response>]>([
  ['a refusal', () => Response.json({ ok: true }, { status: 500 })],
  ['another answer', () => Response.json({ ok: 'true' })],
  ['no JSON', () => new Response('<html>')],
  ['no connection', () => Promise.reject(new TypeError('fetch failed'))],
])('with %s the host stores nothing', async (_, upload) => {
  const { remote, calls } = page(upload)
  expect(await remote.messageFeedback.put(rating)).toEqual(NOT_UPLOADED)
  expect(await remote.sessionFeedback.record({ sessionId: 's' })).toEqual(NOT_UPLOADED)
  expect(calls.map((call) => (call as string[])[0])).toEqual([path, path])
})

test('without an account that is the reason', async () => {
  // The status 401 is looked at before the body and gives its own code, so the page can tell a
  // lacking account from a failed upload.
  const { remote } = page(() => Response.json({ ok: false }, { status: 401 }))
  expect(await remote.messageFeedback.put(rating)).toMatchObject({ ok: false, error: { code: 'account-required' } })
})

test('feedback on a conversation that the host has lost counts, as the maker has it', async () => {
  // The outer ok says that the call went through, the inner one what the host decided.
  const gone = { ok: true, value: { ok: false, error: { code: 'session-not-found' } } }
  const { remote } = page(accept, gone)
  expect(await remote.sessionFeedback.record({ sessionId: 's' })).toMatchObject({ ok: true, value: { ok: true } })
  // Only record turns a lost conversation into a success; a rating returns the host's answer as it
  // is.
  expect(await remote.messageFeedback.put(rating)).toBe(gone)
})

test('nobody is asked to judge answers where they could not sign in to send it', async () => {
  const root = new Context('page')
  onTestFinished(() => root.fiber.dispose())
  const places: string[] = []
  root.provide('slots', { inject: (place: string) => void places.push(place) })
  root.provide('locale', { register: () => undefined })
  root.provide('remote', { sessionFeedback: {}, messageFeedback: {} })
  // The page part waits for these dotted names, so they are provided besides the remote itself.
  for (const name of ['sessionFeedback', 'messageFeedback']) root.provide(`remote.${name}`, {})
  applyDesktopFeedback(root as unknown as PageContext)
  await root.fiber.await()
  expect(places).toEqual([])
  // The snapshot has no tenant and the actions still appear: the service has to exist, but nobody
  // has to be signed in.
  root.provide('velquarinAuth', { getSnapshot: () => ({ status: 'signed-out' }) })
  await vi.waitFor(() => expect(places).toContain('conversation.chat.assistant-actions'))
})
