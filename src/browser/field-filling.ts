/**
 * What agents do to one element of a page. These functions run inside the page: they may use nothing but their
 * arguments and what a page offers.
 */

/** Answers whether the element can have the keyboard: a key for one that has gone meanwhile would reach another. */
export function focus(element: HTMLElement): boolean {
  element.focus()
  return element.checkVisibility({ visibilityProperty: true })
}

/** Whether the text can be read in the element, also where that is drawn by components with trees of their own. */
export function showsText(element: HTMLElement, text: string): boolean {
  // biome-ignore lint/performance/useDomNodeTextContent: that has what is hidden, too.
  if (element.innerText?.includes(text)) return true
  return [...element.querySelectorAll('*')].some(({ shadowRoot }) =>
    [...(shadowRoot?.children ?? [])].some((part) => part.checkVisibility() && showsText(part as HTMLElement, text)),
  )
}

/**
 * Makes room for a text, and answers what of it is still to be typed: nothing of an option, which is chosen at
 * once. A list without that option says what it has; any other element that can't take the text has no answer.
 */
export function takeText(element: HTMLElement, text: string): string | { options: string } | undefined {
  const tell = (...names: string[]) => {
    for (const name of names) element.dispatchEvent(new Event(name, { bubbles: true }))
  }
  if (!element.checkVisibility({ visibilityProperty: true })) return undefined
  element.focus()
  if (element.isContentEditable) {
    const selection = element.ownerDocument.getSelection()
    selection?.selectAllChildren(element)
    if (!selection?.isCollapsed) element.ownerDocument.execCommand('delete')
    return text
  }
  if (element.matches('select:enabled')) {
    const options = [...(element as HTMLSelectElement).options].filter(({ disabled }) => !disabled)
    const option = options.find(({ label, value }) => label.trim() === text || value === text)
    if (!option) return { options: options.map(({ label }) => label.trim()).join(', ') }
    option.selected = true
    tell('input', 'change')
    return ''
  }
  if (!element.matches('input:enabled:not([readonly]), textarea:enabled:not([readonly])')) return undefined
  const field = element as HTMLInputElement
  if (['button', 'checkbox', 'file', 'hidden', 'image', 'radio', 'reset', 'submit'].includes(field.type))
    return undefined
  // A page may watch its fields by a `value` of their own, and would not notice a change through that.
  const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!
  set!.call(field, '')
  tell('input')
  return text
}
