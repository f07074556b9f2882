import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Context } from '@kestrove-ai/ravlin'
import { VELQUARIN_WORKBENCH_SESSION_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../common/message-of.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import { RENDERER_BOOT_REPORT_PATH } from '../window/renderer-boot-contract.ts'
import { registerPrivateRoute } from './private-route.ts'
import { handleRendererBootRequest } from './renderer-boot.ts'
import { handleVelquarinWorkbenchSessionRequest } from './workbench-session.ts'

/** What the routes are answered with. Whoever brings a route adds what its handler needs. */
export interface PrivateRouteParts {
  runtime: DesktopRuntime
  /** Of the window's own page, the only one that may ask. */
  origin: string
  syncWorkbenchSession(): Promise<boolean>
}

/** With these each handler begins. */
type Asked = [request: IncomingMessage, response: ServerResponse, expectedOrigin: string]

/**
 * The desktop's private paths on the host's web server, one paragraph each. A service that may be missing
 * has its routes below an `if`; one that comes later registers them in its own scope.
 */
export function registerPrivateRoutes(ctx: Context, { runtime, origin, syncWorkbenchSession }: PrivateRouteParts) {
  const route = (path: string, label: string, answer: (...asked: Asked) => unknown) =>
    registerPrivateRoute(ctx, path, label, (request, response) => answer(request, response, origin))
  const logFailure = (what: string) => (cause: unknown) =>
    ctx.logger.error(`kvr-plugin-desktop: ${what}: ${messageOf(cause)}`)

  const workbenchFailed = logFailure('failed to prepare Velquarin workbench session')
  route(VELQUARIN_WORKBENCH_SESSION_ROUTE, 'kvr-plugin-desktop: Velquarin workbench session route', (...asked) =>
    handleVelquarinWorkbenchSessionRequest(...asked, syncWorkbenchSession, workbenchFailed),
  )

  route(RENDERER_BOOT_REPORT_PATH, 'kvr-plugin-desktop: renderer boot report route', (...asked) =>
    handleRendererBootRequest(...asked, (report) => runtime.reportRendererBoot(report)),
  )
}
