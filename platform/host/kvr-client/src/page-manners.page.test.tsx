/*
 * Checks in a running browser what the page takes over from it: the right click, the input
 * modality and some keys. The first test joins `keepFromBrowser` to real context menus by handing
 * it their `open`, so a right click travels from the page's listener to the drawn items. The
 * others look only at what is left on the root element or on the event.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createContextMenus } from './context-menus.tsx'
import { followInputModality, keepFromBrowser } from './page-manners.ts'
import { createSlotRegistry } from './slot-registry.ts'
import { SlotRoot } from './slot-view.tsx'
import { TEXT, textItems } from './text-menu.ts'

test('a right click offers what can be done with text, and never a menu of the browser', async () => {
  const slots = createSlotRegistry({})
  // The empty catalog adds no shortcut keys, so the text of an item is its label alone.
  const { contextMenus, open, View } = createContextMenus(slots, { getSnapshot: () => [], subscribe: () => () => {} })
  const refused = vi.fn()
  contextMenus.register({
    id: 'text',
    target: TEXT,
    order: 0,
    // The translation gives back its key, so labels can be compared as "copy" or "paste" in any
    // language.
    resolve: ({ value }) => textItems((key) => key, value, refused),
  })
  keepFromBrowser('linux', open)
  const place = document.body.appendChild(document.createElement('div'))
  // Drawn at once, because the first right click looks up its element straight away.
  flushSync(() =>
    createRoot(place).render(
      <SlotRoot registry={slots}>
        <main>
          <p>some words</p>
          <button type="button">b</button>
          <textarea defaultValue="typed text" />
        </main>
        <View />
      </SlotRoot>,
    ),
  )
  const prevented: boolean[] = []
  // On the window, where bubbling ends, it sees whether an earlier listener has prevented the
  // default.
  addEventListener('contextmenu', (event) => prevented.push(event.defaultPrevented))
  const rightClick = async (element: string) => {
    await userEvent.click(place.querySelector(element)!, { button: 'right' })
    return [...document.querySelectorAll('[role=menuitem]:not(:disabled)')].map(({ textContent }) => textContent)
  }
  const choose = (name: string) =>
    userEvent.click([...document.querySelectorAll('[role=menuitem]')].find((item) => item.textContent === name)!)
  const copied: string[] = []
  addEventListener('copy', () => copied.push(`${getSelection()}`))

  expect(await rightClick('button')).toEqual([])
  expect(await rightClick('textarea')).toEqual(['paste', 'selectAll'])
  await choose('selectAll')
  // With the text now selected, cut and copy are enabled too; before, the filter on `:disabled`
  // left them out.
  expect(await rightClick('textarea')).toEqual(['cut', 'copy', 'paste', 'selectAll'])
  await choose('cut')
  expect(place.querySelector('textarea')!.value).toBe('')

  getSelection()!.selectAllChildren(place.querySelector('p')!)
  expect(await rightClick('p')).toEqual(['copy', 'selectAll'])
  await choose('copy')
  expect(copied).toEqual(['some words'])
  // A set of just true means that there were right clicks and that none reached the browser, not
  // even the one on the button, which offered nothing.
  expect(new Set(prevented)).toEqual(new Set([true]))
})

test('the page knows whether its user works with the keyboard', async () => {
  followInputModality()
  const modality = () => document.documentElement.dataset.inputModality
  await userEvent.keyboard('{Tab}')
  expect(modality()).toBe('keyboard')
  await userEvent.click(document.body)
  expect(modality()).toBe('pointer')
})

// The modifiers matter as much as the key: "s" is kept with Ctrl but not alone, and Ctrl with "f"
// stays with the browser.
test.each([
  ['s', { ctrlKey: true }, true],
  ['P', { ctrlKey: true, shiftKey: true }, true],
  ['F1', {}, true],
  ['f', { ctrlKey: true }, false],
  ['s', {}, false],
])('the page keeps %s with %j from the browser: %s', (key, rest, kept) => {
  keepFromBrowser('linux', () => undefined)
  // Without `cancelable`, `preventDefault` would do nothing and `defaultPrevented` would stay
  // false in each row.
  const event = new KeyboardEvent('keydown', { key, ...rest, bubbles: true, cancelable: true })
  document.body.dispatchEvent(event)
  expect(event.defaultPrevented).toBe(kept)
})
