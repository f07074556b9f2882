import CircleAlert from 'lucide-react/icons/circle-alert'
import type { ComponentProps } from 'react'

export interface NativeUiAlertProps extends ComponentProps<'div'> {
  /** "destructive" tells what went wrong. */
  variant?: 'default' | 'destructive'
}

export function NativeUiAlert({ variant = 'default', children, ...rest }: NativeUiAlertProps) {
  return (
    <div role="alert" {...rest} className="native-alert" data-variant={variant}>
      <CircleAlert size={16} aria-hidden />
      <div>{children}</div>
    </div>
  )
}

export function NativeUiAlertTitle({ children }: ComponentProps<'strong'>) {
  return <strong>{children}</strong>
}

export function NativeUiAlertDescription({ children }: ComponentProps<'p'>) {
  return <p>{children}</p>
}
