/*
 * Tests `createShortcuts` with real keyboard events on small pieces of HTML. The helper `press`
 * puts the HTML in the body, sends one event from its first element and returns the event, so a
 * test can see whether it was prevented.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { Shortcut } from './shortcuts.ts'
import { createShortcuts } from './shortcuts.ts'

afterEach(() => document.body.replaceChildren())

const keys = { code: 'KeyK', modifiers: ['primary', 'alt'] } as const
/**
 * Has keys for macOS and Windows in a browser only, and counts outside fields and over the modal
 * `sidebar`.
 */
const search: Shortcut = {
  id: 'search',
  label: 'Search',
  defaults: { 'web:macos': keys, 'web:windows': keys },
  regions: ['page'],
  modals: ['sidebar'],
  resolve: () => ({ status: 'handled', run: () => undefined }),
}

// Each row changes one thing about a press that would fit. `ran` stands for two results: the
// action ran, and the event was prevented.
test.each<[string, Partial<Shortcut>, KeyboardEventInit, html: string, ran: boolean]>([
  ['the keys', {}, {}, '<p>', true],
  ['a modifier too many', {}, { shiftKey: true }, '<p>', false],
  ['a character typed with AltGr', {}, { modifierAltGraph: true }, '<p>', false],
  ['a field', {}, {}, '<input>', false],
  ['a field that it allows', { regions: ['page', 'editable'] }, {}, '<div contenteditable>', true],
  ['a modal in the way', {}, {}, '<p></p><div aria-modal="true">', false],
  ['its own modal', {}, {}, '<p></p><div aria-modal="true" data-shortcut-modal="sidebar">', true],
  ['no keys on this platform', { defaults: { 'desktop:windows': keys } }, {}, '<p>', false],
])('%s', (_, change, init, html, ran) => {
  const run = vi.fn()
  const shortcuts = createShortcuts({ shell: 'web', system: 'windows' }, vi.fn())
  shortcuts.register({ ...search, resolve: () => ({ status: 'handled', run }), ...change })
  expect(press(shortcuts.press, html, init).defaultPrevented).toBe(ran)
  expect(run).toHaveBeenCalledTimes(ran ? 1 : 0)
})

test('one shortcut passes, the next one says why it is blocked; the catalog tells the keys', () => {
  const blocked = vi.fn()
  const shortcuts = createShortcuts({ shell: 'web', system: 'macos' }, blocked)
  // Both shortcuts have the same keys and are asked in the order of registration, so the second is
  // reached only because this one passes.
  const release = shortcuts.register({ ...search, resolve: () => ({ status: 'pass' }) })
  shortcuts.register({ ...search, id: 'other', resolve: () => ({ status: 'blocked', reason: 'Choose one first' }) })
  // On macOS `primary` is Command, and Control must not be held, so the helper's default is turned
  // around.
  press(shortcuts.press, '<p>', { ctrlKey: false, metaKey: true })
  expect(blocked).toHaveBeenCalledExactlyOnceWith('Choose one first')
  release()
  expect(shortcuts.catalog.getSnapshot()).toEqual([{ id: 'other', keys: '⌘⌥K', aria: 'Meta+Alt+K' }])
})

function press(listener: (event: KeyboardEvent) => void, html: string, init: KeyboardEventInit): KeyboardEvent {
  document.body.innerHTML = html
  // `init` comes last, so it can override the Control+Alt+K that fits on Windows.
  const event = new KeyboardEvent('keydown', {
    code: 'KeyK',
    ctrlKey: true,
    altKey: true,
    bubbles: true,
    cancelable: true,
    ...init,
  })
  // Dispatch is synchronous: when it returns the listener has run and is gone again, and
  // `defaultPrevented` is final.
  window.addEventListener('keydown', listener, { once: true })
  document.body.firstElementChild!.dispatchEvent(event)
  return event
}
