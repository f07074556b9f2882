import type { RefObject } from 'react'
import { useEffect, useLayoutEffect, useRef } from 'react'

/** The keyboard goes along into an open drawer, and back to where it was when the drawer closes, as it does on Escape. */
export function useDrawerKeyboard(drawer: RefObject<HTMLElement | null>, open: boolean, close: () => void): void {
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

  useEffect(() => {
    if (!open) return undefined
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
      // A dialog that was opened from here has the key for itself.
      if (drawer.current?.closest('[inert]')) return
      event.preventDefault()
      close()
    }
    document.addEventListener('keydown', onKey)
    return () => document.removeEventListener('keydown', onKey)
  }, [drawer, open, close])
}
