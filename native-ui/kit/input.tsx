/*
 * Draws a text field whose defaults a caller can override, except for the class.
 */
import type { ComponentProps } from 'react'

export function NativeUiInput(props: ComponentProps<'input'>) {
  return <input type="text" autoComplete="off" spellCheck={false} {...props} className="native-input" />
}
