import type { RefObject } from 'react'
import { useLayoutEffect, useRef } from 'react'

/** The keyboard goes along into an open drawer, and back to where it was when the drawer closes. */
export function useDrawerFocus(drawer: RefObject<HTMLElement | null>, open: boolean): void {
  const before = useRef<Element>(null)
  useLayoutEffect(() => {
    if (open) {
      before.current = document.activeElement
      drawer.current?.querySelector<HTMLElement>('button, [href], input, [tabindex="0"]')?.focus()
      return
    }
    const { current } = before
    before.current = null
    const isLost = document.activeElement === document.body || drawer.current?.contains(document.activeElement)
    if (isLost && current instanceof HTMLElement && current.isConnected) current.focus({ preventScroll: true })
  }, [drawer, open])
}
