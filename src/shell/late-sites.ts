import type { Context } from '@kestrove-ai/ravlin'
import { ASTRO_VISUAL_EDITOR_REPO_ROUTE } from 'kvr-plugin-astro-visual-editor'
import {
  SITE_PUBLISH_CONFIG_ROUTE,
  VELQUARIN_LOCAL_SITES_ROUTE,
  VELQUARIN_SERVER_FEE_ROUTE,
  VELQUARIN_SITE_CLOUD_SETUP_ROUTE,
  VELQUARIN_SITE_GIT_ROUTE,
} from 'kvr-plugin-velquarin-provider/contracts'
import { type PrivateHandler, registerPrivateRoute } from '../common/private-route.ts'

/** Where the page asks for what is done with sites. */
const ROUTES = [
  ASTRO_VISUAL_EDITOR_REPO_ROUTE,
  SITE_PUBLISH_CONFIG_ROUTE,
  VELQUARIN_LOCAL_SITES_ROUTE,
  VELQUARIN_SERVER_FEE_ROUTE,
  VELQUARIN_SITE_CLOUD_SETUP_ROUTE,
  VELQUARIN_SITE_GIT_ROUTE,
] as const

export type SiteHandlers = Record<(typeof ROUTES)[number], PrivateHandler>

/**
 * The services of sites are larger than everything else that the shell brings, and no window needs them. They come
 * with the first request for them, or with the first step of an agent, which may need their tools.
 */
export function offerSites(ctx: Context, validateDirectory: (directory: string) => Promise<boolean>): void {
  // However late they come, they end in their turn.
  ctx.inject([], (scope) => {
    let starting: Promise<SiteHandlers> | undefined
    const start = () => {
      starting ??= import('./sites.ts').then(({ startSites }) => startSites(scope, validateDirectory))
      return starting
    }
    for (const path of ROUTES) {
      registerPrivateRoute(scope, path, `kvr-plugin-desktop: sites at ${path}`, async (...asked) =>
        (await start())[path](...asked),
      )
    }
    scope.on('agent/pre-step', async (_step, next) => start().then(next), { global: true })
  })
}
