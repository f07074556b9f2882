/*
 * Serves the pictures of the sign-in panel on private routes and puts the public site's address
 * into the page as a global.
 */
import { readFile } from 'node:fs/promises'
import type {} from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { resolveVelquarinBaseUrl, VELQUARIN_LOGIN_BANNER_ROUTE, VELQUARIN_LOGIN_LOGO_ROUTE } from './contracts.ts'
import { registerPrivateRoute } from './private-route.ts'

const IMAGES = [
  { route: VELQUARIN_LOGIN_BANNER_ROUTE, file: 'login-banner.jpg', type: 'image/jpeg' },
  { route: VELQUARIN_LOGIN_LOGO_ROUTE, file: 'login-logo.png', type: 'image/png' },
]

/** What the sign-in panel shows beside its forms: two images, and links to the maker's public pages. */
export function serveSignInAssets(ctx: Context): void {
  for (const { route, file, type } of IMAGES) {
    // Read anew for each request, from a path relative to this module and not to the working
    // directory.
    const content = () => readFile(new URL(`../assets/${file}`, import.meta.url))
    const headers = { 'content-type': type, 'cache-control': 'private, max-age=3600' }
    registerPrivateRoute(ctx, route, { GET: async () => new Response(await content(), { headers }) })
  }
  ctx.on('webserver/index-inject', (rows) => {
    rows.push({ kind: 'global', name: '__VELQUARIN_PUBLIC_SITE__', value: new URL(resolveVelquarinBaseUrl()).origin })
  })
}
