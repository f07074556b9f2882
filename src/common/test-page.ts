import { HostConnection } from '@kestrove-ai/kvr-connection'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { onTestFinished } from 'vitest'
import type { PrivateHandler } from './private-route.ts'
import { registerPrivateRoute } from './private-route.ts'

/** A host with these private routes until the running test ends, and requests to them as its own page sends them. */
export async function hostWithPage(routes: Record<string, PrivateHandler>, register?: (ctx: Context) => void) {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(WebServer)
  await ctx.plugin(HostConnection)
  const { origin } = ctx.webServer
  for (const [path, handler] of Object.entries(routes)) registerPrivateRoute(ctx, path, path, handler)
  register?.(ctx)
  const cookie = (await fetch(ctx.connection.authenticatedUrl(`${origin}/`))).headers.get('set-cookie')!.split(';')[0]!
  return (path: string, method: string, body?: unknown, headers: Record<string, string> = {}, signal?: AbortSignal) =>
    fetch(`${origin}${path}`, {
      method,
      headers: { 'content-type': 'application/json', cookie, origin, ...headers },
      body: typeof body === 'string' ? body : JSON.stringify(body),
      signal,
    })
}

/** Status and content, to be compared in one look. */
export async function said(answer: Promise<Response>): Promise<[number, unknown]> {
  const response = await answer
  return [response.status, await response.json()]
}
