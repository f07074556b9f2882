import { type RefObject, useEffect } from 'react'

const FIELD = 'input, textarea, select, [contenteditable]:not([contenteditable=false])'
/** Whatever opened above the page has the keys for itself. */
const ABOVE = '[role=dialog], [role=alertdialog], [role=menu], dialog[open]'

/**
 * Keys that nobody else uses belong to the composer: after a click on the conversation the next word
 * goes there, unless the user selected something or works in another field.
 */
export function useStrayKeys(field: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const write = () => field.current?.focus({ preventScroll: true })
    const isFree = () => !document.activeElement?.closest(FIELD) && !document.querySelector(ABOVE)

    let waiting: ReturnType<typeof setTimeout> | undefined
    const onClick = ({ detail }: MouseEvent) => {
      // Whoever works a button with the keyboard wants to stay on it.
      if (!detail) return
      clearTimeout(waiting)
      // What the click opens takes the focus first.
      waiting = setTimeout(() => {
        const { activeElement, body } = document
        const conversation = field.current?.closest('[data-conversation-content]')
        const isHere = activeElement === body || conversation?.contains(activeElement)
        // What a click has made a button explain would go with the focus.
        if (document.querySelector('[role=tooltip]')) return
        if (isHere && isFree() && getSelection()?.isCollapsed !== false) write()
      })
    }
    // The field takes the focus before the letter comes, and so gets it.
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
      if (event.key.length === 1 && event.key !== ' ' && isFree()) write()
    }
    addEventListener('click', onClick)
    addEventListener('keydown', onKeyDown)
    return () => {
      clearTimeout(waiting)
      removeEventListener('click', onClick)
      removeEventListener('keydown', onKeyDown)
    }
  }, [field])
}
