import type { Context } from '@kestrove-ai/ravlin'
import type { VelquarinProvider } from 'kvr-plugin-velquarin-provider'
import type { SignInFailure } from './auth-network-incident.ts'
import type { PluginFailure } from './exception-reporter.ts'

/** What the launcher lets the host know of its exception reporter. */
export interface DesktopExceptionEnvironment {
  capturePluginFailure(failure: PluginFailure): void
  /** Reports go out as the account that this provider has signed in, until the answer is called. */
  attach(provider: VelquarinProvider): () => void
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopExceptionEnvironment: DesktopExceptionEnvironment
    /** For host plugins that tell of their own failures. */
    desktopExceptionReports: Pick<DesktopExceptionEnvironment, 'capturePluginFailure'>
    /** Hears of every sign-in request that fails. */
    velquarinAuthDiagnostics: { capture(failure: SignInFailure): void }
  }
}

export const name = 'desktop-exception-reporting'
export const inject = ['desktopExceptionEnvironment', 'velquarinProvider']

export function apply(ctx: Context): void {
  const { desktopExceptionEnvironment: environment, velquarinProvider } = ctx
  ctx.provide('desktopExceptionReports', {
    capturePluginFailure: (failure) => environment.capturePluginFailure(failure),
  })
  ctx.effect(() => environment.attach(velquarinProvider), 'desktop-exception-reporting: authenticated delivery')
}
