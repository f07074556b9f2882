import type { ServerResponse } from 'node:http'
import type {} from '@kestrove-ai/kvr-client-modules'
import type { Context } from '@kestrove-ai/ravlin'
import { isSameOriginLoopbackRequest } from '../common/desktop-loopback.ts'
import { registerPrivateRoute } from '../common/private-route.ts'
import { PLUGIN_GRAPH_PATH } from './plugin-graph-contract.ts'

/** Tells open pages which plugins they should run, so that one that is switched off leaves them at once. */
export function applyPluginGraph(ctx: Context): void {
  ctx.inject(['clientModules', 'webServer'], (scope) => {
    const { clientModules } = scope
    const pages = new Set<ServerResponse>()
    // Always the whole graph: a page that missed one needs nothing but the next.
    const frame = () => `data: ${JSON.stringify(clientModules.graph())}\n\n`

    // Below the route, so that no page can come in once these have been sent away.
    scope.effect(() => () => {
      for (const page of pages) page.destroy()
    })
    scope.effect(() =>
      clientModules.onGraphChanged(() => {
        const text = frame()
        for (const page of pages) page.write(text)
      }),
    )
    registerPrivateRoute(scope, PLUGIN_GRAPH_PATH, 'kvr-plugin-desktop: plugin graph route', (...asked) => {
      const [request, response, expectedOrigin] = asked
      if (request.method !== 'GET') return response.writeHead(405).end()
      // Sites on other ports of this machine bring the launch cookie too, and could hold on to any number of streams.
      if (!isSameOriginLoopbackRequest(request, expectedOrigin, false)) return response.writeHead(403).end()
      response.writeHead(200, {
        'content-type': 'text/event-stream',
        'cache-control': 'no-cache',
        connection: 'keep-alive',
      })
      pages.add(response)
      response.once('close', () => pages.delete(response))
      return response.write(frame())
    })
  })
}
