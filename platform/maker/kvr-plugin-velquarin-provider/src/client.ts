import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import { createSnapshotStore, type ExternalStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import { VELQUARIN_AUTH_REMOTE, VELQUARIN_AUTH_ROUTE, VELQUARIN_AUTH_TRANSPORT_LOGS } from './contracts.ts'
import type { AuthSnapshot } from './identity.ts'
import { fetchLoginTransport } from './login-transport.ts'

export type { AuthSnapshot as VelquarinAuthSnapshot, Tenant } from './identity.ts'

/** The page's service `velquarinAuth`: who is signed in, and every way to change that. */
export interface VelquarinAuthClient extends ExternalStore<AuthSnapshot> {
  /** Does an action, such as "logout". What went wrong is the snapshot's warning; fails when no answer came. */
  request(action: { action: string } & Record<string, string | boolean>): Promise<AuthSnapshot>
  /** Asks the maker's service how things stand. */
  refresh(): Promise<AuthSnapshot>
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    velquarinAuth: VelquarinAuthClient
  }
}

declare global {
  /** How the sign-in stood when the page was made; missing where nobody can sign in. */
  var __VELQUARIN_AUTH__: AuthSnapshot | undefined
}

/** As long as the host may wait for the service, and a little longer. */
const TIMEOUT_MS = 30_000

export function apply(ctx: PageContext): void {
  const initial = globalThis.__VELQUARIN_AUTH__
  if (!initial) return
  const state = createSnapshotStore(initial)
  const take = (next: AuthSnapshot) => {
    state.set(keepEqualParts(state.getSnapshot(), next))
    return state.getSnapshot()
  }
  const send = async (action: string, init: RequestInit & { method: 'GET' | 'POST' }) => {
    try {
      const limited = { ...init, signal: AbortSignal.timeout(TIMEOUT_MS) }
      return take((await fetchLoginTransport(VELQUARIN_AUTH_ROUTE, action, limited, UNAVAILABLE)) as AuthSnapshot)
    } catch (cause) {
      const isAnswered = cause instanceof Error && cause.message === UNAVAILABLE
      if (!isAnswered) console.error(VELQUARIN_AUTH_TRANSPORT_LOGS[init.method])
      throw cause
    }
  }
  ctx.inject([`remote.${VELQUARIN_AUTH_REMOTE}`], (scope) => {
    scope.effect(() => scope.remote.$watch(VELQUARIN_AUTH_REMOTE, 'state', [], take), 'velquarin: sign-in')
  })
  ctx.provide('velquarinAuth', {
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    request: (action) =>
      send(action.action, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(action),
      }),
    refresh: () => send('read-state', { method: 'GET' }),
  })
}

const UNAVAILABLE = '登录服务暂时不可用，请稍后重试。'
