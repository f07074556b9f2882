/**
 * What agents do to one element of a page. These functions run inside the page: they may use nothing but their
 * arguments and what a page offers.
 */

/** Answers whether the element can have the keyboard: a key for one that has gone meanwhile would reach another. */
export function focus(element: HTMLElement): boolean {
  element.focus()
  return element.checkVisibility({ visibilityProperty: true })
}

/**
 * Makes room for a text, and answers what of it is still to be typed: nothing of the name of an option, which is chosen
 * at once. An element that can't take the text has no answer.
 */
export function takeText(element: HTMLElement, text: string): string | undefined {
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
    const option = [...(element as HTMLSelectElement).options].find(
      ({ label, value, disabled }) => !disabled && (label.trim() === text || value === text),
    )
    if (!option) return undefined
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
