/*
 * Checks which proxy a process ends up with when the launch environment and the system's settings
 * each have a say. The first tests install the policy with a fake Windows reader on a fake clock:
 * they change the settings object, let one refresh period pass, then look at the route and the
 * reports. The two tables after them skip installation and hand raw Windows values or macOS text
 * straight to the query, comparing the parsed config and its messages.
 */
import { proxyEnvironmentForChild, proxyRouteFor } from '@kestrove-ai/kvr-http-proxy'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { installDesktopProxy, SYSTEM_PROXY_REFRESH_MS } from './system-proxy.ts'
import type { WindowsProxyConfig } from './system-proxy-settings.ts'
import { querySystemProxy } from './system-proxy-settings.ts'

const OUTSIDE = 'https://service.invalid/'
const AUTOMATIC = 'system proxy: PAC/WPAD is unsupported; only fixed proxies are used'
const UNAVAILABLE = 'system proxy: settings unavailable; current proxy policy unchanged'
const UNSUPPORTED_ENTRY = 'system proxy: unsupported protocol entry ignored'
const INVALID_ENDPOINT = 'system proxy: invalid or unsupported fixed endpoint ignored'

// The poll arms its timeout during installation, so the fake clock must be in place before that,
// or `later` would move a clock that the poll does not use.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function install(variables: Record<string, string>, platform: NodeJS.Platform, settings?: WindowsProxyConfig) {
  // The reader looks at this object on every read, so a test that replaces `settings` is noticed
  // at the next poll. `reads` goes up before the reader can throw, so failed reads count too.
  const system = { settings, reads: 0 }
  const messages: string[] = []
  const launch = {
    get: (name: string) => (name in variables ? { value: variables[name]!, source: 'process' } : undefined),
  }
  const windows = () => {
    system.reads += 1
    if (!system.settings) throw new Error('no settings')
    return system.settings
  }
  const release = await installDesktopProxy(launch, (message) => messages.push(message), platform, { windows })
  onTestFinished(release)
  // The async variant also lets promises settle. The next timeout is armed once a refresh has
  // finished, so one call gives one complete refresh.
  return { system, messages, release, later: () => vi.advanceTimersByTimeAsync(SYSTEM_PROXY_REFRESH_MS) }
}

test('the system is followed while the application runs, and each trouble is told once', async () => {
  const { system, messages, release, later } = await install({}, 'win32')
  expect(proxyRouteFor(OUTSIDE).proxied).toBe(false)
  await later()
  // Two reads have failed by now, one at installation and one in the poll, but the same text is
  // reported once.
  expect(messages).toEqual([UNAVAILABLE])

  system.settings = { autoDetect: false, proxy: '10.0.0.1:8080', bypass: '<LOCAL>; *.corp.test' }
  await later()
  expect(proxyRouteFor(OUTSIDE)).toEqual({ proxied: true, proxy: 'http://10.0.0.1:8080/' })
  expect(proxyRouteFor('https://a.corp.test/').proxied).toBe(false)
  expect(proxyRouteFor('http://intranet/').proxied).toBe(false)
  expect(proxyEnvironmentForChild().HTTPS_PROXY).toBe('http://10.0.0.1:8080/')

  // A failed read gives no config, so the refresh stops before it updates the session and the old
  // proxy stays. The good read in between cleared the remembered text, which is why the message
  // appears a second time.
  system.settings = undefined
  await later()
  expect(proxyRouteFor(OUTSIDE).proxied).toBe(true)
  expect(messages).toEqual([UNAVAILABLE, UNAVAILABLE])
  // Settings that can be read but name no proxy are a real answer, unlike a failure: they switch
  // to direct connections.
  system.settings = { autoDetect: false }
  await later()
  expect(proxyRouteFor(OUTSIDE).proxied).toBe(false)
  expect(proxyEnvironmentForChild().HTTPS_PROXY).toBeUndefined()

  // Both calls share one disposal, and the cleared timer means that the read count stands still
  // afterwards.
  await Promise.all([release(), release()])
  const { reads } = system
  await later()
  expect(system.reads).toBe(reads)
})

