import type { ComponentProps } from 'react'
import { useRef } from 'react'
import type { DesktopStartupRecoveryActionName } from '../../src/recovery/recovery-page-contract.ts'
import { NativeUiButton } from '../kit/button.tsx'

interface ControlProps extends Pick<ComponentProps<typeof NativeUiButton>, 'variant' | 'children' | 'aria-label'> {
  'data-next'?: true
  action: DesktopStartupRecoveryActionName
  id?: string
  name?: string
}

/** The main process stops every navigation of this window and reads its address. */
export function Control({ action, id, name, variant = 'outline', ...rest }: ControlProps) {
  const link = useRef<HTMLAnchorElement>(null)
  const query = new URLSearchParams()
  if (id !== undefined) query.set('id', id)
  if (name !== undefined) query.set('name', name)
  return (
    <>
      <NativeUiButton {...rest} variant={variant} onClick={() => link.current?.click()} />
      {/* The browser would show its address under the pointer. */}
      <a ref={link} href={`kvr-recovery://${action}${query.size ? `?${query}` : ''}`} hidden>
        {rest.children}
      </a>
    </>
  )
}
