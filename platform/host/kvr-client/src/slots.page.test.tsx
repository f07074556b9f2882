/*
 * Draws a real `SlotRoot` into a detached element and checks the page's text while registrations
 * come and go. Each test starts with a new registry that knows only the slot `root`; further slots
 * appear when a test registers a component with `children`. Changes are made inside `act`, so
 * React has finished drawing before the text is compared. The tests cover which entry wins, how
 * long setups live, what a component is given and how a failed entry recovers.
 */
import type { Store } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, defineStore } from '@kestrove-ai/kvr-client-store'
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SlotRegistry } from './slot-registry.ts'
import { createSlotRegistry } from './slot-registry.ts'
import { SlotRoot } from './slot-view.tsx'

let slots: SlotRegistry
let place: HTMLElement
let unmount: () => Promise<unknown>

beforeEach(async () => {
  // React expects this flag wherever `act` is used and warns without it.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  slots = createSlotRegistry({ root: { kind: 'single', scope: 'root' } })
  place = document.createElement('div')
  // React would otherwise report each error that a boundary catches, and one test throws on
  // purpose.
  const root = createRoot(place, { onCaughtError: () => undefined })
  await act(() => root.render(<SlotRoot registry={slots} />))
  unmount = async () => act(() => root.unmount())
})

afterEach(async () => {
  await unmount()
  vi.unstubAllGlobals()
})

const text = (content: string) => () => content

test('the entry that shows: lower priority for one place, the key for a keyed slot, order in a list', async () => {
  // The bars separate the five places, so an empty one shows as nothing between two bars.
  const Frame = ({ renderSlot }: any) => (
    <>
      {renderSlot('one')}|{renderSlot('keyed', {}, { entryKey: 'b' })}|{renderSlot('keyed', {}, { entryKey: 'none' })}|
      {renderSlot('many')}|{renderSlot('undeclared')}
    </>
  )
  await act(() => {
    // With 1000 this gives way to any entry of the usual priority 0, which is how `Frame` replaces
    // it later.
    slots.register({ name: 'root', priority: 1000 }, text('loading'))
    slots.register({ name: 'one' }, text('usual'))
    slots.register({ name: 'keyed', key: 'a' }, text('A'))
    slots.register({ name: 'keyed', key: 'b' }, text('B'))
    slots.register({ name: 'many', order: 200 }, text('last'))
    slots.register({ name: 'many', order: -1 }, text('first'))
    slots.register({ name: 'many' }, text('middle'))
    // No component declares this slot, so its entry must not show even though `Frame` asks for it.
    slots.register({ name: 'undeclared' }, text('never'))
  })
  // The entries for `one`, `keyed` and `many` are registered before their slots exist and have to
  // wait for `Frame`.
  expect(place.textContent).toBe('loading')
  let close = () => {}
  await act(() => {
    close = slots.register(
      {
        name: 'root',
        children: {
          one: { kind: 'single', scope: 'root' },
          keyed: { kind: 'keyed', scope: 'root' },
          many: { kind: 'list', scope: 'root' },
        },
      },
      Frame,
    )
  })
  // Key `b` gives B and the unknown key nothing. The list runs -1, no order, 200, and the
  // undeclared slot leaves the end empty.
  expect(place.textContent).toBe('usual|B||firstmiddlelast|')
  let restore = () => {}
  await act(() => {
    // -100 is lower than the 0 of the usual entry, which stays registered and returns once this
    // one is removed.
    restore = slots.register({ name: 'one', priority: -100 }, text('better'))
  })
  expect(place.textContent).toContain('better|')
  await act(() => restore())
  expect(place.textContent).toContain('usual|')
  // Removing `Frame` takes its three slots along, and the entry with priority 1000 is the only one
  // left for `root`.
  await act(() => close())
  expect(place.textContent).toBe('loading')
})

