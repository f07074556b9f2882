import { textWithin } from '../common/text-within.ts'
import { compareSemVerVersions, isStableVersion } from './versions.ts'

/** For the updater of the web-view runtime. */
export interface DesktopGenericFeed {
  provider: 'generic'
  /** The folder in which releases are published. */
  url: string
}

export interface DesktopUpdateCheckResult {
  status: 'update-available' | 'up-to-date'
  currentVersion: string
  latestVersion: string
}

/** The host is a setting of the release. */
const DEFAULT_DESKTOP_RELEASES_BASE_URL = 'https://releases.invalid/0/desktop/app'

/** What packing writes into "app-update.yml", from where alone the running application takes its feed. */
export const desktopGenericPublishConfig: DesktopGenericFeed = {
  provider: 'generic',
  url: DEFAULT_DESKTOP_RELEASES_BASE_URL,
}

export function packagedDesktopGenericFeed(text: string): DesktopGenericFeed | undefined {
  const url = normalizeDesktopReleasesBaseUrl(fieldOf('url', text))
  return fieldOf('provider', text) === 'generic' && url ? { provider: 'generic', url } : undefined
}

/** For tools that run beside the application. A variable that is set to anything else than an address means no feed. */
export function desktopReleasesBaseUrl(environment: NodeJS.ProcessEnv = process.env): string | undefined {
  return normalizeDesktopReleasesBaseUrl(
    environment.KVR_RELEASES_BASE_URL ?? environment.VELQUARIN_RELEASES_BASE_URL ?? DEFAULT_DESKTOP_RELEASES_BASE_URL,
  )
}

export function normalizeDesktopReleasesBaseUrl(value: unknown): string | undefined {
  const url = typeof value === 'string' ? URL.parse(value.trim()) : null
  if (url?.protocol !== 'https:' || url.username || url.password) return undefined
  return `${url.origin}${url.pathname}`.replace(/\/+$/, '')
}

export interface StableUpdateCheck {
  currentVersion: string
  signal?: AbortSignal
  request?: typeof fetch
  releasesBaseUrl?: string
}

const MAX_VERSION_RESPONSE_BYTES = 4096

/** Tells tools whether there is a newer release, without the application's own updater. Null when that can't be told. */
export async function checkForStableUpdate({
  currentVersion,
  signal,
  request = fetch,
  releasesBaseUrl = desktopReleasesBaseUrl(),
}: StableUpdateCheck): Promise<DesktopUpdateCheckResult | null> {
  const feed = normalizeDesktopReleasesBaseUrl(releasesBaseUrl)
  if (!isStableVersion(currentVersion) || !feed) return null
  const channel = `${feed}/${process.platform === 'darwin' ? 'latest-mac.yml' : 'latest.yml'}`
  try {
    const headers = { accept: 'application/json' }
    const response = await request(channel, { headers, cache: 'no-store', redirect: 'error', signal })
    const latestVersion =
      response.status === 200 ? fieldOf('version', await textWithin(response, MAX_VERSION_RESPONSE_BYTES)) : undefined
    if (!latestVersion || !isStableVersion(latestVersion)) return null
    const isNewer = compareSemVerVersions(latestVersion, currentVersion)! > 0
    return { status: isNewer ? 'update-available' : 'up-to-date', currentVersion, latestVersion }
  } catch {
    return null
  }
}

/** The first line that begins with the key. */
function fieldOf(key: string, text: string): string | undefined {
  return new RegExp(`(?:^|\\n)${key}:\\s*["']?([^\\s"']+)["']?[^\\S\\n]*(?:\\n|$)`).exec(text)?.[1]
}
