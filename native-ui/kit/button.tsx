import type { ComponentProps } from 'react'

/** "default" is filled: the one thing to do next. "destructive" takes something away. "ghost" has no border. */
type Variant = 'default' | 'outline' | 'destructive' | 'ghost'

export interface NativeUiButtonProps extends ComponentProps<'button'> {
  variant?: Variant
  /** "icon" has no text, so it needs a name. */
  size?: 'default' | 'icon'
}

export function NativeUiButton({ variant = 'default', size = 'default', ...rest }: NativeUiButtonProps) {
  return <button type="button" {...rest} className="native-button" data-variant={variant} data-size={size} />
}
