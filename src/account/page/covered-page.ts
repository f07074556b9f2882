/** Marks what only the sign-in has hidden. Whoever hides it too, and shows it again later, leaves that to the sign-in. */
export const COVERED = 'data-kvr-covered'

const LEFT_ALONE = '.kvrVlqLogin, .kvrVlqRegistration__notice, style, script, link'

/** The page behind the sign-in goes on, but nobody reads it out: what can't be seen must not be heard. */
export function hideFromReaders(): () => void {
  const shown = new MutationObserver(() => hide())
  const hide = () => {
    for (const element of document.body.children) {
      if (element.ariaHidden === 'true' || element.matches(LEFT_ALONE)) continue
      element.ariaHidden = 'true'
      element.setAttribute(COVERED, '')
      shown.observe(element, { attributeFilter: ['aria-hidden'] })
    }
  }
  shown.observe(document.body, { childList: true })
  hide()
  return () => {
    shown.disconnect()
    for (const element of document.querySelectorAll(`[${COVERED}]`)) {
      element.removeAttribute(COVERED)
      element.ariaHidden = null
    }
  }
}
