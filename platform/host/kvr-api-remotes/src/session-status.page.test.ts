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
        { id, running: false, retainedBy: {}, projectionValues: {}, ...row } as SessionRow,
      ]),
    )
    list.set({ phase: 'ready', ids: Object.keys(byId), byId, projectionsBySession: {} })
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
  const failed = { projectionValues: { lastTurn: 'error' } }
  expect(show({ a: failed })).toEqual({ a: { ...news.a, failed: true } })
  expect(show({ a: {} })).toEqual({ a: { ...news.a, failed: true } })
  expect(show({ a: { ...failed, ...shown } })).toEqual({})
  expect(show({ a: {} })).toEqual({})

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
  const left = show({ ...many({}), last: {} })
  expect([Object.keys(left).length, left['task-199'], left['task-200']]).toEqual([1000, undefined, news.a])

  // The application is quit while agents work and ask, and the next one says nothing of that.
  const question = { pendingInteraction: { kind: 'question' as const } }
  show({ a: running, asks: { ...running, ...question } })
  dispose()
  show({ a: {}, asks: {} })
  const next = followStatuses(list, createSnapshotStore({ archivedSessionIds: [] }))
  expect(next.statuses.getSnapshot()).toEqual({ ...news, asks: { running: false, ...question } })
  show({ a: {}, asks: shown })
  show({ a: {}, asks: {} })
  expect(next.statuses.getSnapshot()).toEqual(news)
})
