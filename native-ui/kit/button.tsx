import type { ComponentProps } from 'react'

export interface NativeUiButtonProps extends ComponentProps<'button'> {
  /** "default" is filled: the one thing to do next. "ghost" has no border. */
  variant?: 'default' | 'outline' | 'ghost'
  /** "icon" has no text, so it needs a name. */
  size?: 'default' | 'icon'
}

export function NativeUiButton({ variant = 'default', size = 'default', ...rest }: NativeUiButtonProps) {
  return <button type="button" {...rest} className="native-button" data-variant={variant} data-size={size} />
}
