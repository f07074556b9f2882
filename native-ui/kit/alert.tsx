import CircleAlert from 'lucide-react/icons/circle-alert'
import type { ComponentProps } from 'react'

/** Tells what went wrong. */
export function NativeUiAlert({ children, ...rest }: ComponentProps<'div'>) {
  return (
    <div role="alert" {...rest} className="native-alert">
      <CircleAlert size={16} aria-hidden />
      <p>{children}</p>
    </div>
  )
}
