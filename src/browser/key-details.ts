/** By these numbers pages and the browser itself know the keys that type nothing. */
const KEY_CODES = new Map([
  ...Object.entries({
    Backspace: 8,
    Tab: 9,
    Enter: 13,
    Escape: 27,
    Space: 32,
    PageUp: 33,
    PageDown: 34,
    End: 35,
    Home: 36,
    ArrowLeft: 37,
    ArrowUp: 38,
    ArrowRight: 39,
    ArrowDown: 40,
    Insert: 45,
    Delete: 46,
  }),
  ...Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index] as const),
])

const TEXTS = new Map([
  ['Enter', '\r'],
  ['Space', ' '],
])

/** Whether pages learn nothing more of the key than that it was pressed: they also read the name of one that is unknown. */
export function typesNothing(key: string): boolean {
  return KEY_CODES.has(key)
}

/** What a key press is made of, from the name of the key or the character on it. */
export function keyDetails(key: string) {
  const isCharacter = [...key].length === 1
  const text = isCharacter ? key : TEXTS.get(key)
  const characterCode = /^[\da-z ]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : undefined
  const windowsVirtualKeyCode = KEY_CODES.get(key) ?? characterCode
  return { key, code: key, windowsVirtualKeyCode, text }
}
