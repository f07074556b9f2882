/*
 * Runs the api on a fake clock against a scripted main process, and checks when it asks, what it
 * tells its subscribers and which answers it refuses. Requests are logged as short texts such as
 * 'GET /', and looking at the log empties it, so each expectation covers what was asked since the
 * last look. Whether the document is visible is faked as well, because polling depends on it.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopUpdatesView } from '../updates-contract.ts'
import { createDesktopUpdatesApi } from './desktop-updates-api.ts'

const view = (phase: DesktopUpdatesView['phase'], more: object = {}) => ({
  currentVersion: '1',
  phase,
  canDownload: true,
  ...more,
})

/** Read at once, unlike a real answer, for which no clock could be moved on. */
const answer = (content?: unknown, status = 200) => ({
  ok: status === 200,
  status,
  // Missing content rejects as a body that isn't JSON would, which a refusal has to survive
  // without losing its status.
  json: async () => content ?? Promise.reject(new SyntaxError('no JSON')),
})
type Answer = ReturnType<typeof answer>

/** The main process; `answer` can be replaced at any time, also by one that keeps the page waiting. */
function mainProcess(first: object) {
  const asked: string[] = []
  const now = { answer: (): Answer | Promise<Answer> => answer(first) }
  const api = createDesktopUpdatesApi(async (path, { method, body }) => {
    // Gives 'GET /' for a reading and 'POST /download {}' for a command; the filter drops the body
    // that a reading lacks.
    asked.push([method, path.replace('/api/desktop/updates', '') || '/', body].filter(Boolean).join(' '))
    return now.answer()
  })
  const says = (next: object) => {
    // Holds from the next request on. One already under way keeps the answer it was given.
    now.answer = () => answer(next)
  }
  return { api, now, says, asked: () => asked.splice(0) }
}

