/*
 * Reads the user's fixed proxy settings from the operating system and turns them into one
 * configuration. On Windows they come from a WinHTTP call, elsewhere from the text that `scutil`
 * prints, and each form has its own parser. Both parsers pass manual endpoints through the same
 * URL check and tell of unsupported settings through a `report` callback. They throw when the
 * enabled settings can't be used, which the query turns into an answer with messages but no
 * configuration.
 */
import { isIPv6 } from 'node:net'
import type { SystemProxyConfig } from '@kestrove-ai/kvr-http-proxy'
import { runToEnd } from '../common/watched-process.ts'

export interface WindowsProxyConfig {
  autoDetect: boolean
  autoConfigUrl?: string
  /** One endpoint for everything, or several of the form `protocol=endpoint`. */
  proxy?: string
  bypass?: string
}

export interface SystemProxyReaders {
  windows?: () => WindowsProxyConfig | Promise<WindowsProxyConfig>
  /** Answers what `scutil --proxy` prints. */
  macos?: () => string | Promise<string>
}

type Report = (message: string) => void

const INVALID_ENDPOINT = 'Invalid enabled system proxy endpoint'
const NO_ENDPOINT = 'No supported fixed system proxy endpoint'
const AUTOMATIC = 'system proxy: PAC/WPAD is unsupported; only fixed proxies are used'

const SCUTIL_TIMEOUT_MS = 3000
const SCUTIL_OUTPUT_BYTES = 128 * 1024

/** The fixed proxies of the user's system settings, and what is to be said about them; no `config` when they can't be used. */
export async function querySystemProxy(
  platform: NodeJS.Platform,
  readers: SystemProxyReaders,
): Promise<{ config?: SystemProxyConfig; messages: string[] }> {
  // Kept outside the `try`, so what a parser reported before throwing still reaches the caller.
  const messages: string[] = []
  const report: Report = (message) => void messages.push(message)
  try {
    const config =
      platform === 'win32'
        ? parseWindowsProxy(await (readers.windows ?? readWindowsProxyConfig)(), report)
        : parseMacosProxy(await (readers.macos ?? scutilProxy)(), report)
    return { config, messages }
  } catch {
    report('system proxy: settings unavailable; current proxy policy unchanged')
    return { messages }
  }
}

export function parseWindowsProxy(settings: WindowsProxyConfig, report: Report): SystemProxyConfig {
  const { autoDetect, autoConfigUrl, proxy = '', bypass = '' } = settings
  if (autoDetect || autoConfigUrl !== undefined) report(AUTOMATIC)
  const exceptions = words(bypass)
  const isLocal = (entry: string) => entry.toLowerCase() === '<local>'
  // `<local>` is a marker, not a host. '*.corp;<local>' gives the list ['*.corp'] and sets the
  // flag for simple names.
  const config: SystemProxyConfig = {
    bypass: exceptions.filter((entry) => !isLocal(entry)),
    bypassSimpleHostnames: exceptions.some(isLocal),
  }
  // Without a fixed proxy, a script address alone is an error, but auto-detection alone yields a
  // configuration without proxies.
  if (!proxy.trim()) {
    if (autoConfigUrl !== undefined) throw new Error('PAC-only system proxy is unsupported')
    return config
  }
  if (!proxy.includes('=')) {
    config.httpProxy = config.httpsProxy = endpoint(proxy.trim(), report)
    return config
  }
  for (const entry of words(proxy)) {
    // 'http=a:8080;ftp=b:21' sets the HTTP proxy and reports the second entry. A supported
    // protocol with a bad address throws instead of being passed over.
    const [, protocol, address = ''] = /^(https?)=(.*)$/i.exec(entry) ?? []
    if (!protocol) report('system proxy: unsupported protocol entry ignored')
    else config[protocol.toLowerCase() === 'http' ? 'httpProxy' : 'httpsProxy'] = endpoint(address, report)
  }
  if (!config.httpProxy && !config.httpsProxy) throw new Error(NO_ENDPOINT)
  return config
}

