/*
 * Draws a message box with an icon, and the title and description that can go in it.
 */
import CircleAlert from 'lucide-react/icons/circle-alert'
import CircleCheck from 'lucide-react/icons/circle-check'
import type { ComponentProps } from 'react'

export interface NativeUiAlertProps extends ComponentProps<'div'> {
  /** "destructive" tells what went wrong. */
  variant?: 'default' | 'success' | 'warning' | 'destructive'
}

/**
 * The role can be replaced through rest, but the class and data-variant come after it and stay as
 * set here.
 */
export function NativeUiAlert({ variant = 'default', children, ...rest }: NativeUiAlertProps) {
  // Warnings and errors share the default icon, so only data-variant tells them apart.
  const Mark = variant === 'success' ? CircleCheck : CircleAlert
  return (
    <div role="alert" {...rest} className="native-alert" data-variant={variant}>
      <Mark size={16} aria-hidden />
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
