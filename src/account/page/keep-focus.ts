/**
 * A control that is disabled while a request runs loses the focus, and Tab would begin at the top of the page. As the
 * `ref` of a part of the page, this gives it back afterwards, or to the part itself when the control has gone.
 */
export function keepFocus(part: HTMLElement): () => void {
  let disabled: HTMLElement | undefined
  const changes = new MutationObserver(() => {
    const focused = document.activeElement as HTMLElement
    if (part.contains(focused) && focused.matches(':disabled')) disabled = focused
    if (!disabled || (disabled.isConnected && disabled.matches(':disabled'))) return
    const target = disabled.isConnected ? disabled : part
    disabled = undefined
    if (focused === document.body) target.focus({ preventScroll: true })
  })
  changes.observe(part, { subtree: true, childList: true, attributeFilter: ['disabled'] })
  return () => changes.disconnect()
}
