/*
 * Tests the stores in a page with a real `localStorage`: actions and persistence, listeners that
 * throw, and how often a component renders. The tests share nothing but that storage, which is
 * cleared after each.
 */
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { createSnapshotStore, defineStore, useStore } from './index.ts'

afterEach(() => localStorage.clear())

const view = defineStore({
  persist: 'test.view',
  state: () => ({ open: { a: true } as Record<string, boolean>, order: { list: ['x', 'y'] } }),
  actions: {
    close: (draft, key: string) => {
      delete draft.open[key]
    },
    moveFirst: (draft, id: string) => {
      // The inner `splice` takes the id out and the outer one puts it in front: 'y' turns ['x',
      // 'y'] into ['y', 'x']. For an unknown id `indexOf` gives -1, which takes the last one.
      draft.order.list.splice(0, 0, ...draft.order.list.splice(draft.order.list.indexOf(id), 1))
      // Thrown after the list was changed, so the test shows that the draft is discarded and not
      // merely left untouched.
      if (id === 'bad') throw new Error('no such id')
    },
  },
})

test('an action is one change, spares what it leaves alone and outlives the page', () => {
  const store = view.create()
  const heard = vi.fn()
  store.subscribe(heard)
  const before = store.getSnapshot()
  store.actions.close('a')
  expect(store.getSnapshot().order).toBe(before.order)
  expect(before.open).toEqual({ a: true })
  expect(() => store.actions.moveFirst('bad')).toThrow('no such id')
  // 'a' is already gone, so the draft equals the snapshot, `set` gets the same object back and
  // nobody is told.
  store.actions.close('a')
  expect(heard).toHaveBeenCalledTimes(1)
  store.actions.moveFirst('y')
  // A second store starts from what the first one wrote, not from `state()`.
  expect(view.create().getSnapshot()).toEqual({ open: {}, order: { list: ['y', 'x'] } })

  localStorage.setItem('test.view', '{broken')
  expect(view.create().getSnapshot().open).toEqual({ a: true })
})

test('a failing listener does not keep the others from hearing', () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const store = createSnapshotStore(1)
  const heard = vi.fn()
  // Subscribed first, so that the other listener is reached only if the round goes on after the
  // error.
  store.subscribe(() => {
    throw new Error('broken')
  })
  store.subscribe(heard)
  store.set(2)
  expect(heard).toHaveBeenCalledOnce()
  expect(errors).toHaveBeenCalledOnce()
  errors.mockRestore()
})

test('a component that selects a new object each time renders only for a new selection', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  const store = createSnapshotStore({ rows: [1, 2, 3], other: 0 })
  const render = vi.fn()
  function Large() {
    render(useStore(store, ({ rows }) => rows.filter((row) => row > 1)))
    return null
  }
  const root = createRoot(document.createElement('div'))
  await act(() => root.render(<Large />))
  // `rows` is a new array and the selection is another [2, 3], but its members are the same, so no
  // render follows.
  await act(() => store.set({ rows: [1, 2, 3], other: 1 }))
  expect(render).toHaveBeenCalledTimes(1)
  await act(() => store.set({ rows: [1, 2], other: 1 }))
  expect(render.mock.calls).toEqual([[[2, 3]], [[2]]])
  await act(() => root.unmount())
  vi.unstubAllGlobals()
})
