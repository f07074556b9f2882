/**
 * Who gets what agents type. These functions run inside the page, in a world of their own: they may use nothing but what a
 * page offers.
 */

/** The site of a document, also of one that a page has written itself. Empty where the browser tells of none. */
export function siteOfDocument(): string {
  // One in a sandbox is of no site, but was sent by that of its address, or written by the page around it.
  const writer = location.href === 'about:srcdoc' ? location.ancestorOrigins[0] : undefined
  return [origin, location.origin, writer].find((site) => site && site !== 'null') ?? ''
}

/** What has the keyboard, also inside of components. For whatever is in a frame that is the frame's own element. */
export function focusedElement(): Element | null {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element
}
