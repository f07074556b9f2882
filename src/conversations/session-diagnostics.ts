/*
 * Sets up the collecting of request diagnostics for a profile and shares one collector among its
 * users. Observations flow in from the provider, and the log download and the feedback read them
 * out. A session's removal makes the collector forget it.
 */
import path from 'node:path'
import type {} from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context } from '@kestrove-ai/ravlin'
import type {} from 'kvr-plugin-velquarin-provider'
import { messageOf } from '../common/message-of.ts'
import { applySessionFeedback } from './session-feedback.ts'
import { applySessionLogDiagnosticsDownload } from './session-log-download.ts'
import { SessionRequestDiagnostics } from './session-request-diagnostics.ts'

/** Notes how each session's requests to models fare, for the log that a user downloads or sends to the maker. */
export function applySessionDiagnostics(ctx: Context): void {
  const folder = ctx.get('profileContext')?.dir ?? resolveKvrHome()
  const diagnostics = new SessionRequestDiagnostics(path.join(folder, 'request-diagnostics'))
  ctx.effect(() => () => diagnostics.flush(), 'desktop: flush request diagnostics')
  // The event comes at the end of a deletion. A failure here is only logged, as the session itself
  // is already gone.
  ctx.on('api-session/removed', (id) =>
    diagnostics
      .forget(id)
      .catch((error) => ctx.logger.warn(`request diagnostics of a deleted session are left: ${messageOf(error)}`)),
  )
  ctx.inject(['velquarinProvider'], (scope) => {
    // Subscribed within the inner scope, since the provider may not be there when the rest is set
    // up.
    const record = () =>
      scope.velquarinProvider.subscribeRequestObservations((observation) => diagnostics.record(observation))
    scope.effect(record, 'desktop: request diagnostics')
  })
  applySessionLogDiagnosticsDownload(ctx, diagnostics)
  applySessionFeedback(ctx, diagnostics)
}
