import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, test } from 'vitest'
import type { SessionList, SessionRow } from './session-list.ts'
import { followStatuses } from './session-status.ts'

test('what a session did while the user looked elsewhere is news until it is looked at', () => {
  const list = createSnapshotStore<SessionList>({ phase: 'pending', ids: [], byId: {}, projectionsBySession: {} })
  const { statuses, cover, dispose } = followStatuses(list, createSnapshotStore({ archivedSessionIds: ['archived'] }))
  const show = (rows: Record<string, Partial<SessionRow>>) => {
    const byId = Object.fromEntries(
      Object.entries(rows).map(([id, row]) => [
        id,
        {
          id,
          running: false,
          retainedBy: {},
          updatedAt: 1,
          projectionValues: { lastTurn: row.running ? null : 'completed' },
          ...row,
        } as SessionRow,
      ]),
    )
    const ids = Object.keys(byId).sort((one, other) => byId[other]!.updatedAt - byId[one]!.updatedAt)
    list.set({ phase: 'ready', ids, byId, projectionsBySession: {} })
    return statuses.getSnapshot()
  }
  const running = { running: true }
  const shown = { retainedBy: { mainView: 1 } }

  expect(
    show({
      a: running,
      seen: { ...running, ...shown },
      child: { ...running, origin: 'subagent' },
      archived: running,
      idle: {},
    }),
  ).toEqual({ a: running, seen: running, child: running, archived: running })
  const news = { a: { running: false, completionUnread: true } }
  const before = show({ a: {}, seen: shown, child: { origin: 'subagent' }, archived: {}, idle: {} })
  expect(before).toEqual(news)
  expect(show({ a: {}, idle: { pendingInteraction: { kind: 'question' } } })).toEqual({
    ...news,
    idle: { running: false, pendingInteraction: { kind: 'question' } },
  })
  expect(statuses.getSnapshot().a).toBe(before.a)
  const ended = (lastTurn?: string) => ({ projectionValues: { lastTurn } })
  const failure = { a: { ...news.a, failed: true } }
  expect(show({ a: ended('max-tokens') })).toEqual(failure)
  expect(show({ a: ended() })).toEqual(failure)
  expect(show({ a: { ...ended('error'), ...shown } })).toEqual({})
  expect(show({ a: {} })).toEqual({})

  // Some turns end before anybody hears of their beginning. Whoever has stopped one knows.
  show({ a: {}, stopped: running })
  const quick = { ...ended('error'), updatedAt: 2 }
  expect(show({ a: quick, new: quick, stopped: ended('aborted') })).toEqual({ ...failure, new: failure.a })
  expect(show({ a: { ...quick, ...shown } })).toEqual({})

  // The settings stand before the conversation.
  cover(true)
  show({ a: { ...running, ...shown } })
  expect(show({ a: shown })).toEqual(news)
  cover(false)
  expect(statuses.getSnapshot()).toEqual({})

  // Of very many only the latest stay news.
  const many = (row: Partial<SessionRow>) =>
    Object.fromEntries(Array.from({ length: 1200 }, (_, index) => [`task-${index}`, row]))
  show(many(running))
  show(many({}))
  const latest = show({ ...many({}), last: {} })
  expect([Object.keys(latest).length, latest['task-199'], latest['task-200']]).toEqual([1000, undefined, news.a])

  // The application is quit while agents work and ask, and the next one says nothing of that.
  const question = { pendingInteraction: { kind: 'question' as const } }
  const asks = { ...running, ...question }
  show({ a: running, asks, 'automation-1': asks, old: { updatedAt: 2, ...shown } })
  dispose()
  const left = { a: ended(), 'automation-1': ended('interrupted'), old: { updatedAt: 2 } }
  // A task was overdue, and done before there was a page.
  show({ ...left, asks: {}, early: { updatedAt: 3 } })
  const next = followStatuses(list, createSnapshotStore({ archivedSessionIds: [] }))
  const told = { ...failure, 'automation-1': failure.a, early: news.a }
  expect(next.statuses.getSnapshot()).toEqual({ ...told, asks: { running: false, ...question } })
  show({ ...left, asks: shown, early: {} })
  show({ ...left, asks: {}, early: {} })
  expect(next.statuses.getSnapshot()).toEqual(told)
})
