/*
 * Draws the frame in a browser page and checks its column widths, the keyboard in the drawer, and
 * the panels with the window's title. `open` builds a new store, controller and frame for a given
 * window width and leaves them in the variables that the tests share; `close` takes the frame down
 * after each test. The tests act through the controller, the store, the pointer and the keyboard,
 * and read computed styles, data attributes and focus, often by waiting, because the changes show
 * only after a later drawing.
 */
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import { Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { AppFrame, type FrameProps } from './app-frame.tsx'
import css from './frame.css?inline'
import { LayoutController } from './layout-controller.ts'
import { layoutStore } from './layout-store.ts'

let store: ReturnType<typeof layoutStore.create>
let layout: LayoutController
let frame: HTMLElement
let close: () => void

/** The frame in a window of this width, with a button in each of its slots. */
async function open(width: number) {
  await page.viewport(width, 600)
  store = layoutStore.create()
  // The second argument answers whether a panel exists. Only 'settings' does, which is why
  // selecting 'none' throws in the last test.
  layout = new LayoutController(store, (key) => key === 'settings')
  // One session, held by the main view; its title is the 'Plans' that the window's title is
  // expected to bear.
  const sessions = createSnapshotStore({
    ids: ['a'],
    byId: { a: { displayTitle: 'Plans', retainedBy: { mainView: 1 } } },
  })
  const hook =
    (source: ExternalStore<any>) =>
    (select = (snapshot: any) => snapshot) =>
      useStore(source, select)
  const props = {
    useStore: hook(store),
    actions: store.actions,
    usePanelInfo: hook(layout.panelInfo),
    useSessions: hook(sessions),
    useFoldedLandscape: () => false,
    t: (key: string) => key,
    renderSlot: (name: string) => (name === 'sidebar' ? <Sidebar /> : <button type="button">{name}</button>),
  } as unknown as FrameProps
  const place = document.body.appendChild(document.createElement('div'))
  place.style.cssText = 'position: fixed; inset: 0'
  const style = document.head.appendChild(document.createElement('style'))
  style.textContent = `:root { --qz-transition-duration-slow: 0.1s; --qz-ease-in-out: linear } ${css}`
  const root = createRoot(place)
  // Drawn synchronously, so that the frame is in the document when the next line looks for it.
  flushSync(() => root.render(<AppFrame {...props} />))
  frame = place.querySelector<HTMLElement>('.kvr-frame')!
  close = () => {
    flushSync(() => root.unmount())
    place.remove()
    style.remove()
  }
}

function Sidebar() {
  const [asks, setAsks] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setAsks(true)}>
        sidebar
      </button>
      <Modal open={asks} title="Rename" closeLabel="Close" onClose={() => setAsks(false)} />
    </>
  )
}

/**
 * Hidden elements are included because the tests also ask for buttons in parts that are inert at
 * that moment, such as a closed drawer.
 */
const button = (name: string) =>
  page.getByRole('button', { name, exact: true, includeHidden: true }).element() as HTMLElement
const widths = () => getComputedStyle(frame).gridTemplateColumns

beforeEach(() => localStorage.clear())
afterEach(() => close())

