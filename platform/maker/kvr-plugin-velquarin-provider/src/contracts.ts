/** Constants and checks that the main process and the page share with this package. */
export * from './login-transport.ts'
export * from './sites/site-project.ts'
export * from './sites/site-repair.ts'

export const VELQUARIN_WORKBENCH_SESSION_ROUTE = '/api/velquarin-workbench-session'
export const VELQUARIN_LOCAL_SITES_ROUTE = '/api/velquarin-local-sites'
export const VELQUARIN_SITE_GIT_ROUTE = '/api/velquarin-site-git'
export const VELQUARIN_SITE_CLOUD_SETUP_ROUTE = '/api/velquarin-site-cloud-setup'
export const VELQUARIN_SERVER_FEE_ROUTE = '/api/velquarin-server-fee'
export const SITE_PUBLISH_CONFIG_ROUTE = '/api/velquarin-site-publish-config'

export const VELQUARIN_AUTH_ROUTE = '/api/velquarin-auth'
/** Tells pages of every change of the sign-in. */
export const VELQUARIN_AUTH_REMOTE = 'velquarinAuth'

export const VELQUARIN_ACCOUNT_ROUTE = '/api/velquarin-account'
export const VELQUARIN_USAGE_ROUTE = '/api/velquarin-usage'
export const VELQUARIN_WECHAT_LOGIN_ROUTE = '/api/velquarin-wechat-login'
export const VELQUARIN_LOGIN_BANNER_ROUTE = '/assets/velquarin-login-banner.jpg'
export const VELQUARIN_LOGIN_LOGO_ROUTE = '/assets/velquarin-login-logo.png'

declare global {
  var __VELQUARIN_PUBLIC_SITE__: string | undefined
}
/** The origin of the maker's web application, for the page: the host has written it there. */
export const VELQUARIN_PUBLIC_SITE = globalThis.__VELQUARIN_PUBLIC_SITE__ ?? 'https://velquarin.invalid'

export const GATEWAY_API_KEY_VARIABLE = 'VELQUARIN_GATEWAY_API_KEY'
/** The credential with which the gateway knows the signed-in account. */
export const VELQUARIN_GATEWAY_API_KEY_REF = `env:${GATEWAY_API_KEY_VARIABLE}`

/** How images are treated in requests to the gateway's models, as diagnostics name it. */
export const VELQUARIN_REQUEST_IMAGE_POLICY = 'velquarin-request-images-1'
export const VELQUARIN_IMAGE_OBSERVATION_TARGET_BYTES = 4 * 1024 * 1024

/** What the page writes to its console when a sign-in request got no answer. */
export const VELQUARIN_AUTH_TRANSPORT_LOGS = {
  GET: 'velquarin-auth: GET request failed before an answer arrived',
  POST: 'velquarin-auth: POST request failed before an answer arrived',
} as const

/** The address of the maker's web application, without a slash at its end. */
export function resolveVelquarinBaseUrl(environment: Record<string, string | undefined> = process.env): string {
  const setting = environment.VELQUARIN_BASE_URL?.trim()
  if (!setting) return 'https://velquarin.invalid'
  const url = URL.parse(setting)
  const isLocal = url && /^(localhost|127\.0\.0\.1|\[::1\])$/.test(url.hostname)
  // The account's key travels there.
  if (url?.protocol !== 'https:' && !(isLocal && url.protocol === 'http:')) {
    throw new Error('VELQUARIN_BASE_URL must be an https address')
  }
  return `${url.origin}${url.pathname}`.replace(/\/+$/, '')
}

/** Where a WeChat sign-in shows its code. */
export function resolveWechatPlatformOrigin(environment: Record<string, string | undefined> = process.env): string {
  return new URL(environment.VELQUARIN_WECHAT_URL?.trim() || 'https://wechat.invalid').origin
}

export type SocialOAuthOpen =
  { accepted: true; platform: string; url: string } | { accepted: false; platform: string; errorCode: string }

/** Checks a page's request to open a social sign-in page in the system browser. */
export function validateSocialOAuthOpen(value: unknown): SocialOAuthOpen {
  const { platform, url } = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  if (typeof platform !== 'string' || !/^[\w-]{1,64}$/.test(platform)) {
    return { accepted: false, platform: '', errorCode: 'INVALID_PLATFORM' }
  }
  const address = typeof url === 'string' ? URL.parse(url) : null
  if (address?.protocol !== 'https:' || address.username || address.password) {
    return { accepted: false, platform, errorCode: 'INVALID_URL' }
  }
  return { accepted: true, platform, url: address.href }
}
