import type { ComponentProps } from 'react'

export interface NativeUiButtonProps extends ComponentProps<'button'> {
  /** "default" is filled: the one thing to do next. */
  variant?: 'default' | 'outline'
}

export function NativeUiButton({ variant = 'default', ...rest }: NativeUiButtonProps) {
  return <button type="button" {...rest} className="native-button" data-variant={variant} />
}
