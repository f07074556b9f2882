import type { ChangeEvent, ClipboardEvent, CompositionEvent } from 'react'

/** Digits as services take them: "＋86 139-0000 1111" is 13900001111. What is no number of this kind loses its blanks. */
function plainNumber(text: string): string {
  const digits = text.normalize('NFKC').replace(/[\s\-‐-―()]/g, '')
  return digits.replace(/^(?:\+|00)86(?=1\d{10}$)/, '')
}

/** For a field with a phone number or a code, which is cut where it is too long: before that it loses what is too much. */
export function numberField(change: (text: string) => void) {
  return {
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      // What an input method is still writing must stay as it is.
      change((nativeEvent as InputEvent).isComposing ? target.value : plainNumber(target.value))
    },
    onCompositionEnd: ({ currentTarget }: CompositionEvent<HTMLInputElement>) =>
      change(plainNumber(currentTarget.value)),
    onPaste(event: ClipboardEvent<HTMLInputElement>) {
      event.preventDefault()
      // As if it had been typed: it can be undone.
      document.execCommand('insertText', false, plainNumber(event.clipboardData.getData('text/plain')))
    },
  }
}
