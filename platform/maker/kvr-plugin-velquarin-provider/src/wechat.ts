import { z } from 'zod'
import { resolveVelquarinBaseUrl, resolveWechatPlatformOrigin } from './contracts.ts'

export const WechatStarted = z
  .object({ state: z.string(), expiresAt: z.string() })
  .transform((started) => ({ ...started, url: scanAddress(started.state) }))
export const CodeSent = z.object({ cooldownUntil: z.string() })

/** WeChat's page with the code to scan. From there it goes on to the callback, with a code of its own. */
function scanAddress(state: string): string {
  const url = new URL('/wechat/scan', resolveWechatPlatformOrigin())
  const callback = new URL('/app/app', resolveVelquarinBaseUrl()).href
  url.search = new URLSearchParams({ redirect_uri: callback, state }).toString()
  return url.href
}
