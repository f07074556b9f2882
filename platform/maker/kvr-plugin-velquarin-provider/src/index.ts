import type { Context } from '@kestrove-ai/ravlin'
import type { VelquarinProvider } from './identity.ts'
import { localProvider } from './identity.ts'

export type { AuthSnapshot, ReportingIdentity, RequestIdentity, VelquarinAuth, VelquarinProvider } from './identity.ts'
export type { RequestObservation } from './request-observations.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    velquarinProvider: VelquarinProvider
  }
}

export const name = 'velquarin-provider'

export function apply(ctx: Context): void {
  ctx.provide('velquarinProvider', localProvider(ctx))
}
