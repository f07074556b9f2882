/**
 * Whoever asks for a new conversation, or starts the application, begins to type at once. Until the field for
 * messages is there, an unseen one has the keyboard. The index page brings the first of its kind.
 */
const HOLDER = 'textarea[data-early-letters]'
/** It has this while an input method makes a word in it. */
const COMPOSING = 'data-composing'

const holder = () => document.querySelector<HTMLTextAreaElement>(HOLDER)

/** Takes the keyboard, unless somebody moves through a list with it. */
export function holdLetters(): void {
  if (document.activeElement?.role === 'treeitem' || holder()) return
  const field = document.createElement('textarea')
  field.dataset.earlyLetters = ''
  field.ariaLabel = document.querySelector('[data-composer-card] textarea')?.ariaLabel ?? null
  Object.assign(field.style, { position: 'fixed', inset: '0 auto auto 0', opacity: '0', pointerEvents: 'none' })
  field.addEventListener('keydown', (event) => {
    // It sends nothing: the message can't be seen yet.
    if (event.key === 'Enter') event.preventDefault()
  })
  for (const type of ['compositionstart', 'compositionend'])
    field.addEventListener(type, () => field.toggleAttribute(COMPOSING, type === 'compositionstart'))
  field.addEventListener('blur', () => {
    // What was typed for somebody else, such as a dialog that opens, must not end up in a message.
    if (document.activeElement !== field) field.remove()
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
}

/**
 * Gives the keyboard to the field, and what was typed meanwhile unless it takes a password. Without a field that is
 * forgotten.
 */
export function giveLetters(field: HTMLTextAreaElement | HTMLInputElement | null): void {
  const held = holder()
  if (!field) {
    // Losing the keyboard removes it, and must not happen in the middle of a removal.
    held?.blur()
    held?.remove()
    return
  }
  if (held?.hasAttribute(COMPOSING)) {
    // Elsewhere only the letters of the word would arrive. It also ends when somebody else takes the keyboard.
    const give = () => setTimeout(() => held.isConnected && field.isConnected && giveLetters(field))
    held.addEventListener('compositionend', give, { once: true })
    return
  }
  const letters = field.type === 'password' ? '' : held?.value
  field.focus({ preventScroll: true })
  held?.remove()
  field.setSelectionRange(field.value.length, field.value.length)
  // As if it had been typed there: it can be undone, and everybody who follows the field hears of it. What lies above
  // the page may have kept the keyboard.
  if (letters && document.activeElement === field) document.execCommand('insertText', false, letters)
}
