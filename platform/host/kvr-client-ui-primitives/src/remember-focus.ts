const FOCUSABLE = 'button:not(:disabled), input, [tabindex="0"]'

/**
 * Remembers what has the focus. The function that it answers gives it back, or, when that is hidden or gone by then,
 * to the nearest that takes it.
 */
export function rememberFocus(): () => void {
  const places: Element[] = []
  for (let at = document.activeElement; at && at !== document.body; at = at.parentElement) places.push(at)
  return () => {
    for (const place of places) if (place.isConnected && takesFocus(place)) return
  }
}

function takesFocus(place: Element): boolean {
  const inside = [...place.querySelectorAll(FOCUSABLE)].find((element) => element.checkVisibility())
  return [place, inside].some((element) => {
    if (element instanceof HTMLElement) element.focus({ preventScroll: true })
    return document.activeElement === element
  })
}
