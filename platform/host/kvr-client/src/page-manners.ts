import type { ContextMenuTarget } from './context-menus.tsx'
import { textAt } from './text-menu.ts'

/** Marks on the root element whether the user works with the keyboard or with the pointer. */
export function followInputModality(): void {
  const root = document.documentElement
  const follow = (modality: string) => () => {
    if (root.dataset.inputModality !== modality) root.dataset.inputModality = modality
  }
  addEventListener('keydown', follow('keyboard'), { capture: true, passive: true })
  addEventListener('pointerdown', follow('pointer'), { capture: true, passive: true })
  follow('pointer')()
}

/** With the system's own modifier: what a browser saves, prints, opens, marks and shows of a page as such. */
const BROWSER_KEYS = 'sopudj'

/**
 * In a window of its own the page is an application, and nothing of the browser around it shows.
 * Whatever else on the page uses a key or a right click goes first.
 */
export function keepFromBrowser(
  system: 'macos' | 'windows' | 'linux',
  openMenu: (target: ContextMenuTarget, at: { x: number; y: number }) => void,
): void {
  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    const target = event.target instanceof Element && textAt(event.target)
    if (target) openMenu(target, { x: event.clientX, y: event.clientY })
  })
  const keep = (event: KeyboardEvent) => {
    const key = event.key.toLowerCase()
    const isCommand = (system === 'macos' ? event.metaKey : event.ctrlKey) && !event.altKey
    if ((isCommand && key.length === 1 && BROWSER_KEYS.includes(key)) || key === 'f1' || key === 'f7')
      event.preventDefault()
  }
  // A prevented key counts as used, so this listener is added last each time.
  addEventListener('keydown', () => addEventListener('keydown', keep, { once: true }), true)
}

/** What let the page in is not to be seen in the address, on paper or in anything that keeps addresses. */
export function hideLaunchToken(): void {
  const address = new URL(location.href)
  if (!address.searchParams.has('kvr-token')) return
  address.searchParams.delete('kvr-token')
  history.replaceState(history.state, '', address)
}