// The first row gives way to the system's settings, as a plain loopback proxy does on Windows. The
// others stay in force: one has a user name, one is not a loopback address, and Linux has no
// settings to follow here.
test.each([
  ['win32', 'http://127.0.0.1:7890', 'http://10.0.0.1:1/'],
  ['win32', 'http://me@localhost:7890', 'http://localhost:7890/'],
  ['win32', 'http://proxy.test', 'http://proxy.test/'],
  ['linux', 'http://127.0.0.1:7890', 'http://127.0.0.1:7890/'],
] as const)('on %s, with the proxy %s in the environment', async (platform, named, used) => {
  const { system, messages } = await install({ https_proxy: named }, platform, {
    autoDetect: false,
    proxy: '10.0.0.1:1',
  })
  expect(proxyRouteFor(OUTSIDE)).toEqual({ proxied: true, proxy: used })
  const follows = used === 'http://10.0.0.1:1/'
  expect(system.reads).toBe(follows ? 1 : 0)
  expect(messages).toEqual(follows ? ['system proxy: local proxy environment follows system settings'] : [])
})

const DIRECT = { bypass: [], bypassSimpleHostnames: false }

// An undefined config means that the current policy stays, which differs from DIRECT, a config
// that replaces it. One damaged entry discards the whole list: `http=a:1;https=b:2/path` loses its
// good half as well.
test.each<[string, Partial<WindowsProxyConfig>, object | undefined, string[]]>([
  ['nothing', {}, DIRECT, []],
  ['detection alone', { autoDetect: true }, DIRECT, [AUTOMATIC]],
  ['a script alone', { autoConfigUrl: 'http://a/pac' }, undefined, [AUTOMATIC, UNAVAILABLE]],
  [
    'one for each protocol',
    { proxy: 'http=a:1;HTTPS=https://b:2 socks=c:3' },
    { ...DIRECT, httpProxy: 'http://a:1/', httpsProxy: 'https://b:2/' },
    [UNSUPPORTED_ENTRY],
  ],
  ['only others', { proxy: 'socks=c:3' }, undefined, [UNSUPPORTED_ENTRY, UNAVAILABLE]],
  ['a damaged one', { proxy: 'http=a:1;https=b:2/path' }, undefined, [INVALID_ENDPOINT, UNAVAILABLE]],
])('settings of Windows: %s', async (_name, settings, config, messages) => {
  const windows = () => ({ autoDetect: false, ...settings })
  expect(await querySystemProxy('win32', { windows })).toEqual({ config, messages })
})

/**
 * Has the shape of what `scutil --proxy` prints. The scoped part has its own enabled proxy and
 * exceptions, and neither may show up in the result, which comes from the top level.
 */
const dump = (fields: string) => `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  ExcludeSimpleHostnames : 1
  ${fields}
  __SCOPED__ : <dictionary> {
    en0 : <dictionary> {
      HTTPEnable : 1
      HTTPProxy : scoped.test
      ExceptionsList : <array> {
        0 : scoped.test
      }
    }
  }
}
`
const EXCEPTIONS = { bypass: ['*.local', '169.254/16'], bypassSimpleHostnames: true }

// An IPv6 host gets brackets in its URL, and the proxy for HTTPS is itself reached over http. Port
// 65536 is one above the highest. Cutting three characters removes the outer closing brace, and
// such a text counts as unreadable rather than as settings with nothing in them.
test.each<[string, string, object | undefined, string[]]>([
  ['off', dump('HTTPSEnable : 0'), EXCEPTIONS, []],
  [
    'on',
    dump(
      'HTTPEnable : 1\n HTTPProxy : ::1\n HTTPPort : 3128\n HTTPSEnable : 1\n HTTPSProxy : b.test\n HTTPSPort : 443',
    ),
    { ...EXCEPTIONS, httpProxy: 'http://[::1]:3128/', httpsProxy: 'http://b.test:443/' },
    [],
  ],
  [
    'without a sound port',
    dump('HTTPSEnable : 1\n HTTPSProxy : b.test\n HTTPSPort : 65536'),
    undefined,
    ['system proxy: invalid enabled endpoint ignored', UNAVAILABLE],
  ],
  [
    'SOCKS alone',
    dump('SOCKSEnable : 1'),
    undefined,
    ['system proxy: SOCKS is unsupported; only fixed HTTP proxies are used', UNAVAILABLE],
  ],
  ['cut short', dump('').slice(0, -3), undefined, [UNAVAILABLE]],
  ['no dictionary', 'No such key', undefined, [UNAVAILABLE]],
])('settings of macOS: %s', async (_name, text, config, messages) => {
  expect(await querySystemProxy('darwin', { macos: () => text })).toEqual({ config, messages })
})