const visibility = vi.spyOn(document, 'visibilityState', 'get')
const show = (state: DocumentVisibilityState) => {
  // Set before the event, since the listener reads the state as soon as it is called.
  visibility.mockReturnValue(state)
  document.dispatchEvent(new Event('visibilitychange'))
}
/**
 * The async variant also lets promises settle, without which no next poll would be scheduled.
 * `pass(0)` does just that.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

beforeEach(() => {
  vi.useFakeTimers()
  // The spy outlives a test, so a document left hidden by one is shown again for the next.
  show('visible')
  onTestFinished(() => void vi.useRealTimers())
})

test('one reading serves all who watch, and none is made when none watches', async () => {
  const { api, says, asked } = mainProcess(view('idle'))
  const seen: string[] = []
  const watch = (name: string) => api.subscribe(({ phase }) => void seen.push(`${name} ${phase}`))
  const leave = [watch('a'), watch('b')]
  // One second short of the idle interval, so the single request is the first reading, shared by
  // both.
  await pass(29)
  expect(asked()).toEqual(['GET /'])
  says(view('up-to-date'))
  await pass(1)
  expect(seen.splice(0)).toEqual(['a idle', 'b idle', 'a up-to-date', 'b up-to-date'])
  leave.push(watch('c'))
  // The newcomer hears the last view inside `subscribe`, before its own reading is answered.
  expect(seen).toEqual(['c up-to-date'])

  await pass(0)
  asked()
  show('hidden')
  await pass(90)
  expect(asked()).toEqual([])
  show('visible')
  // Each is called twice: the second call finds its subscriber gone and must do nothing.
  for (const end of [...leave, ...leave]) end()
  await pass(90)
  // This is the reading begun on becoming visible. It was dropped when the last one left, and its
  // timeout must be gone too.
  expect(asked()).toEqual(['GET /'])
  expect(vi.getTimerCount()).toBe(0)
})

test('what moves is read every second, what fails or never changes is not', async () => {
  const { api, now, says, asked } = mainProcess(view('downloading'))
  const failed = vi.fn()
  onTestFinished(api.subscribe(() => undefined, failed))
  await pass(3)
  // One reading at once and one after each of the three seconds.
  expect(asked()).toHaveLength(4)
  now.answer = () => Promise.reject(new TypeError('no connection'))
  await pass(30)
  // The reading at second 4 fails, and the next is due 30 seconds later, at 34, just beyond this
  // wait. The listener is called once, without arguments.
  expect([asked().length, failed.mock.calls]).toEqual([1, [[]]])
  says(view('up-to-date', { pluginUpdate: 'checking' }))
  await pass(3)
  // Seconds 34, 35 and 36: a plugin check counts as movement although the phase is at rest.
  expect(asked()).toHaveLength(3)
  says(view('unavailable'))
  await pass(300)
  expect(asked()).toHaveLength(1)
})

test('a command is followed while it runs, and its answer is the last word', async () => {
  const { api, now, says, asked } = mainProcess(view('available'))
  const seen: string[] = []
  onTestFinished(api.subscribe(({ phase }) => void seen.push(phase)))
  await pass(0)
  const download = Promise.withResolvers<Answer>()
  now.answer = () => download.promise
  const ended = api.download()
  // The download has already taken its pending answer, so this one reaches only the readings made
  // meanwhile.
  says(view('downloading'))
  await pass(2)
  const reading = Promise.withResolvers<Answer>()
  now.answer = () => reading.promise
  await pass(1)
  download.resolve(answer(view('ready')))
  expect(await ended).toEqual(view('ready'))
  // The third reading began before the download ended and is answered after it. Were it published,
  // the page would fall back from ready to downloading.
  reading.resolve(answer(view('downloading')))
  await pass(29)
  expect(seen).toEqual(['available', 'downloading', 'downloading', 'ready'])
  expect(asked()).toEqual(['GET /', 'POST /download {}', 'GET /', 'GET /', 'GET /'])

  says({ accepted: false, view: view('downloading', { latestVersion: '3' }) })
  expect(await api.install()).toBeUndefined()
  expect(seen.at(-1)).toBe('downloading')
  says({ accepted: true })
  await api.install()
  // An accepted install carries no view, so nothing is added to the five already seen.
  expect(seen).toHaveLength(5)
})

const INVALID = 'kvr-plugin-desktop: invalid update response'
const INVALID_INSTALL = 'kvr-plugin-desktop: invalid update install response'
const progress = { percent: 1, transferred: 1, total: 1, bytesPerSecond: 1 }

// A refusal is reported with the reason it gives, or else with its status. The other rows arrive
// with status 200 and must fail on their content.
test.each<[string, 'check' | 'install', Answer, string]>([
  ['a refusal with its reason', 'check', answer({ error: 'forbidden' }, 403), 'forbidden'],
  ['another refusal', 'check', answer(undefined, 500), 'update request failed with status 500'],
  ['no version', 'check', answer(view('idle', { currentVersion: '' })), INVALID],
  ['a long version', 'check', answer(view('idle', { latestVersion: '1'.repeat(256) })), INVALID],
  ['a strange phase', 'check', answer(view('new' as never)), INVALID],
  ['no word on plugins', 'check', answer(view('idle', { pluginUpdate: null })), INVALID],
  ['half a progress', 'check', answer(view('idle', { progress: { ...progress, total: null } })), INVALID],
  ['two answers', 'install', answer({ accepted: true, view: view('idle') }), INVALID_INSTALL],
  ['a strange view', 'install', answer({ accepted: false, view: {} }), INVALID],
])('%s is a failure', async (_, command, wrong, message) => {
  const { api, now } = mainProcess({})
  now.answer = () => wrong
  await expect(api[command]()).rejects.toThrow(message)
})

test('a reading keeps what is known and no more, can be cancelled, and does not wait for ever', async () => {
  const known = view('downloading', { latestVersion: '', progress })
  // `secret` and `file` must not come through: the view is built from known fields.
  const { api, now } = mainProcess({ ...known, secret: 1, progress: { ...progress, file: '/home' } })
  expect(await api.read()).toEqual(known)
  now.answer = () => new Promise(() => undefined)
  // The expectation is attached before the clock moves, so the rejection never goes unhandled.
  // Cancelling the other reading must leave this one waiting for its timeout.
  const late = expect(api.read()).rejects.toThrow('update status request timed out')
  const cancel = new AbortController()
  const cancelled = expect(api.read(cancel.signal)).rejects.toThrow('enough')
  cancel.abort(new Error('enough'))
  await cancelled
  await pass(10)
  await late
})
