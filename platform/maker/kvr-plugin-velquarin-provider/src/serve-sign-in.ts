import type {} from '@kestrove-ai/kvr-connection'
import type {} from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { VELQUARIN_AUTH_REMOTE, VELQUARIN_AUTH_ROUTE } from './contracts.ts'
import type { AuthSnapshot, VelquarinAuth } from './identity.ts'
import { registerPrivateRoute } from './private-route.ts'
import { SignInRequest } from './sign-in-actions.ts'

/** A sign-in as the page sees and changes it. */
export interface PageSignIn extends VelquarinAuth {
  /** Hears every change of the snapshot. */
  subscribe(listener: () => void): () => void
  refresh(): Promise<AuthSnapshot>
  /** Nothing for an action that there is not. */
  act(request: SignInRequest): Promise<AuthSnapshot | undefined>
}

/** Offers the sign-in to the application's page: as it stands when the page loads, and after every change. */
export function serveSignIn(ctx: Context, signIn: PageSignIn): void {
  registerPrivateRoute(ctx, VELQUARIN_AUTH_ROUTE, {
    GET: async () => forPage(await signIn.refresh()),
    async POST(body) {
      const request = SignInRequest.safeParse(body).data
      const snapshot = request && (await signIn.act(request))
      return snapshot ? forPage(snapshot) : Response.json({ error: 'invalid sign-in request' }, { status: 400 })
    },
  })
  ctx.on('webserver/index-inject', (rows) => {
    rows.push({ kind: 'global', name: '__VELQUARIN_AUTH__', value: forPage(signIn.snapshot()) })
  })
  ctx.inject(['remotes'], (scope) => {
    const state = (send: (snapshot: unknown) => void) => {
      const tell = () => send(forPage(signIn.snapshot()))
      tell()
      return signIn.subscribe(tell)
    }
    scope.effect(() => scope.remotes.register(VELQUARIN_AUTH_REMOTE, {}, { state }), 'velquarin: sign-in for pages')
  })
}

/** The service prolongs a sign-in again and again, which is no change for the page. */
function forPage({ expiresAt: _, ...snapshot }: AuthSnapshot): AuthSnapshot {
  return snapshot
}
