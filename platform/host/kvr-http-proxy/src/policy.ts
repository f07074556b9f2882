import { BlockList, isIPv4 } from 'node:net'

/** Fixed proxies of the operating system, by the destinations that use them. */
export interface SystemProxyConfig {
  httpProxy?: string
  httpsProxy?: string
  /** Entries as the system wrote them: names, `*.example.com`, `10.*`, `169.254/16`. */
  bypass: readonly string[]
  /** Host names without a dot go direct. */
  bypassSimpleHostnames: boolean
}

/** The proxy variables in either spelling, from wherever they were read. */
export type ProxyEnvironment = Readonly<Record<string, string | undefined>>

export interface ProxyRoute {
  proxied: boolean
  /** The proxy's address, without its user and password. */
  proxy?: string
}

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

/** Where requests go: what the environment says explicitly, else what the system says. */
export class ProxyPolicy {
  readonly http: string | undefined
  readonly https: string | undefined
  /** What new children get; a name without a value must not be inherited either. */
  readonly child: ProxyEnvironment
  readonly #bypass: readonly string[]
  readonly #bypassSimpleHostnames: boolean

  constructor(system: SystemProxyConfig, environment: ProxyEnvironment, report: (message: string) => void) {
    const read = (name: string) => environment[name]?.trim() || environment[name.toUpperCase()]?.trim() || undefined
    const all = read('all_proxy')
    const explicit = { http: read('http_proxy') ?? all, https: read('https_proxy') ?? all }
    const isExplicit = Boolean(explicit.http || explicit.https)
    const wanted = isExplicit ? explicit : { http: system.httpProxy, https: system.httpsProxy }
    this.http = endpoint(wanted.http, report)
    this.https = endpoint(wanted.https, report)
    this.#bypassSimpleHostnames = !isExplicit && system.bypassSimpleHostnames
    const named = (read('no_proxy') ?? '').split(/[\s,]+/).filter(Boolean)
    this.#bypass = isExplicit ? named : [...named, ...system.bypass]
    this.child = bothSpellings({
      http_proxy: wanted.http,
      https_proxy: wanted.https,
      all_proxy: all,
      // Not every program leaves out this machine by itself, and some have a proxy in settings of their own.
      no_proxy: [...new Set([...LOOPBACK, '::1', ...this.#bypass])].join(','),
    })
  }

  /** The proxy for one address, or nothing when it is reached directly. */
  proxyFor({ protocol, hostname, port }: URL): string | undefined {
    const secure = protocol === 'https:' || protocol === 'wss:'
    const host = hostname.toLowerCase()
    if (isLoopback(host) || (this.#bypassSimpleHostnames && !/[.:]/.test(host))) return undefined
    if (this.#bypass.some((entry) => matches(entry.toLowerCase(), host, port || (secure ? '443' : '80'))))
      return undefined
    return secure ? this.https : this.http
  }
}

function endpoint(value: string | undefined, report: (message: string) => void): string | undefined {
  if (!value) return undefined
  const url = URL.parse(value.includes('://') ? value : `http://${value}`)
  if (url?.hostname && (url.protocol === 'http:' || url.protocol === 'https:')) return url.href
  report('proxy: unsupported endpoint ignored; only HTTP and HTTPS proxies are used')
  return undefined
}

function bothSpellings(values: ProxyEnvironment): ProxyEnvironment {
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => [
      [name, value],
      [name.toUpperCase(), value],
    ]),
  )
}

function isLoopback(host: string): boolean {
  return host === 'localhost' || host.endsWith('.localhost') || host === '[::1]' || /^127\.[\d.]+$/.test(host)
}

function matches(entry: string, host: string, port: string): boolean {
  const [, name = entry, onlyPort = port] = /^(.+):(\d+)$/.exec(entry) ?? []
  if (onlyPort !== port) return false
  const subnet = /^(\d+(?:\.\d+){0,3})\/(\d+)$/.exec(name)
  if (subnet) return isIPv4(host) && inSubnet(host, subnet[1]!, Number(subnet[2]))
  const plain = name.replace(/^\*?\./, '')
  if (!plain.includes('*')) return host === plain || host.endsWith(`.${plain}`)
  return new RegExp(`^${plain.replace(/[^a-z\d*]/g, '\\$&').replaceAll('*', '.*')}$`).test(host)
}

function inSubnet(host: string, network: string, prefix: number): boolean {
  const address = [...network.split('.'), '0', '0', '0'].slice(0, 4).join('.')
  if (!isIPv4(address) || prefix > 32) return false
  const list = new BlockList()
  list.addSubnet(address, prefix)
  return list.check(host)
}
