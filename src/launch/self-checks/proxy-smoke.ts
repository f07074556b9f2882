/*
 * Checks that requests and child environments follow the system proxy. smokeProxyRuntime installs
 * made-up settings, flips them while they are in use and compares routes, answers and the number
 * of requests that the proxy has seen. smokeCurrentSystemProxy does a single request with the real
 * settings. Both take the functions under test as a parameter, and both release the installed
 * proxy even when a step fails.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { proxyEnvironmentForChild, proxyRouteFor } from '@kestrove-ai/kvr-http-proxy'
import { installDesktopProxy } from '../../system/system-proxy.ts'
import { EVENTS_END, STREAM_URL, startProxyServers } from './proxy-smoke-servers.ts'

const POLICY_TIMEOUT_MS = 6000
const POLICY_INTERVAL_MS = 25
const STREAM_TIMEOUT_MS = 10_000

const REGISTRY_TIMEOUT_MS = 20_000

/** What decides where requests go, and what sends them. */
export interface ProxyUnderTest {
  install: typeof installDesktopProxy
  routeFor: typeof proxyRouteFor
  childEnvironment: typeof proxyEnvironmentForChild
  request: typeof fetch
}

const SHIPPED: ProxyUnderTest = {
  install: installDesktopProxy,
  routeFor: proxyRouteFor,
  childEnvironment: proxyEnvironmentForChild,
  request: fetch,
}

/**
 * Follows a system proxy that is on, goes off and comes back. The settings are made up and the proxy is a server of
 * this process, so this works on every machine and changes nothing there.
 */
export async function smokeProxyRuntime(proxy = SHIPPED): Promise<void> {
  // Taken before anything is installed, for the comparison at the end.
  const before = proxy.routeFor(STREAM_URL)
  const { originUrl, proxyUrl, targets, stop } = await startProxyServers()
  let release: (() => Promise<void>) | undefined
  try {
    let isOn = true
    const windows = () => ({ autoDetect: false, ...(isOn && { proxy: new URL(proxyUrl).host }) })
    const variables = { http_proxy: proxyUrl, https_proxy: proxyUrl }
    // The platform is fixed so that the made-up Windows reader is used on every system.
    release = await proxy.install(environmentOf(variables), () => undefined, 'win32', { windows })
    const read = async (url: string) => {
      const response = await proxy.request(url, { signal: AbortSignal.timeout(STREAM_TIMEOUT_MS) })
      // An error status turns into empty text, which lacks the end marker and so fails the step.
      return response.ok ? await response.text() : ''
    }
    const requireStream = async (url: string, failure: string) => {
      // A request that ignores the proxy finds no such host.
      const text = await read(url).catch((cause) => {
        throw stepFailure(failure, cause)
      })
      requireStep(text.includes(EVENTS_END), failure)
    }
    const isProxied = (url = STREAM_URL) => proxy.routeFor(url).proxied

    await requireStream(STREAM_URL, 'stream did not complete through proxy')
    // The count is what proves the way taken. It is 1 after this request, has to stay 1 through
    // both local ones, and becomes 2 when the proxy is back.
    requireStep(targets.length === 1, 'target was not resolved by the proxy')
    requireStep(!isProxied(originUrl), 'local UI must bypass the proxy')
    await requireStream(originUrl, 'loopback request failed')
    requireStep(targets.length === 1, 'loopback unexpectedly reached the proxy')

    isOn = false
    // The new setting is not noticed at once, so the route is polled. The stream itself cannot be
    // fetched meanwhile, as its host exists only for the proxy; the local URL stands in for direct
    // traffic.
    await waitForPolicy(() => !isProxied(), 'disabling the system proxy did not select direct routing')
    const without = proxy.childEnvironment()
    requireStep(!without.HTTP_PROXY && !without.HTTPS_PROXY, 'disabled system proxy remained in the child environment')
    await requireStream(originUrl, 'direct fetch failed after disabling the system proxy')
    requireStep(targets.length === 1, 'disabled system proxy still received traffic')

    isOn = true
    // Called without an argument, isProxied asks about the stream.
    await waitForPolicy(isProxied, 'reenabling the system proxy did not restore proxy routing')
    const { HTTP_PROXY, HTTPS_PROXY } = proxy.childEnvironment()
    requireStep(
      HTTP_PROXY === proxyUrl && HTTPS_PROXY === proxyUrl,
      'reenabled system proxy was not published to new children',
    )
    await requireStream(STREAM_URL, 'stream did not resume through the reenabled proxy')
    requireStep(targets.length === 2, 'reenabled request did not reach the proxy')
  } finally {
    // Servers that nobody stops would keep the process from ending.
    await Promise.all([release?.(), stop()])
  }
  // Stands after the finally because it needs the release to be done, and so that it cannot hide
  // the error of an earlier step.
  requireStep(isDeepStrictEqual(proxy.routeFor(STREAM_URL), before), 'policy was not restored')
}

/** For a person on a machine whose system proxy is switched on: fetches a public document through it. */
export async function smokeCurrentSystemProxy(proxy = SHIPPED): Promise<void> {
  // A variable that is blank counts as not set.
  const registry = process.env.npm_config_registry?.trim() || 'https://registry.invalid'
  // Trailing slashes are dropped so that the path is joined with exactly one.
  const url = `${registry.replace(/\/+$/, '')}/is-number`
  const release = await proxy.install(environmentOf({}), (message) => void process.stderr.write(`${message}\n`))
  try {
    // Without this, a direct request could succeed and pass for a proxied one.
    requireStep(proxy.routeFor(url).proxied, 'no supported fixed HTTPS system proxy is active')
    const response = await proxy.request(url, { signal: AbortSignal.timeout(REGISTRY_TIMEOUT_MS) })
    requireStep(response.ok, 'public registry request failed')
    const found = (await response.json()) as { name?: unknown } | null
    // A sign-in page or a proxy's own page may also answer with success, so the name in the
    // document is compared. A body of null fails here too.
    requireStep(found?.name === 'is-number', 'unexpected registry response')
  } finally {
    await release()
  }
}

async function waitForPolicy(condition: () => boolean, failure: string): Promise<void> {
  const end = performance.now() + POLICY_TIMEOUT_MS
  while (!condition() && performance.now() < end) await delay(POLICY_INTERVAL_MS)
  // Asked once more, so a change during the last pause still counts.
  requireStep(condition(), failure)
}

function requireStep(succeeded: boolean, failure: string): void {
  if (!succeeded) throw stepFailure(failure)
}

function stepFailure(failure: string, cause?: unknown): Error {
  return new Error(`system proxy smoke: ${failure}`, { cause })
}

function environmentOf(variables: Readonly<Record<string, string>>): Parameters<typeof installDesktopProxy>[0] {
  return {
    // Only own keys count, so a name such as toString gives undefined and not an inherited
    // function.
    get: (name) => (Object.hasOwn(variables, name) ? { value: variables[name]!, source: 'smoke' } : undefined),
  }
}
