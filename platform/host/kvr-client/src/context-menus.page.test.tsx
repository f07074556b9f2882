/*
 * Drives the context menus through a drawn page: sources are registered, a right click or the
 * button opens the menu, and the items are read back from the document. It is one long run in
 * which later steps build on earlier ones, so the store set to true halfway still gives "Unpin"
 * when the menu opens again. Changes after the first drawing go through `act`, so React has
 * finished drawing before the next check.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createContextMenus } from './context-menus.tsx'
import { createSlotRegistry } from './slot-registry.ts'
import { SlotRoot } from './slot-view.tsx'

test('a menu opens for its kind of target, follows what it observes and runs one item', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  const slots = createSlotRegistry({ 'contextMenu.content': { kind: 'keyed', scope: 'root' } })
  const { contextMenus, View, MenuButton } = createContextMenus(
    slots,
    createSnapshotStore([{ id: 'task.drop', keys: 'Ctrl+D', aria: '' }]),
  )
  const pinned = createSnapshotStore(false)
  const run = vi.fn()
  // Registered first but with order 2, so sorting must put it below "Pin", which has order 1.
  contextMenus.register({
    id: 'drop',
    target: 'task',
    order: 2,
    resolve: ({ value }) => [{ id: 'drop', label: 'Drop', commandId: 'task.drop', run: () => run(value) }],
  })
  contextMenus.register({
    id: 'pin',
    target: 'task',
    order: 1,
    // Without this the open menu would keep the label "Pin", since setting `pinned` changes
    // neither the sources nor the open target.
    observe: () => [pinned],
    resolve: () => [{ id: 'pin', label: pinned.getSnapshot() ? 'Unpin' : 'Pin', run }],
  })

  const place = document.createElement('div')
  document.body.append(place)
  const root = createRoot(place)
  // The flag is restored last because `act` around the unmount still relies on it.
  onTestFinished(async () => {
    await act(() => root.unmount())
    place.remove()
    vi.unstubAllGlobals()
  })
  await act(() =>
    root.render(
      <SlotRoot registry={slots}>
        <p {...contextMenus.getTriggerProps({ kind: 'task', value: 7 })}>task</p>
        <b {...contextMenus.getTriggerProps({ kind: 'other', value: 7 })}>other</b>
        <MenuButton target={{ kind: 'task', value: 8 }} label="actions" />
        <View />
      </SlotRoot>,
    ),
  )
  // `dispatchEvent` answers false once a listener has prevented the default, so true means that
  // the browser's menu would open.
  const ask = (element: string) =>
    act(() =>
      place.querySelector(element)!.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true })),
    )
  const items = () => [...document.querySelectorAll<HTMLElement>('[role=menuitem]')]

  // Without items the browser's own menu is left to open.
  expect(await ask('b')).toBe(true)
  expect(await ask('p')).toBe(false)
  expect(contextMenus.active.getSnapshot()).toEqual({ kind: 'task', value: 7 })
  expect(items().map(({ textContent }) => textContent)).toEqual(['Pin', 'DropCtrl+D'])
  await act(() => pinned.set(true))
  expect(items()[0]?.textContent).toBe('Unpin')
  await act(() => items()[1]!.click())
  // Both items share `run`, so this also proves that "Pin" did not run.
  expect(run).toHaveBeenCalledExactlyOnceWith(7)
  expect(items()).toEqual([])

  // Its button opens the same menu, with what somebody else adds for this kind of target.
  await act(() => {
    slots.register({ name: 'contextMenu.content', key: 'task' }, ({ target, dismiss }) => (
      <button type="button" role="menuitem" onClick={dismiss}>
        More of {target.value}
      </button>
    ))
    contextMenus.register({
      id: 'end',
      target: 'task',
      order: 0,
      // Order 0 would put it first; `afterContent` moves it to the footer, below "More of 8".
      resolve: () => [{ id: 'end', label: 'End', afterContent: true, run }],
    })
  })
  const button = place.querySelector('button')!
  await act(() => button.click())
  expect(button.getAttribute('aria-expanded')).toBe('true')
  expect(items().map(({ textContent }) => textContent)).toEqual(['Unpin', 'DropCtrl+D', 'More of 8', 'End'])
  await act(() => items()[2]!.click())
  expect(contextMenus.active.getSnapshot()).toBeNull()
})
