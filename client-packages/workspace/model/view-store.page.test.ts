/*
 * Drives the view store through its actions and compares the snapshots, and where it matters also
 * what lies in localStorage. Each store reads what an earlier one has left under the same key, so
 * the storage is cleared after every test to keep one test's view out of the next.
 */
import { afterEach, expect, test } from 'vitest'
import { listOf, session, workspace } from './test-lists.ts'
import { pinOrderAccounts, pinOrderSource, viewStore } from './view-store.ts'

const STORED = 'kvr.workspace.view.v5'
const usual = {
  groupBy: 'workspace',
  orderBy: 'updated',
  groupExpansion: {},
  sessionOrderByAccount: {},
  archivedFilter: 'default',
}

afterEach(() => localStorage.clear())

test("the user's order begins with what is shown, and is forgotten with its workspace", () => {
  const { actions, getSnapshot } = viewStore.create()
  const orders = () => getSnapshot().sessionOrderByAccount
  const shown = { w: ['b', 'a'], '': ['c'] }
  // While the newest comes first, both calls change nothing: the sync needs 'manual', and the mode
  // is 'updated' already.
  actions.syncSessionOrders(shown)
  actions.setOrderBy('updated', shown)
  expect(getSnapshot()).toEqual(usual)

  actions.setSessionOrder('w', ['a', 'b'], shown)
  expect(getSnapshot()).toMatchObject({ orderBy: 'manual', sessionOrderByAccount: { w: ['a', 'b'], '': ['c'] } })
  // The mode stays the same, so the empty lists don't wipe the user's order; the sync then adds v
  // beside w and ''.
  actions.setOrderBy('manual', {})
  actions.syncSessionOrders({ v: ['d'] })
  expect(orders()).toEqual({ w: ['a', 'b'], '': ['c'], v: ['d'] })
  actions.setGroupExpanded('w', false)
  actions.retainAccountKeys(['', 'v'])
  expect([orders(), getSnapshot().groupExpansion]).toEqual([{ '': ['c'], v: ['d'] }, {}])
  expect(viewStore.create().getSnapshot()).toEqual(getSnapshot())
  actions.setOrderBy('updated', {})
  expect(orders()).toEqual({})
})

test('what is pinned goes to the front of its lists', () => {
  const { actions, getSnapshot } = viewStore.create()
  const rooms = [workspace('w', ['a', 'b'])]
  const sessions = listOf(session('c', { updatedAt: 3 }), session('b', { updatedAt: 2 }), session('a'))
  const source = pinOrderSource(rooms, sessions, { pinnedSessionIds: [], archivedSessionIds: [] })
  // Reconciled with its members, w loses 'deleted' and is b, a before a goes to the front. 'gone'
  // is no list of the source and drops out.
  actions.setSessionOrder('gone', [], { w: ['b', 'deleted', 'a'] })
  actions.pinSessionOrder('a', pinOrderAccounts(rooms, 'a'), source)
  expect(getSnapshot().sessionOrderByAccount).toEqual({
    w: ['a', 'b'],
    '': ['c'],
    __flat_session_order__: ['a', 'c', 'b'],
  })
})

test.each([
  ['null', usual],
  ['[1]', usual],
  ['{', usual],
  [
    '{"groupBy":"flat","orderBy":7,"groupExpansion":{"w":true,"v":1},"sessionOrderByAccount":{"w":["a"],"v":[1]},"x":1}',
    { ...usual, groupBy: 'flat', groupExpansion: { w: true }, sessionOrderByAccount: { w: ['a'] } },
  ],
])('of %s only what can be understood is taken over', (stored, expected) => {
  localStorage.setItem(STORED, stored)
  const { actions, getSnapshot } = viewStore.create()
  expect(getSnapshot()).toEqual(expected)
  // An action makes the store write, and the comparison shows that x and the unsound entries have
  // left the storage as well.
  actions.setGroupExpanded('u', true)
  expect(JSON.parse(localStorage.getItem(STORED)!)).toEqual(getSnapshot())
})
