import type { Context } from '@kestrove-ai/ravlin'
import { serveAccountSecurity } from './account-route.ts'
import { AccountService } from './account-service.ts'
import type { ModelCatalog } from './catalog.ts'
import { modelCatalog } from './catalog.ts'
import { resolveVelquarinBaseUrl } from './contracts.ts'
import { environmentIdentity, fixedSignIn } from './fixed-sign-in.ts'
import type { VelquarinProvider } from './identity.ts'
import { KeptSignIn } from './kept-sign-in.ts'
import { observationOf } from './request-observations.ts'
import { serveSignIn } from './serve-sign-in.ts'
import { SignIn } from './sign-in.ts'
import { serveSignInAssets } from './sign-in-assets.ts'
import { type GitCredentialSource, gitCredentials } from './sites/site-git-credential.ts'
import { siteToolkit } from './toolkit.ts'
import { serveUsage } from './usage-route.ts'
import { serveWechatLogin } from './wechat-login-route.ts'

export type { CatalogGroup, CatalogSnapshot, ModelCatalog } from './catalog.ts'
export type * from './identity.ts'
export type { RequestObservation } from './request-observations.ts'
export * from './sites/site-fee-client.ts'
export * from './sites/site-git-client.ts'
export * from './sites/site-git-credential.ts'
export type { InstalledSiteToolkit, SiteToolkit } from './toolkit.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    velquarinProvider: VelquarinProvider & ModelCatalog & GitCredentialSource
  }
}

export const name = 'velquarin-provider'

export function apply(ctx: Context): void {
  const identity = environmentIdentity(ctx)
  const hasService = Boolean(process.env.VELQUARIN_BASE_URL?.trim())
  const hasAccounts = identity !== undefined || hasService
  const auth = identity || !hasService ? fixedSignIn(identity) : signInToService(ctx)
  ctx.provide('velquarinProvider', {
    auth,
    hasAccounts,
    siteBaseUrl: resolveVelquarinBaseUrl(),
    subscribeAuthChanges: (listener) => auth.subscribe(listener),
    subscribeRequestObservations: (listener) => ctx.on('llm/request', (trace) => listener(observationOf(trace))),
    ...modelCatalog(ctx),
    ...gitCredentials(ctx),
  })
  if (hasAccounts) {
    serveSignIn(ctx, auth)
    serveSignInAssets(ctx)
    serveAccountSecurity(ctx, auth)
    serveUsage(ctx, auth)
  }
  ctx.provide('velquarinSiteToolkit', siteToolkit)
}

function signInToService(ctx: Context): SignIn {
  const service = new AccountService()
  const signIn = new SignIn(ctx, service, new KeptSignIn(ctx, resolveVelquarinBaseUrl()))
  service.failed = (failure) =>
    ctx.get('velquarinAuthDiagnostics')?.capture({ ...failure, principal: signIn.reportingPrincipal() ?? null })
  ctx.inject(['credentials'], () => signIn.restore())
  serveWechatLogin(ctx, service, (known) => signIn.accept(known))
  return signIn
}