/** Reads only what holds for the whole machine; settings of single network interfaces stand further in. */
export function parseMacosProxy(dump: string, report: Report): SystemProxyConfig {
  if (!dump.trimStart().startsWith('<dictionary> {')) throw new Error('Invalid scutil proxy response')
  const fields = new Map<string, string>()
  const bypass: string[] = []
  // Counts open braces: 1 is inside the outer dictionary, 2 inside a value of it, such as the
  // exceptions list.
  let depth = 0
  let inExceptions = false
  for (const line of dump.split('\n').map((text) => text.trim())) {
    if (line === '}') {
      depth -= 1
      if (depth === 1) inExceptions = false
      continue
    }
    // The key ends at the first colon, so values may contain colons themselves. Array items have
    // their index as key: '0 : *.local' gives '*.local'.
    const [, key, value = ''] = /^([^:]*?)\s+:\s+(.*)$/.exec(line) ?? []
    if (key !== undefined && depth === 1) {
      fields.set(key, value)
      inExceptions = key === 'ExceptionsList' && value === '<array> {'
    } else if (key !== undefined && depth === 2 && inExceptions) bypass.push(value)
    // Counted only after the line is handled, because 'ExceptionsList : <array> {' itself still
    // belongs to the outer level.
    if (line.endsWith('{')) depth += 1
  }
  // Output that was cut off leaves braces open, and must not pass for complete settings.
  if (depth !== 0) throw new Error('Incomplete scutil proxy response')

  const isOn = (name: string) => fields.get(name) === '1'
  if (isOn('ProxyAutoConfigEnable') || isOn('ProxyAutoDiscoveryEnable')) report(AUTOMATIC)
  if (isOn('SOCKSEnable')) report('system proxy: SOCKS is unsupported; only fixed HTTP proxies are used')
  const fixed = (protocol: string) => {
    if (!isOn(`${protocol}Enable`)) return undefined
    const host = fields.get(`${protocol}Proxy`) ?? ''
    const port = fields.get(`${protocol}Port`) ?? ''
    // These characters would end or split the host part of the URL built below, so the host could
    // come out as another one. The port must be decimal digits from 1 to 65535.
    if (!host || /[\s/@?#]/.test(host) || !/^\d+$/.test(port) || Number(port) < 1 || Number(port) > 65_535) {
      report('system proxy: invalid enabled endpoint ignored')
      throw new Error(INVALID_ENDPOINT)
    }
    return endpoint(`http://${isIPv6(host) ? `[${host}]` : host}:${port}`, report)
  }
  const httpProxy = fixed('HTTP')
  const httpsProxy = fixed('HTTPS')
  // Having no proxy at all is a valid result when nothing is enabled. It is an error only if SOCKS
  // or a configuration script was meant to do the work.
  if (!httpProxy && !httpsProxy && (isOn('SOCKSEnable') || isOn('ProxyAutoConfigEnable'))) throw new Error(NO_ENDPOINT)
  return { bypass, bypassSimpleHostnames: isOn('ExcludeSimpleHostnames'), httpProxy, httpsProxy }
}

function words(text: string): string[] {
  return text.split(/[;\s]+/).filter(Boolean)
}

function endpoint(value: string, report: Report): string {
  const url = URL.parse(value.includes('://') ? value : `http://${value}`)
  // A proxy address is only scheme, host and port, with credentials if given; a path, query or
  // fragment is refused.
  const isPlain = url?.hostname && url.pathname === '/' && !url.search && !url.hash
  if (isPlain && (url.protocol === 'http:' || url.protocol === 'https:')) return url.href
  report('system proxy: invalid or unsupported fixed endpoint ignored')
  throw new Error(INVALID_ENDPOINT)
}

async function scutilProxy(): Promise<string> {
  const limits = { timeoutMs: SCUTIL_TIMEOUT_MS, maxOutputBytes: SCUTIL_OUTPUT_BYTES }
  const { exitCode, stopped, stdout } = await runToEnd('/usr/sbin/scutil', ['--proxy'], limits)
  if (exitCode !== 0 || stopped) throw new Error('scutil proxy query failed')
  return stdout
}

async function readWindowsProxyConfig(): Promise<WindowsProxyConfig> {
  // The promise is kept rather than its result, so queries that overlap share one loading of the
  // libraries.
  winHttp ??= loadWinHttp()
  return (await winHttp)()
}

let winHttp: Promise<() => WindowsProxyConfig> | undefined

async function loadWinHttp(): Promise<() => WindowsProxyConfig> {
  // Imported only here, so that the native library is loaded just when Windows settings are read.
  const { default: koffi } = await import('koffi')
  const texts = ['lpszAutoConfigUrl', 'lpszProxy', 'lpszProxyBypass'] as const
  // Field order and sizes must match the structure that WinHTTP fills. The texts are declared as
  // bare pointers because their addresses are needed again for freeing.
  const config = koffi.struct({
    fAutoDetect: 'int32_t',
    ...Object.fromEntries(texts.map((name) => [name, 'void *'])),
  })
  const query = koffi
    .load('winhttp.dll')
    .func('__stdcall', 'WinHttpGetIEProxyConfigForCurrentUser', 'int32_t', [koffi.out(koffi.pointer(config))])
  const free = koffi.load('kernel32.dll').func('__stdcall', 'GlobalFree', 'void *', ['void *'])
  return () => {
    const found: Record<string, unknown> = {}
    if (!query(found)) throw new Error('WinHTTP proxy query failed')
    try {
      // A null pointer becomes undefined, which the parser takes as not set; -1 decodes up to the
      // terminating zero.
      const [autoConfigUrl, proxy, bypass] = texts.map((name) =>
        found[name] ? (koffi.decode(found[name], 'char16_t', -1) as string) : undefined,
      )
      return { autoDetect: found.fAutoDetect !== 0, autoConfigUrl, proxy, bypass }
    } finally {
      // The caller owns the returned strings and has to free them, even if decoding throws.
      // Decoding has copied the texts by then.
      for (const name of texts) if (found[name]) free(found[name])
    }
  }
}