test('the edges of the columns follow the pointer, and only a column that was opened or closed glides', async () => {
  await open(1300)
  layout.openRightbar(true, false)
  await vi.waitFor(() => expect(frame.dataset.animating).toBeDefined())
  await vi.waitFor(() => expect(frame.dataset.animating).toBeUndefined())
  // The right bar was never sized and takes 0.45 of 1300, which is 585; the sidebar has its 280
  // and the centre the remaining 435.
  expect(widths()).toBe('280px 435px 585px')

  const drag = async (side: string, distance: number) => {
    const handle = frame.querySelector<HTMLElement>(`[data-side=${side}]`)!
    const { x } = handle.getBoundingClientRect()
    const at = (type: string, clientX: number) =>
      handle.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, button: 0, clientX }))
    // Only real pointers can be captured.
    handle.setPointerCapture = () => undefined
    at('pointerdown', x)
    at('pointermove', x + distance / 2)
    await vi.waitFor(() => expect(frame.dataset.dragging).toBeDefined())
    at('pointerup', x + distance)
    // A move after the release, back to where the drag began, must change nothing.
    at('pointermove', x)
    await vi.waitFor(() => expect(frame.dataset.dragging).toBeUndefined())
  }
  await drag('sidebar', 30)
  expect(widths()).toBe('310px 405px 585px')
  // The right bar's edge moves 85 to the right, so the bar shrinks from 585 to 500 and the centre
  // grows from 405 to 490.
  await drag('rightbar', 85)
  expect(widths()).toBe('310px 490px 500px')
  expect(frame.dataset.animating).toBeUndefined()

  await page.viewport(1000, 600)
  // 1000 is below the 1024 at which the sidebar folds to its rail of 56, while the right bar keeps
  // the 500 it was dragged to.
  await vi.waitFor(() => expect(widths()).toBe('56px 444px 500px'))
  // What the centre shows may want more, but not all that the right bar needs for its own buttons.
  frame.style.setProperty('--kvr-frame-centre-min', '700px')
  // The wish for 700 is cut to 1000 - 56 - 300 = 644, which leaves the right bar its least width
  // of 300.
  await vi.waitFor(() => expect(widths()).toBe('56px 644px 300px'))
})

test('the drawer takes the keyboard along, keeps everything else still, and gives it back', async () => {
  await open(700)
  const composer = button('main')
  composer.focus()
  expect(button('sidebar').closest('[inert]')).not.toBeNull()

  layout.toggleSidebar()
  await vi.waitFor(() => expect(document.activeElement).toBe(button('sidebar')))
  expect(composer.closest('[inert]')).not.toBeNull()
  expect(document.querySelector('[aria-modal]')?.getAttribute('data-shortcut-modal')).toBe('sidebar')
  const dialog = page.getByRole('dialog', { name: 'Rename' })
  // Enter presses the sidebar's focused button and opens the dialog. The Escape that follows may
  // close only that dialog: the drawer beneath must still be open.
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(dialog.elements()).toEqual([])
  expect(frame.dataset.sidebarCollapsed).toBeUndefined()
  // Even with the focus on nothing in the drawer, Escape must close it and return the focus to
  // where it was before.
  button('sidebar').blur()
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(document.activeElement).toBe(composer))

  layout.toggleSidebar()
  await vi.waitFor(() => expect(frame.dataset.sidebarCollapsed).toBeUndefined())
  // The drawer is 280 wide in this window, so a click at 600 meets the mask beside it.
  await userEvent.click(frame.querySelector('[data-sidebar-mask]')!, { position: { x: 600, y: 300 } })
  await vi.waitFor(() => expect(frame.dataset.sidebarCollapsed).toBeDefined())
})

test('a panel must exist, ends the navigation under way, and the window bears the name of what it shows', async () => {
  await open(1300)
  await vi.waitFor(() => expect(document.title).toBe('Plans — Kestrove Vantrel'))
  const first = layout.beginNavigation()
  const second = layout.beginNavigation()
  expect(() => layout.selectPanel('none')).toThrow('layout.selectPanel: main panel "none" is not registered')
  // A second navigation aborts the first, but the failed choice of a panel has left the second
  // alive. Only a choice that succeeds ends it.
  expect([first.aborted, second.aborted]).toEqual([true, false])
  layout.selectPanel('settings')
  expect(second.aborted).toBe(true)
  await vi.waitFor(() => expect(document.title).toBe('Kestrove Vantrel'))
  // 'settings' is not among the panels to retain, so the frame falls back to the conversation and
  // its title.
  store.actions.retainMainPanels(['other'])
  await vi.waitFor(() => expect(document.title).toBe('Plans — Kestrove Vantrel'))
})
