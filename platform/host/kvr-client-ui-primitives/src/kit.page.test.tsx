/*
 * Exercises dialogs, menus, tooltips, toasts and the return of focus in a real browser, because
 * focus, `inert` and layout are what is checked. Tests mount a view through `show`, drive it by
 * keyboard, pointer or dispatched events, and then read the document, since menus and dialogs are
 * portalled to the body and lie outside the returned element. What a test leaves behind is queued
 * in `cleanups` and undone after it.
 */
import { type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Button, IconButton, Menu, Modal, Toast } from './index.ts'
import { rememberFocus } from './remember-focus.ts'

const cleanups: (() => void)[] = []
afterEach(() => {
  // `splice(0)` empties the list for the next test. The latest goes first, so the toast is
  // unmounted while the fake clock that holds its timers is still installed.
  for (const cleanup of cleanups.splice(0).reverse()) cleanup()
})

function show(view: ReactNode): HTMLElement {
  const place = document.createElement('div')
  document.body.append(place)
  const root = createRoot(place)
  // A plain `render` is only scheduled; flushed, the view is in the document and its layout
  // effects have run when `show` returns.
  flushSync(() => root.render(view))
  cleanups.push(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  return place
}

const role = (name: string) => document.querySelector<HTMLElement>(`[role=${name}]`)

test('a dialog over a dialog: one is live at a time, Escape closes the top one, the focus goes back', async () => {
  function Dialogs() {
    const [first, setFirst] = useState(false)
    const [second, setSecond] = useState(false)
    return (
      <>
        <Button onClick={() => setFirst(true)}>open</Button>
        <Modal open={first} title="one" closeLabel="close" onClose={() => setFirst(false)}>
          <Button data-modal-autofocus onClick={() => setSecond(true)}>
            more
          </Button>
        </Modal>
        <Modal open={second} title="two" closeLabel="close" onClose={() => setSecond(false)}>
          <input aria-label="name" />
        </Modal>
      </>
    )
  }
  const place = show(<Dialogs />)
  const opener = place.querySelector('button')!
  // The first click opens the dialog, so the second press can land on its backdrop. That press has
  // a `detail` of 2 and must not close it.
  await userEvent.dblClick(opener)
  await userEvent.click(document.activeElement!)
  // Nothing in the second dialog is marked for autofocus, so its first input gets the focus.
  expect(document.activeElement?.getAttribute('aria-label')).toBe('name')
  const [one, two] = document.querySelectorAll('[role=dialog]')
  // `inert` sits on the children of the body, hence the search upwards. The lower dialog is as
  // inert as the page.
  expect([place, one, two].map((element) => element!.closest('[inert]') !== null)).toEqual([true, true, false])

  await userEvent.keyboard('{Escape}')
  expect(document.querySelectorAll('[role=dialog]')).toHaveLength(1)
  expect(document.activeElement?.textContent).toBe('more')
  // Five pixels from the corner is beside the dialog, so the press hits the backdrop itself.
  await userEvent.click(document.querySelector('[data-modal-backdrop]')!, { position: { x: 5, y: 5 } })
  expect(document.activeElement).toBe(opener)
  expect(place.closest('[inert]')).toBeNull()
})

test('the focus goes to what is nearest when its place is hidden or gone', () => {
  const place = show(
    <div>
      <div id="first" tabIndex={0} role="treeitem" aria-selected={false}>
        <button type="button">a</button>
      </div>
      <div id="second" tabIndex={0} role="treeitem" aria-selected={false}>
        <button type="button">b</button>
      </div>
    </div>,
  )
  const [hidden, gone] = place.querySelectorAll('button')
  hidden!.focus()
  const backToHidden = rememberFocus()
  gone!.focus()
  const backToGone = rememberFocus()
  // The remembered button can't take the focus now, but the tree item around it still can.
  hidden!.style.display = 'none'
  backToHidden()
  expect(document.activeElement?.id).toBe('first')
  // Here the button's own tree item is hidden too, so the way back has to lead to the neighbour.
  // The focus is dropped first, as it already rests on `first` and the check would pass without
  // any move.
  document.getElementById('second')!.style.display = 'none'
  ;(document.activeElement as HTMLElement).blur()
  backToGone()
  expect(document.activeElement?.id).toBe('first')
})

test('a menu at the foot of the window opens upwards and is used by keyboard', async () => {
  const chosen = vi.fn()
  function WithMenu() {
    const [anchor, setAnchor] = useState<HTMLElement | null>(null)
    return (
      <>
        <button
          type="button"
          style={{ position: 'fixed', bottom: 0, left: 100 }}
          onClick={(event) => setAnchor(event.currentTarget)}
        >
          menu
        </button>
        {anchor && (
          <Menu
            label="things"
            anchor={anchor}
            items={[
              { id: 'a', label: 'Apple' },
              { id: 'b', label: 'Bean', disabled: true },
              { id: 'c', label: 'Corn', heading: 'Grain' },
            ]}
            footer={[{ id: 'd', label: 'More' }]}
            onSelect={chosen}
            onClose={() => setAnchor(null)}
          />
        )}
      </>
    )
  }
  const button = show(<WithMenu />).querySelector('button')!
  await userEvent.click(button)
  const menu = role('menu')!.getBoundingClientRect()
  expect(menu.bottom).toBeLessThanOrEqual(button.getBoundingClientRect().top)
  // With 0 digits, anything less than half a pixel away from 104 passes.
  expect(menu.left).toBeCloseTo(100 + 4, 0)
  expect(document.querySelector('[role=group][aria-label=Grain]')!.textContent).toBe('GrainCorn')
  // Bean is disabled and no stop, so the keys go from Apple to Corn and on to More in the footer.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(document.activeElement?.textContent).toBe('More')
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect(chosen.mock.calls).toEqual([['c']])
  expect(role('menu')).toBeNull()
  expect(document.activeElement).toBe(button)
})

test('a long menu shows what was chosen, and keys reach the rest', async () => {
  // Items 501 to 599 are disabled, so ArrowDown from 500 lands on 600. Labels are elements, which
  // makes the search by letters rely on their text content.
  const items = Array.from({ length: 1000 }, (_, at) => {
    const text = { 700: 'zebra', 800: 'fresh plum' }[at] ?? `item ${at}`
    return { id: `${at}`, label: <b>{text}</b>, selected: at === 500, disabled: at > 500 && at < 600 }
  })
  const footer = [{ id: 'more', label: 'more' }]
  show(<Menu anchor={{ x: 0, y: 0 }} items={items} footer={footer} onSelect={vi.fn()} onClose={vi.fn()} />)
  // Checks at each stop that the focused item lies wholly within the visible box of the menu, then
  // gives its text.
  const reached = () => {
    const [item, menu] = [document.activeElement!, role('menu')!].map((element) => element.getBoundingClientRect())
    expect([item!.top >= menu!.top, item!.bottom <= menu!.bottom]).toEqual([true, true])
    return document.activeElement!.textContent
  }
  expect(reached()).toBe('item 500')
  const keys = ['ArrowDown', 'ArrowUp', 'ArrowUp', 'z', 'End', 'ArrowUp', 'Home']
  const texts = ['item 600', 'item 500', 'item 499', 'zebra', 'more', 'item 999', 'item 0']
  for (const [at, key] of keys.entries()) {
    await userEvent.keyboard(`{${key}}`)
    expect(reached()).toBe(texts[at])
  }
  // Typing "item 42" from item 0 goes to item 1 with the "i", stays there until "item 4" leads to
  // item 4, and ends on item 42. No name begins with "plum", so it is found within "fresh plum".
  for (const [word, text] of Object.entries({ 'item 42': 'item 42', plum: 'fresh plum' })) {
    // At once, as letters that come late begin a new word.
    for (const key of word) document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    expect(reached()).toBe(text)
    // An arrow key ends the word; otherwise the next letters would be added to it.
    await userEvent.keyboard('{ArrowDown}')
  }
})

test('a tooltip shows at once for the keyboard and goes with Escape', async () => {
  show(<IconButton label="Copy">c</IconButton>)
  await userEvent.tab()
  // Nothing waits between Tab and this check, and the text is the label, not the "c" inside the
  // button.
  expect(role('tooltip')?.textContent).toBe('Copy')
  await userEvent.keyboard('{Escape}')
  expect(role('tooltip')).toBeNull()
})

test('a toast stays while the focus is on it', () => {
  // Installed before the toast is mounted, so that its timers run on the fake clock.
  vi.useFakeTimers()
  cleanups.push(() => vi.useRealTimers())
  const done = vi.fn()
  show(<Toast text="Saved" holdMs={1000} onDone={done} />)
  // The events are only dispatched; the real focus doesn't move. Flushing applies what they change
  // before the clock advances, as this test never yields to React's scheduler.
  const move = (type: string) => flushSync(() => role('status')!.dispatchEvent(new FocusEvent(type, { bubbles: true })))
  move('focusin')
  // Five times the hold, and still nothing. After `focusout` a full hold of 1000 ms is enough to
  // end it, exactly once.
  vi.advanceTimersByTime(5000)
  expect(done).not.toHaveBeenCalled()
  move('focusout')
  vi.advanceTimersByTime(1000)
  expect(done).toHaveBeenCalledOnce()
})
