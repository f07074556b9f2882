import type { ProxyEnvironment, SystemProxyConfig } from '@kestrove-ai/kvr-http-proxy'
import { createSystemProxySession, installProxyPolicy } from '@kestrove-ai/kvr-http-proxy'
import type { LayeredEnvironment } from '@kestrove-ai/kvr-launch-environment'
import type { SystemProxyReaders } from './system-proxy-settings.ts'
import { querySystemProxy } from './system-proxy-settings.ts'

export const SYSTEM_PROXY_REFRESH_MS = 2000

const PROXIES = ['http_proxy', 'HTTP_PROXY', 'https_proxy', 'HTTPS_PROXY', 'all_proxy', 'ALL_PROXY']
export const PROXY_ENV_NAMES = [...PROXIES, 'no_proxy', 'NO_PROXY']

const NOTHING: SystemProxyConfig = { bypass: [], bypassSimpleHostnames: false }

type Report = (message: string) => void

/**
 * Sends the requests of this process and of its new children through the proxy that the launch environment names,
 * or else through the one that the user has chosen in the system's settings, now and whenever that changes.
 * The answer ends it, and may be called again.
 */
export async function installDesktopProxy(
  launchEnvironment: Pick<LayeredEnvironment, 'get'>,
  report: Report,
  platform: NodeJS.Platform = process.platform,
  readers: SystemProxyReaders = {},
): Promise<() => Promise<void>> {
  const environment = Object.fromEntries(PROXY_ENV_NAMES.map((name) => [name, launchEnvironment.get(name)?.value]))
  const isSet = (name: string) => Boolean(environment[name]?.trim())
  const hasSettings = platform === 'darwin' || platform === 'win32'
  if (
    hasSettings &&
    PROXIES.some(isSet) &&
    PROXIES.filter(isSet).every((name) => isLocalHttpProxy(environment[name]!))
  ) {
    // A proxy program of this machine also sets the system's settings, and takes them back when it ends.
    for (const name of PROXIES) delete environment[name]
    report('system proxy: local proxy environment follows system settings')
  }
  const isExplicit = PROXIES.some(isSet)
  if (!isExplicit && hasSettings)
    return followSystemProxy(environment, report, () => querySystemProxy(platform, readers))
  if (!isExplicit) report('system proxy: platform unsupported')
  const release = installProxyPolicy(NOTHING, environment, report)
  return async () => release()
}

export function isLocalHttpProxy(value: string): boolean {
  const url = URL.parse(value.trim())
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false
  if (url.pathname !== '/' || url.search || url.hash) return false
  return url.hostname === 'localhost' || url.hostname === '[::1]' || /^127\.[\d.]+$/.test(url.hostname)
}

async function followSystemProxy(
  environment: ProxyEnvironment,
  report: Report,
  query: () => ReturnType<typeof querySystemProxy>,
): Promise<() => Promise<void>> {
  let told = ''
  const read = async () => {
    const { config, messages } = await query()
    // What stays as it is, is said once.
    const said = messages.join('\n')
    if (said !== told) messages.forEach(report)
    told = said
    return config
  }

  const first = await read()
  const session = await createSystemProxySession(first ?? NOTHING, environment, report)
  let current = first && JSON.stringify(first)
  let stopped = false
  let timer: NodeJS.Timeout | undefined
  let refreshing: Promise<void> | undefined
  const refresh = async () => {
    const next = await read()
    const text = next && JSON.stringify(next)
    if (stopped || !next || text === current) return
    await session.update(next)
    current = text
  }
  const schedule = () => {
    if (stopped) return
    timer = setTimeout(() => {
      refreshing = refresh()
        .catch(() => report('system proxy: refresh failed; current proxy policy unchanged'))
        // It may have failed by its reports.
        .catch(() => undefined)
        .finally(schedule)
    }, SYSTEM_PROXY_REFRESH_MS)
    timer.unref()
  }
  schedule()

  let disposal: Promise<void> | undefined
  return () => {
    stopped = true
    clearTimeout(timer)
    disposal ??= Promise.resolve(refreshing).finally(() => session.dispose())
    return disposal
  }
}
