import type { ComponentProps } from 'react'
import type { DesktopStartupRecoveryActionName } from '../../src/launch/recovery-window/startup-recovery-contract.ts'
import { NativeUiLink } from '../kit/button.tsx'

interface ControlProps extends Pick<ComponentProps<typeof NativeUiLink>, 'variant' | 'children' | 'aria-label'> {
  'data-next'?: true
  action: DesktopStartupRecoveryActionName
  id?: string
  name?: string
}

/** The main process stops every navigation of this window and reads its address. */
export function Control({ action, id, name, variant = 'outline', ...rest }: ControlProps) {
  const query = new URLSearchParams()
  if (id !== undefined) query.set('id', id)
  if (name !== undefined) query.set('name', name)
  return <NativeUiLink {...rest} variant={variant} href={`kvr-recovery://${action}${query.size ? `?${query}` : ''}`} />
}
