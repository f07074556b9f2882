/*
 * Runs the annotated list over a snapshot store that plays the host, with projection requests that
 * stay open until a test answers them. Rows are changed through the store, which makes the list
 * recompute at once, so most checks need no waiting. The tests cover which titles are replaced,
 * which rows keep their identity, and when the host is asked, read as a string of ids in the order
 * of the requests.
 */
import type { SessionList, SessionRow } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, test, vi } from 'vitest'
import { createAnnotationSessionList } from './annotation-session-list.ts'

const tag = (count: string) => `<visual_annotations count="${count}">`

function host(titles: Record<string, string>) {
  const list = createSnapshotStore<SessionList>({ phase: 'ready', ids: [], byId: {}, projectionsBySession: {} })
  const change = (id: string, rest: Partial<SessionRow>) => {
    const { ids, byId, ...others } = list.getSnapshot()
    // For a new row title starts out equal to displayTitle; for a known one the old title wins, so
    // a later displayTitle leaves title alone.
    const row = { title: rest.displayTitle, projectionValues: {}, ...byId[id], ...rest, id } as SessionRow
    list.set({ ...others, ids: ids.includes(id) ? ids : [...ids, id], byId: { ...byId, [id]: row } })
  }
  for (const [id, displayTitle] of Object.entries(titles)) change(id, { displayTitle })
  const asked: { id: string; answer: PromiseWithResolvers<Record<string, unknown>> }[] = []
  const refreshProjections = (id: string) => {
    const answer = Promise.withResolvers<Record<string, unknown>>()
    asked.push({ id, answer })
    return answer.promise
  }
  // The rows are in place before this call, so its first update already sends requests.
  const annotated = createAnnotationSessionList({ list, refreshProjections })
  const titlesShown = () =>
    Object.values(annotated.source.getSnapshot().byId).map(({ title, displayTitle }) => [title, displayTitle])
  return { list, change, annotated, titlesShown, asked, ids: () => asked.map(({ id }) => id).join('') }
}

test('a conversation about remarks on a page has a title that can be read, and the host keeps its own', () => {
  const { list, change, annotated, titlesShown, ids } = host({
    a: tag('3'),
    b: '&lt;visual_annotations  count="1"&gt;x',
  })
  const untouched = annotated.source.getSnapshot()
  // With no title to replace, the host's snapshot is passed on as the same object.
  expect(untouched).toBe(list.getSnapshot())
  for (const id of ['a', 'b']) change(id, { projectionValues: { desktopAnnotationTitle: `网页修改 ${id}` } })
  // A null title still counts as an answer: the key is present, so c keeps its markup and is never
  // asked for.
  change('c', { displayTitle: tag('2'), projectionValues: { desktopAnnotationTitle: null } })
  expect(titlesShown()).toEqual([
    ['网页修改 a', '网页修改 a'],
    ['网页修改 b', '网页修改 b'],
    [tag('2'), tag('2')],
  ])
  expect(list.getSnapshot().byId.a!.title).toBe(tag('3'))
  expect(ids()).toBe('ab')

  const { a } = annotated.source.getSnapshot().byId
  change('c', { running: true })
  expect(annotated.source.getSnapshot().byId.a).toBe(a)
})

test.each([tag('0'), tag('03'), ` ${tag('3')}`, '<visual_annotations>', 'visual_annotations count="3"'])(
  '%j is a title like any other',
  (title) => {
    const { asked, change, titlesShown } = host({ a: title })
    change('a', { projectionValues: { desktopAnnotationTitle: 'x' } })
    expect([asked.length, titlesShown()]).toEqual([0, [[title, title]]])
  },
)

test('the host is asked for four titles at a time, and for each one once', async () => {
  const { annotated, asked, change, ids } = host(Object.fromEntries([...'abcdef'].map((id) => [id, tag('1')])))
  expect(ids()).toBe('abcd')
  // A failure frees its place just as an answer does, so e is asked for next.
  asked[1]!.answer.reject(new Error('not now'))
  await vi.waitFor(() => expect(ids()).toBe('abcde'))
  for (const { answer } of asked) answer.resolve({})
  await vi.waitFor(() => expect(ids()).toBe('abcdef'))
  asked[5]!.answer.resolve({})
  await new Promise(setImmediate)
  // The displayTitle that was inspected is unchanged, so this row is not asked for again.
  change('b', { running: true })
  expect(ids()).toBe('abcdef')
  change('b', { displayTitle: tag('2') })
  expect(ids()).toBe('abcdefb')
  // The second request for b is still open and holds one of four places, so a, c and d take the
  // other three.
  annotated.reset()
  expect(ids()).toBe('abcdefbacd')

  const last = annotated.source.getSnapshot()
  annotated.dispose()
  change('a', { displayTitle: 'renamed' })
  // Late answers still run their follow-up, which must neither ask for e and f nor touch the
  // snapshot.
  for (const { answer } of asked) answer.resolve({})
  await new Promise(setImmediate)
  expect([ids(), annotated.source.getSnapshot() === last]).toEqual(['abcdefbacd', true])
})
