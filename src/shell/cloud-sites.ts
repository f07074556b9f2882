import path from 'node:path'
import type { Context } from '@kestrove-ai/ravlin'
import { VelquarinServerFeeClient } from 'kvr-plugin-velquarin-provider'
import {
  VELQUARIN_SERVER_FEE_ROUTE,
  VELQUARIN_SITE_CLOUD_SETUP_ROUTE,
  VELQUARIN_SITE_GIT_ROUTE,
} from 'kvr-plugin-velquarin-provider/contracts'
import { signedInSession } from '../account/signed-in-account.ts'
import { messageOf } from '../common/message-of.ts'
import { registerPrivateRoute } from '../common/private-route.ts'
import { handleVelquarinServerFeeRequest } from '../sites/publishing/server-fee-route.ts'
import { handleSiteCloudSetup } from '../sites/publishing/site-cloud-route.ts'
import { SiteCloudSetupService } from '../sites/publishing/site-cloud-setup.ts'
import type { SiteGitParts } from '../sites/publishing/site-git-call.ts'
import { handleVelquarinSiteGitRequest } from '../sites/publishing/site-git-route.ts'

/** What leads the sites of this machine into the cloud, and those of the cloud here. */
export function offerCloudSites(ctx: Context, home: string, parts: Omit<SiteGitParts, 'sitesDir'>): void {
  const logFailure = (what: string) => (cause: unknown) =>
    ctx.logger.error(`kvr-plugin-desktop: ${what}: ${messageOf(cause)}`)

  const gitFailed = logFailure('site git request failed')
  const gitParts = { ...parts, sitesDir: path.join(home, 'sites') }
  registerPrivateRoute(ctx, VELQUARIN_SITE_GIT_ROUTE, 'kvr-plugin-desktop: site git route', (...asked) =>
    handleVelquarinSiteGitRequest(...asked, gitParts, gitFailed),
  )

  const fees = new VelquarinServerFeeClient({ identity: () => signedInSession(ctx.get('velquarinProvider')) })
  const feeFailed = logFailure('server fee request failed')
  registerPrivateRoute(ctx, VELQUARIN_SERVER_FEE_ROUTE, 'kvr-plugin-desktop: server fee route', (...asked) =>
    handleVelquarinServerFeeRequest(...asked, { client: fees }, feeFailed),
  )

  const setup = new SiteCloudSetupService({ ...parts, directory: path.join(home, 'site-cloud-setup'), service: fees })
  ctx.effect(() => () => setup.dispose(), 'kvr-plugin-desktop: cloud setup tasks')
  registerPrivateRoute(ctx, VELQUARIN_SITE_CLOUD_SETUP_ROUTE, 'kvr-plugin-desktop: cloud setup route', (...asked) =>
    handleSiteCloudSetup(...asked, setup),
  )
}
