import { clsx } from 'clsx'
import type { ComponentProps } from 'react'
import { Spinner } from './glyphs.tsx'
import type { Side } from './position.ts'
import { Tooltip } from './tooltip.tsx'

export interface ButtonProps extends ComponentProps<'button'> {
  /** "primary" is the one thing to do next, "quiet" has no frame. */
  look?: 'primary' | 'plain' | 'quiet' | 'danger'
  /** Shows that its work is under way and takes no further click. */
  busy?: boolean
}

export function Button({ look = 'plain', busy, className, onClick, children, ...rest }: ButtonProps) {
  const isOff = busy || rest['aria-disabled']
  return (
    <button
      type="button"
      {...rest}
      className={clsx('kvr-button', className)}
      data-look={look}
      // Not disabled while busy: that would take the focus away.
      aria-busy={busy || undefined}
      aria-disabled={isOff || undefined}
      onClick={isOff ? (event) => event.preventDefault() : onClick}
    >
      {busy && <Spinner />}
      {children}
    </button>
  )
}

/** A square button that shows only an icon; its label is read aloud and shown as a tooltip. */
export function IconButton({
  label,
  keys,
  side,
  className,
  ...rest
}: { label: string; keys?: string; side?: Side } & ComponentProps<'button'>) {
  return (
    <Tooltip label={label} keys={keys} side={side}>
      <button type="button" aria-label={label} {...rest} className={clsx('kvr-icon-button', className)} />
    </Tooltip>
  )
}
