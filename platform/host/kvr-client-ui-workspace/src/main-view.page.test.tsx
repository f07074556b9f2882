/*
 * Tests MainView on a small imitation of the page, and `groupSessions` on a fixed list. `page`
 * keeps the sessions in a real snapshot store, so `retain` and `create` reach MainView through the
 * subscription that `follow` sets up. `shown` reads the outcome from that same list: the rows that
 * `mainView` retains. As a created row appears only after a timer, the tests wait for the list and
 * not just for the call.
 */
import type { SessionList, SessionRow, Sessions, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, test, vi } from 'vitest'
import { groupSessions } from './groups.ts'
import { MainView } from './main-view.ts'

const row = (id: string, rest: Partial<SessionRow> = {}): SessionRow => ({
  id,
  title: id,
  displayTitle: id,
  blank: false,
  updatedAt: 0,
  running: false,
  projectionValues: {},
  retainedBy: {},
  ...rest,
})
const listOf = (...rows: SessionRow[]): SessionList => ({
  phase: 'ready',
  ids: rows.map(({ id }) => id),
  byId: Object.fromEntries(rows.map((entry) => [entry.id, entry])),
  projectionsBySession: {},
})
const item = (workspaceId: string) => ({
  workspaceId,
  title: workspaceId,
  path: `/${workspaceId}`,
  createdAt: '',
  sessionIds: [],
})
/**
 * The order counts: `w` comes first and is therefore where `follow` begins a conversation when
 * none can be shown.
 */
const workspaces: WorkspacesState = {
  state: 'ready',
  phase: 'ready',
  items: [item('w'), item('v')],
  pinnedSessionIds: [],
  archivedSessionIds: ['old'],
}

/** A page whose list, like the real one, changes at once when a session is retained and late when one is made. */
function page(rows: SessionRow[]) {
  const list = createSnapshotStore(listOf(...rows))
  const retained: string[] = []
  // Sets the list synchronously, so subscribers run while `retain` is still under way. A retain
  // takes the count from 0 to 1 and a release back to 0, which `shown` treats as not retained. For
  // an id that has left the list no row changes.
  const change = (id: string, source: string, by: number) => {
    const { byId, ids } = list.getSnapshot()
    const count = (byId[id]?.retainedBy[source] ?? 0) + by
    list.set(
      listOf(
        ...ids.map((other) => (other === id ? { ...byId[other]!, retainedBy: { [source]: count } } : byId[other]!)),
      ),
    )
  }
  const sessions = {
    list,
    create: vi.fn(async ({ workspaceId, sessionId }: { workspaceId?: string; sessionId?: string }) => {
      // A given id is a blank being reused: it comes back as it is and no row is added.
      if (sessionId) return sessionId
      // Named by the length of the list: `new0` on an empty page, `new1` when one row is there.
      const id = `new${list.getSnapshot().ids.length}`
      setTimeout(() =>
        list.set(
          listOf(row(id, { blank: true, workspaceId }), ...Object.values(list.getSnapshot().byId).map((r) => r!)),
        ),
      )
      return id
    }),
    retain(sessionId: string, { source }: { source: string }) {
      retained.push(sessionId)
      change(sessionId, source, 1)
      return { sessionId, release: () => change(sessionId, source, -1) }
    },
  }
  // Holds just what MainView touches, hence the casts. The navigation signal is never aborted, so
  // `startSession` always goes on to open or to report.
  const ctx = {
    sessions: sessions as unknown as Sessions,
    workspaces: { list: createSnapshotStore(workspaces) },
    layout: { selectPanel: vi.fn(), beginNavigation: () => new AbortController().signal },
  } as unknown as PageContext
  const failed = vi.fn()
  const shown = () => Object.values(list.getSnapshot().byId).filter((entry) => entry?.retainedBy.mainView)
  return {
    view: new MainView(ctx, failed),
    list,
    sessions,
    retained,
    failed,
    shown: () => shown().map((entry) => entry!.id),
  }
}

test('an empty page begins one conversation, and another one when that is gone', async () => {
  const { view, list, sessions, shown, failed } = page([])
  const stop = view.follow()
  await vi.waitFor(() => expect(shown()).toEqual(['new0']))
  expect(sessions.create).toHaveBeenCalledExactlyOnceWith({ workspaceId: 'w', sessionId: undefined })

  // The shown `new0` is missing from this list, so the check in `follow` replaces it. `other` is
  // not blank and cannot be reused, which makes a second creation necessary.
  list.set(listOf(row('other')))
  await vi.waitFor(() => expect(shown()).toEqual(['new1']))
  expect(sessions.create).toHaveBeenCalledTimes(2)
  expect(failed).not.toHaveBeenCalled()
  stop()
  expect(shown()).toEqual([])
})

test('a conversation that is chosen while the page begins one stays', async () => {
  const { view, list, sessions, shown } = page([row('a')])
  const stop = view.follow()
  expect(sessions.create).toHaveBeenCalledOnce()
  view.openSession('a')
  await vi.waitFor(() => expect(list.getSnapshot().ids).toHaveLength(2))
  // One more timer turn lets the pending replacement finish. It finds `a` shown where nothing was
  // shown before, and leaves it.
  await new Promise((resolve) => setTimeout(resolve))
  expect(shown()).toEqual(['a'])
  stop()
})

test('a new conversation stays in the workspace of the present one and takes a blank that is there', async () => {
  const { view, sessions, shown, failed } = page([
    row('a', { workspaceId: 'v' }),
    row('b', { workspaceId: 'v', blank: true }),
  ])
  // No workspace is passed below, so `v` is taken from `a`, and the blank `b` of that workspace is
  // used.
  view.openSession('a')
  await view.startSession()
  expect(sessions.create).toHaveBeenLastCalledWith({ workspaceId: 'v', sessionId: 'b' })
  expect(shown()).toEqual(['b'])

  // A refused creation is reported and the view keeps `b`.
  sessions.create.mockRejectedValueOnce(new Error('no room'))
  await view.startSession('w')
  expect(failed.mock.lastCall![0].message).toBe('no room')
  expect(shown()).toEqual(['b'])
})

test('the list shows what people wrote, by workspace', () => {
  const sessions = listOf(
    row('1', { workspaceId: 'v' }),
    row('2'),
    row('3', { workspaceId: 'w' }),
    row('blank', { blank: true }),
    row('old'),
    row('helper', { origin: 'subagent' }),
    row('4', { workspaceId: 'gone' }),
    row('5', { workspaceId: 'v' }),
  )
  // Groups stand in the order of their first row: `1` puts `v` in front, then `2` opens the group
  // without a workspace. `4` joins it because `gone` is not a known workspace.
  expect(groupSessions(sessions, workspaces).map(({ title, rows }) => [title, rows.map(({ id }) => id)])).toEqual([
    ['v', ['1', '5']],
    [undefined, ['2', '4']],
    ['w', ['3']],
  ])
})