test('a registration for a slot lives as long as the slot, and a failing one hurts nobody', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const release = vi.fn()
  const setup = vi.fn(() => release)
  // Registered ahead of the working setup, so its error would keep that one from running if it
  // weren't caught.
  slots.inject('panel', () => {
    throw new Error('broken')
  })
  const stop = slots.inject('panel', setup)
  expect(setup).not.toHaveBeenCalled()
  const frame = () => slots.register({ name: 'root', children: { panel: { kind: 'list', scope: 'root' } } }, text(''))
  await act(() => {
    const close = frame()
    // Checked inside `act`, right after the call: setups run during the registration itself, not
    // with the next drawing.
    expect(setup).toHaveBeenCalledOnce()
    close()
    // Closing twice must not release twice.
    close()
    expect(release).toHaveBeenCalledOnce()
    frame()
    // The second `panel` still exists here, so stopping has to release its setup at once.
    stop()
  })
  // Two frames mean two runs of `setup` and two logged errors from the broken one; the releases
  // come from `close` and from `stop`.
  expect([setup.mock.calls.length, release.mock.calls.length, errors.mock.calls.length]).toEqual([2, 2, 2])
  errors.mockRestore()
})

test('components get hooks, rights, a store and texts of their own conversation', async () => {
  const draft = defineStore({
    state: () => ({ text: '' }),
    actions: {
      type: (state, text: string) => {
        state.text = text
      },
    },
  })
  const titles = { a: createSnapshotStore('A'), b: createSnapshotStore('B') }
  const current = createSnapshotStore<'a' | 'b'>('a')
  const language = Object.assign(createSnapshotStore<'en' | 'zh'>('en'), {
    register: () => () => undefined,
    // The result names namespace, key and language, so the expected text shows that all three
    // arrived.
    bind: (ns: string) => (key: string) => `${ns}.${key}.${language.getSnapshot()}`,
  })
  const allowed = createSnapshotStore(false)
  const refused = createSnapshotStore(false)
  // Filled by `Composer` while it is drawn, so that the test can call the store's action from
  // outside.
  let actions: Store<unknown>['actions'] = {}

  function Composer({ useTitle, useAccess, useStore, useCurrent, t, suffix, ...props }: any) {
    actions = props.actions
    return [
      useTitle(),
      useTitle((title: string) => title.toLowerCase()),
      useCurrent(),
      useAccess('session/rename'),
      useStore(({ text }: any) => text),
      t('send'),
      suffix,
    ].join(' ')
  }

  await act(() => {
    slots.provideRoot('locale', language)
    slots.provideRoot('current', current)
    // Only renaming in conversation `b` is allowed; the same action in `a` reads the other store.
    slots.provideRoot('sessionAccess', (id: string, action: string) =>
      id === 'b' && action === 'session/rename' ? allowed : refused,
    )
    slots.register(
      { name: 'root', children: { composer: { kind: 'single', scope: 'session' } } },
      ({ renderSlot, useCurrent }) => renderSlot('composer', { suffix: '!' }, { sessionId: useCurrent() }),
    )
    slots.register(
      {
        name: 'composer',
        locale: 'chat',
        store: draft,
        inject: (sessionId) => ({ hooks: { title: titles[sessionId as 'a'] } }),
      },
      Composer,
    )
  })
  // The two spaces after `false` enclose the draft, which is still empty.
  expect(place.textContent).toBe('A a a false  chat.send.en !')
  await act(() => {
    actions.type?.('hi')
    current.set('b')
    allowed.set(true)
    language.set('zh')
    titles.b.set('Bee')
  })
  // The draft `hi` was typed in `a` and still shows in `b`, because the store is made once per
  // registration and not per conversation. Title, access and language have all followed.
  expect(place.textContent).toBe('Bee bee b true hi chat.send.zh !')
})

test('an entry that fails leaves a notice in its place and can be tried again', async () => {
  let broken = true
  await act(() => {
    slots.register({ name: 'root', children: { many: { kind: 'list', scope: 'root' } } }, ({ renderSlot }) =>
      renderSlot('many'),
    )
    slots.register({ name: 'many' }, () => {
      if (broken) throw new Error('broken')
      return 'mended'
    })
    slots.register({ name: 'many' }, text(' and the rest'))
  })
  expect(place.querySelector('[role=alert]')).not.toBeNull()
  expect(place.textContent).toContain('and the rest')
  // The cause has to be gone before the click, since trying again draws the same component.
  broken = false
  await act(() => place.querySelector('button')!.click())
  expect(place.textContent).toBe('mended and the rest')
})
