/*
 * Checks what each platform does with the icon, the name and the menu, and how a hidden
 * application comes forward. Spies and recorded steps stand in for the macOS application and the
 * window, so the order of calls can be compared.
 */
import type { MenuItem, Window } from 'desktop-webview'
import { imageFromBitmap } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { nativeMenuLocale } from './mac-application-menu.ts'
import { applicationNeedsReveal, revealApplication } from './native-page.ts'
import { desktopPlatformStrategy } from './platform-strategy.ts'

/**
 * One pixel takes four bytes.
 */
const icon = imageFromBitmap(Buffer.alloc(4), { width: 1, height: 1 })

function macApplication() {
  return { hidden: true, show: vi.fn(), setDockIcon: vi.fn(), setMenu: vi.fn<(items: readonly MenuItem[]) => void>() }
}

test('macOS gets a whole menu bar with the rows of plugins, once the application has its name', () => {
  const mac = macApplication()
  const strategy = desktopPlatformStrategy('darwin', mac)
  strategy.refreshApplicationMenu(() => [])
  // Without a product name there is no menu to build yet, so the early refresh is dropped and not
  // made up for.
  expect(mac.setMenu).not.toHaveBeenCalled()
  strategy.configureApplication(icon, 'Velquarin', () => [])
  strategy.refreshApplicationMenu(() => [{ label: 'Terminal' }, { label: 'Export' }])
  expect(mac.setDockIcon).toHaveBeenCalledWith(icon)

  // The first call comes from configureApplication() without rows, the second from the refresh
  // with two. Separators have no label and become "-".
  const [bare, extended] = mac.setMenu.mock.calls.map(([menus]) =>
    menus[0]!.submenu!.map((item) => item.label ?? '-').slice(0, 6),
  )
  expect(bare).toEqual(['About Velquarin', '-', 'Services', '-', 'Hide Velquarin', 'Hide Others'])
  expect(extended).toEqual(['About Velquarin', '-', 'Terminal', 'Export', '-', 'Services'])
})

test('other systems have no such menu, and unknown ones no desktop', () => {
  const rows = vi.fn()
  for (const platform of ['linux', 'win32']) {
    desktopPlatformStrategy(platform).configureApplication(icon, 'Velquarin', rows)
    desktopPlatformStrategy(platform).refreshApplicationMenu(rows)
  }
  expect(rows).not.toHaveBeenCalled()
  expect(['linux', 'win32', 'darwin'].map((name) => desktopPlatformStrategy(name).canPickDirectory)).toEqual([
    false,
    true,
    true,
  ])
  expect(() => desktopPlatformStrategy('aix')).toThrow('aix')
})

// Languages are tried in order and unsupported ones passed over, as French is here. Chinese counts
// only in its mainland forms, also with an underscore, and everything else ends in English.
test.each([
  [['zh_CN'], 'zh-CN'],
  [['zh-HK'], 'en'],
  [['zh-TW', 'en-US'], 'en'],
  [['fr-FR', 'zh-Hans-CN'], 'zh-CN'],
  [['english'], 'en'],
  [[], 'en'],
])('%j has its menus in %s', (languages, locale) => {
  expect(nativeMenuLocale(languages)).toBe(locale)
})

test('an application that macOS has hidden is shown before its window', () => {
  const steps: string[] = []
  const step = (name: string) => () => void steps.push(name)
  const window = {
    minimized: true,
    visible: true,
    restore: step('restore'),
    show: step('show'),
    focus: step('focus'),
  } as unknown as Window
  const mac = { ...macApplication(), show: step('application') }
  revealApplication(window, mac)
  expect(steps).toEqual(['application', 'restore', 'show', 'focus'])
  // This window is visible and not minimized, so only the hidden application can still call for a
  // reveal.
  const inFront = { ...window, minimized: false } as Window
  expect([applicationNeedsReveal(inFront, mac), applicationNeedsReveal(inFront, undefined)]).toEqual([true, false])
})
