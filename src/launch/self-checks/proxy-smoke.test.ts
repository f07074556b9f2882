/*
 * Shows that the proxy check passes a proxy that works and names the right step for one that does
 * not. soundProxy gives a small working implementation, and a fault replaces one of its functions
 * while the others go on working. The requests of the runtime check go to the real local servers,
 * so the faults are told apart by what those servers see. After nearly every case the set of
 * installed readers shows whether the check has cleaned up.
 */
import { request } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { describe, expect, test } from 'vitest'
import type { WindowsProxyConfig } from '../../system/system-proxy-settings.ts'
import type { ProxyUnderTest } from './proxy-smoke.ts'
import { smokeCurrentSystemProxy, smokeProxyRuntime } from './proxy-smoke.ts'
import { STREAM_URL } from './proxy-smoke-servers.ts'

/** Does all that is asked of it, at once, and shares nothing with other tests. `system` is what this machine says. */
function soundProxy(system?: string) {
  const installed = new Set<() => WindowsProxyConfig>()
  // The reader is called anew each time, so switching the setting off takes effect at once. With
  // nothing installed, or no proxy set, the result is undefined.
  const proxyUrl = () => [...installed].map((read) => read().proxy && `http://${read().proxy}/`)[0]
  const proxy: ProxyUnderTest = {
    async install(_environment, _report, _platform, readers) {
      // The runtime check brings its own reader; the check of this machine brings none and gets
      // `system`.
      const read = (readers?.windows ?? (() => ({ proxy: system }))) as () => WindowsProxyConfig
      installed.add(read)
      return async () => void installed.delete(read)
    },
    routeFor: (url) => ({ proxied: Boolean(proxyUrl()) && !isLocal(url) }),
    childEnvironment: () => ({ HTTP_PROXY: proxyUrl(), HTTPS_PROXY: proxyUrl() }),
    request: (url) => send(String(url), isLocal(url) ? undefined : proxyUrl()),
  }
  return { proxy, installed }
}

const isLocal = (url: unknown) => String(url).includes('//127.0.0.1')

/**
 * Through a proxy, the connection goes to the proxy and the path is the full URL, which is how
 * plain HTTP asks a proxy. Directly, only the path is sent.
 */
function send(url: string, proxy?: string): Promise<Response> {
  const { hostname, port } = new URL(proxy ?? url)
  return new Promise((resolve, reject) =>
    request({ hostname, port, path: proxy ? url : new URL(url).pathname })
      .once('response', async (answer) => resolve(new Response(await buffer(answer), { status: answer.statusCode })))
      .once('error', reject)
      .end(),
  )
}

type Fault = (proxy: ProxyUnderTest) => Partial<ProxyUnderTest>

const failed = async () => new Response('', { status: 502 })
const lost = () => Promise.reject(new TypeError('fetch failed'))
/**
 * Holds the end marker, so it looks like a complete stream although no server was asked.
 */
const cached = async () => new Response('[DONE]')
/**
 * Brings a complete stream too, but leaves an entry in the proxy's `targets`, so only the count
 * gives it away.
 */
const throughProxy = (proxyUrl: string) => send(STREAM_URL, proxyUrl)

/** From the given request on, those to this machine, or all others, get another answer. */
function answer(whose: 'local' | 'far', first: number, other: (proxyUrl: string) => Promise<Response>): Fault {
  // Counting starts afresh for each check. With `first` at 2, the first matching request is sent
  // properly and the second gets the other answer.
  return ({ request, childEnvironment }) => {
    let count = 0
    let proxyUrl = ''
    return {
      request(url) {
        // Kept from the first request, while the proxy is on; later, when it is switched off, the
        // child environment no longer tells it.
        proxyUrl ||= childEnvironment().HTTP_PROXY ?? ''
        if (isLocal(url) !== (whose === 'local')) return request(url)
        count += 1
        return count < first ? request(url) : other(proxyUrl)
      },
    }
  }
}

// Two of the cases below wait until the time limit for a policy change runs out, so running side
// by side saves time.
describe.concurrent('the runtime check', () => {
  test('passes a proxy that does as it should', async () => {
    await smokeProxyRuntime(soundProxy().proxy)
  })

  // In the order of the steps in smokeProxyRuntime. Each fault leaves the earlier steps intact, so
  // the check gets exactly as far as the failure named.
  test.each<[failure: string, fault: Fault]>([
    ['stream did not complete through proxy', answer('far', 1, lost)],
    ['target was not resolved by the proxy', answer('far', 1, cached)],
    ['local UI must bypass the proxy', () => ({ routeFor: () => ({ proxied: true }) })],
    ['loopback request failed', answer('local', 1, failed)],
    ['loopback unexpectedly reached the proxy', answer('local', 1, throughProxy)],
    [
      'disabling the system proxy did not select direct routing',
      () => ({ routeFor: (url) => ({ proxied: !isLocal(url) }) }),
    ],
    [
      'disabled system proxy remained in the child environment',
      () => ({ childEnvironment: () => ({ HTTPS_PROXY: 'http://127.0.0.1:1/' }) }),
    ],
    ['direct fetch failed after disabling the system proxy', answer('local', 2, failed)],
    ['disabled system proxy still received traffic', answer('local', 2, throughProxy)],
    ['reenabling the system proxy did not restore proxy routing', () => ({ routeFor: () => ({ proxied: false }) })],
    ['reenabled system proxy was not published to new children', () => ({ childEnvironment: () => ({}) })],
    ['stream did not resume through the reenabled proxy', answer('far', 2, failed)],
    ['reenabled request did not reach the proxy', answer('far', 2, cached)],
  ])('says: %s', async (failure, fault) => {
    const { proxy, installed } = soundProxy()
    await expect(smokeProxyRuntime({ ...proxy, ...fault(proxy) })).rejects.toThrow(`system proxy smoke: ${failure}`)
    // The check has to release what it installed even when a step fails.
    expect(installed.size).toBe(0)
  })

  test('says when the routing is not what it was', async () => {
    const { proxy } = soundProxy()
    // Installs properly but releases nothing, so the stream is still routed through the proxy
    // afterwards, unlike before.
    const install: typeof proxy.install = async (...how) => {
      await proxy.install(...how)
      return async () => undefined
    }
    const failure = 'system proxy smoke: policy was not restored'
    await expect(smokeProxyRuntime({ ...proxy, install })).rejects.toThrow(failure)
  })
})

// Requests are replaced here, so nothing is sent to proxy:80; it only makes the route count as
// proxied. In the first case the check fails on the route and never gets to its request.
test.each([
  ['no supported fixed HTTPS system proxy is active', undefined, cached],
  ['public registry request failed', 'proxy:80', failed],
  ['unexpected registry response', 'proxy:80', async () => Response.json({ name: 'a page to sign in' })],
  [undefined, 'proxy:80', async () => Response.json({ name: 'is-number' })],
])('the check of this machine says: %s', async (failure, system, request) => {
  const { proxy, installed } = soundProxy(system)
  const check = smokeCurrentSystemProxy({ ...proxy, request })
  if (failure) await expect(check).rejects.toThrow(`system proxy smoke: ${failure}`)
  else await check
  expect(installed.size).toBe(0)
})
