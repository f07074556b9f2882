import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'

interface Props {
  /** Nobody scans anything before the user has agreed. */
  agreement: boolean
  authClient: VelquarinAuthClient
  warning?: string
}

export function DesktopWechatLogin(_props: Props) {
  return null
}
