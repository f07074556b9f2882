import { openExternal } from 'desktop-webview'
import { validateSocialOAuthOpen } from 'kvr-plugin-velquarin-provider/contracts'
import type { DesktopSocialOAuthAnswer } from './sign-in-contract.ts'

/** Opens a sign-in page that the provider approves of in the system's browser. Never rejects. */
export async function openVelquarinSocialOAuth(value: unknown, open = openExternal): Promise<DesktopSocialOAuthAnswer> {
  const request = validateSocialOAuthOpen(value)
  const { platform } = request
  if (!request.accepted) return { platform, accepted: false, errorCode: request.errorCode }
  try {
    await open(request.url)
    return { platform, accepted: true }
  } catch {
    return { platform, accepted: false, errorCode: 'OPEN_FAILED' }
  }
}
