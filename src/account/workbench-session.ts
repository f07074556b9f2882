import type { IncomingMessage, ServerResponse } from 'node:http'
import type {} from '@kestrove-ai/kvr-credentials'
import type { Context } from '@kestrove-ai/ravlin'
import type { Cookie } from 'desktop-webview'
import type {} from 'kvr-plugin-velquarin-provider'
import { resolveVelquarinBaseUrl, VELQUARIN_GATEWAY_API_KEY_REF } from 'kvr-plugin-velquarin-provider/contracts'
import { error, finishJson } from '../common/desktop-loopback.ts'
import { messageOf } from '../common/message-of.ts'

const COOKIE = 'vlq-token'

/** Where the maker's web application finds its cookies. */
export interface CookieStore {
  setWebCookie(cookie: Cookie): Promise<void>
  removeWebCookie(url: string, name: string): Promise<void>
}

/**
 * Keeps the cookie with which the maker's web application knows the user in step with the sign-in. The answer
 * does so now, and says whether there is a cookie; it waits for those before it.
 */
export function followWorkbenchSignIn(ctx: Context, cookies: CookieStore): () => Promise<boolean> {
  let last: Promise<unknown> = Promise.resolve()
  function syncVelquarinWorkbenchSession(): Promise<boolean> {
    const synced = last.then(() => syncCookie(ctx, cookies))
    last = synced.catch(() => undefined)
    return synced
  }
  ctx.on('credentials/reference-updated', async (reference) => {
    if (reference !== VELQUARIN_GATEWAY_API_KEY_REF) return
    try {
      await syncVelquarinWorkbenchSession()
    } catch (cause) {
      ctx.logger.error(`kvr-plugin-desktop: failed to synchronize Velquarin workbench cookie: ${messageOf(cause)}`)
    }
  })
  return syncVelquarinWorkbenchSession
}

async function syncCookie(ctx: Context, cookies: CookieStore): Promise<boolean> {
  const { origin } = new URL(resolveVelquarinBaseUrl())
  const auth = ctx.get('velquarinProvider')?.auth
  const expiresAt = auth?.snapshot().expiresAt
  const identity = auth?.requestIdentity()
  const isCurrent = () =>
    identity !== undefined && auth?.snapshot().status === 'authenticated' && auth.isCurrentRequest(identity)

  const credential = isCurrent() && (await ctx.credentials.resolve(VELQUARIN_GATEWAY_API_KEY_REF))?.value.trim()
  if (credential && isCurrent()) {
    await cookies.setWebCookie({
      url: origin,
      name: COOKIE,
      value: encodeURIComponent(credential),
      path: '/',
      secure: origin.startsWith('https://'),
      httpOnly: true,
      // The page shows the web application in a frame.
      sameSite: 'none',
      expirationDate: secondsOf(expiresAt),
    })
    // The user may have left meanwhile.
    if (isCurrent()) return true
  }
  await cookies.removeWebCookie(origin, COOKIE)
  return false
}

/** Nothing for a time that is unknown: the cookie then ends with the browser. */
function secondsOf(time: string | undefined): number | undefined {
  const seconds = Math.floor(Date.parse(time ?? '') / 1000)
  return Number.isNaN(seconds) ? undefined : seconds
}

/** The page asks before it shows the web application. */
export async function handleVelquarinWorkbenchSessionRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  sync: () => Promise<boolean>,
  reportError: (cause: unknown) => void,
): Promise<void> {
  if (request.method !== 'POST') return finishJson(response, 405, error('method not allowed'))
  if (request.headers.origin !== expectedOrigin) return finishJson(response, 403, error('forbidden'))
  let ready: boolean
  try {
    ready = await sync()
  } catch (cause) {
    reportError(cause)
    return finishJson(response, 500, error('workbench session preparation failed'))
  }
  finishJson(response, ready ? 200 : 401, { ready })
}
