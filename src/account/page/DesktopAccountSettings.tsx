import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'

interface Props {
  authClient: VelquarinAuthClient
}

export function DesktopAccountSettings(_props: Props) {
  return null
}
