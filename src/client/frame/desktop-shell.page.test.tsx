import type { PageContext, SlotEntry, SlotOptions } from '@kestrove-ai/kvr-client'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test } from 'vitest'
import type { DesktopClientEnvironment } from '../../common/environment-contract.ts'
import { applyAdvancedShell, applyDesktopShell } from './desktop-shell.tsx'

const releases: (() => unknown)[] = []
afterEach(async () => {
  for (const release of releases.splice(0).reverse()) await release()
  localStorage.clear()
})

/** The host's page as far as a frame needs it; slots are only kept. */
function hostPage() {
  const entries: SlotEntry[] = []
  const root = new Context('page')
  const off = () => () => undefined
  const slots = {
    entries: (name: string) => entries.filter(({ options }) => options.name === name),
    subscribe: off,
    provideRoot: off,
    register(options: SlotOptions, component: SlotEntry['component']) {
      const entry = { options, component }
      entries.push(entry)
      return () => void entries.splice(entries.indexOf(entry), 1)
    },
  }
  const theme = { colorScheme: 'light', tokens: {} }
  const fonts = { text: '', code: '', terminal: '' }
  root.provide('slots', slots)
  root.provide('locale', { register: off, bind: () => (key: string) => key })
  root.provide('shortcuts', { register: off })
  root.provide('theme', {
    getTheme: () => ({ preference: 'light', active: theme, fontSizes: fonts, fontFamilies: fonts }),
  })
  releases.push(() => root.fiber.dispose())
  const load = (environment: DesktopClientEnvironment, apply = applyDesktopShell) =>
    root.load((ctx: Context) => apply(ctx as unknown as PageContext, environment))
  return { load, frames: () => slots.entries('root') }
}

/** Draws the frame; what its slots get is kept by their names. */
function draw({ component: Frame, options }: SlotEntry) {
  const given: Record<string, any> = {}
  const store = options.store!.create()
  const read =
    (source: any) =>
    (select = (snapshot: any) => snapshot) =>
      useStore(source, select)
  const none = createSnapshotStore({ ids: [], byId: {}, activePanelId: null })
  const renderSlot = (name: string, owner: object = {}) => {
    given[name] = owner
    return <i data-name={name} />
  }
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  const hooks = { useStore: read(store), usePanelInfo: read(none), useSessions: read(none) }
  flushSync(() =>
    root.render(
      <Frame {...hooks} actions={store.actions} useFoldedLandscape={() => false} t={String} renderSlot={renderSlot} />,
    ),
  )
  releases.push(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  const frame = place.querySelector<HTMLElement>('.kvrDesktopFrame')!
  return { given, store, frame, where: (name: string) => frame.querySelectorAll(`[data-name="${name}"]`) }
}

test('the shell marks the page while it is there, and leaves one stand-in for the next', async () => {
  const { load, frames } = hostPage()
  const marks = () => [
    document.body.dataset.kvrDesktopMode,
    document.body.dataset.kvrDesktopPlatform,
    document.querySelectorAll('[data-plugin-css="kvr-plugin-desktop/advanced-shell"]').length,
  ]
  for (const _ of [1, 2]) {
    const shell = load({ mode: 'compatibility', platform: 'linux' })
    expect(marks()).toEqual(['compatibility', 'linux', 1])
    expect(frames().map(({ options }) => options.priority ?? 0)).toEqual([1000, 0])
    expect(frames()[1]!.options.children).toMatchObject({ main: {}, 'desktop.visual-editor': { kind: 'single' } })
    await shell.dispose()
    expect(marks()).toEqual([undefined, undefined, 0])
    expect(frames()).toHaveLength(1)
  }
  const refused = load({ mode: 'compatibility', platform: 'linux' }, applyAdvancedShell)
  await expect(refused.await()).rejects.toThrow('kvr-plugin-desktop: advanced shell received mode "compatibility"')
})

test('the site editor takes the conversation into its own place, and the sidebar can leave its column', () => {
  const { load, frames } = hostPage()
  load({ mode: 'compatibility', platform: 'darwin' })
  const { given, store, frame, where } = draw(frames()[1]!)
  flushSync(() => store.actions.setViewportWidth!(1300))
  const left = () => frame.style.getPropertyValue('--kvr-desktop-content-left')
  expect([left(), where('main').length, given['desktop.visual-editor'].conversation]).toEqual(['280px', 1, undefined])

  flushSync(() => given['desktop.visual-editor'].setConversationClaimed(true))
  expect([where('main').length, frame.querySelectorAll('[data-editor-active]').length]).toEqual([0, 1])
  expect(given['desktop.visual-editor'].conversation.props['data-name']).toBe('main')
  flushSync(() => given['desktop.visual-editor'].setConversationClaimed(false))
  expect(where('main')).toHaveLength(1)

  flushSync(() => given.sidebar.setSidebarPanelHidden(true))
  expect([left(), given.sidebar.collapsed, store.getSnapshot().layoutInfo.sidebar]).toEqual(['56px', true, 280])
  flushSync(() => given.sidebar.setSidebarPanelHidden(false))
  expect([left(), given.sidebar.collapsed]).toEqual(['280px', false])
})

test.each<[DesktopClientEnvironment, string | undefined]>([
  [{ mode: 'compatibility', platform: 'win32' }, undefined],
  [{ mode: 'advanced', platform: 'linux' }, undefined],
  [{ mode: 'advanced', platform: 'win32' }, 'kvrDesktopWindowsCaptionRow'],
  [{ mode: 'advanced', platform: 'darwin' }, 'kvrDesktopMacCaptionRow'],
])('captions are drawn where the system draws none: %o', (environment, caption) => {
  const { load, frames } = hostPage()
  load(environment)
  const { frame } = draw(frames()[1]!)
  expect(frame.querySelector('[class*=CaptionRow]')?.className).toBe(caption)
})
