import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, vi } from 'vitest'

const cleanups: (() => void)[] = []
afterEach(() => {
  for (const cleanup of cleanups.splice(0).reverse()) cleanup()
  localStorage.clear()
})

/** Waits as long as a busy machine may need. */
export const soon = <T,>(check: () => T) => vi.waitFor(check)

/** Draws into a fresh place; call it again to draw something else there. */
export function draw(view: ReactNode): { place: HTMLElement; again: (view: ReactNode) => void } {
  const place = document.createElement('div')
  document.body.append(place)
  const root = createRoot(place)
  const again = (next: ReactNode) => flushSync(() => root.render(next))
  again(view)
  cleanups.push(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  return { place, again }
}

/** Gives the page a style sheet until the test is over. */
export function wear(css: string): void {
  const style = document.head.appendChild(document.createElement('style'))
  style.textContent = css
  cleanups.push(() => style.remove())
}
