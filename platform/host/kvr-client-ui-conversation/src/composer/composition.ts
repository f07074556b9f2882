import { type CompositionEvent, type MouseEvent, type PointerEvent, useRef } from 'react'

/** A press that ends a composition comes right behind its end. */
const PRESS_MS = 100
/** What an input method was still to turn into words, such as "fa huo shi jian". */
const LETTERS = /^[a-z' ]+$/i

/**
 * Sends only what has been written to its end. A click on the button leaves the composition alone where the system does,
 * and the message goes when the words are chosen; where the press has put the bare letters into the text, they stay for
 * the user to see.
 */
export function useComposition(submit: () => void) {
  const state = useRef({ isComposing: false, isWanted: false, lettersAt: -PRESS_MS, pressedAt: 0 })
  return {
    fieldProps: {
      onCompositionStart() {
        state.current.isComposing = true
      },
      onCompositionEnd({ data }: CompositionEvent) {
        const { isWanted } = state.current
        const hasLetters = LETTERS.test(data)
        if (hasLetters) state.current.lettersAt = performance.now()
        state.current.isComposing = false
        state.current.isWanted = false
        if (isWanted && data && !hasLetters) submit()
      },
    },
    sendProps: {
      onPointerDown() {
        state.current.pressedAt = performance.now()
      },
      // The text keeps the focus, and so what is being composed in it.
      onMouseDown: (event: MouseEvent | PointerEvent) => event.preventDefault(),
      onClick({ detail }: MouseEvent) {
        const { isComposing, lettersAt, pressedAt } = state.current
        if (isComposing) state.current.isWanted = true
        else if (detail === 0 || lettersAt < pressedAt - PRESS_MS) submit()
      },
    },
  }
}
