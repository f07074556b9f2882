import type { Context } from '@kestrove-ai/ravlin'
import type { ModelCatalog } from './catalog.ts'
import { modelCatalog } from './catalog.ts'
import type { VelquarinProvider } from './identity.ts'
import { localProvider } from './identity.ts'
import { type GitCredentialSource, gitCredentials } from './site-git-credential.ts'

export type { CatalogGroup, CatalogSnapshot, ModelCatalog } from './catalog.ts'
export type { AuthSnapshot, ReportingIdentity, RequestIdentity, VelquarinAuth, VelquarinProvider } from './identity.ts'
export type { RequestObservation } from './request-observations.ts'
export * from './site-fee-client.ts'
export * from './site-git-client.ts'
export * from './site-git-credential.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    velquarinProvider: VelquarinProvider & ModelCatalog & GitCredentialSource
  }
}

export const name = 'velquarin-provider'

export function apply(ctx: Context): void {
  ctx.provide('velquarinProvider', { ...localProvider(ctx), ...modelCatalog(ctx), ...gitCredentials(ctx) })
}
