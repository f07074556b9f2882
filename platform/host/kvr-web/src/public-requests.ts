import { lookup as lookupName } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { proxyRouteFor } from '@kestrove-ai/kvr-http-proxy'
import ipaddr from 'ipaddr.js'

/** Some VPNs answer every name with an address of this range, and take the connection to where the name leads. */
const VPN_RANGE = ipaddr.IPv4.parseCIDR('198.18.0.0/15')

/** Networks without IPv4 reach its addresses through one of these, which ends with the address itself. */
const NAT64_RANGE = ipaddr.IPv6.parseCIDR('64:ff9b::/96')

/** Names that are no addresses, and none of the networks at home and at work. */
const PUBLIC_NAME = /\.(?!(?:corp|home|internal|lan|local|localhost)$)(?!\d)[\w-]+$/

/** Whether an address is of the public internet: not of this machine, its network or a cloud's own services. */
export function isPublicAddress(address: string): boolean {
  const parsed = ipaddr.process(address)
  const isTranslated = parsed.kind() === 'ipv6' && parsed.match(NAT64_RANGE)
  return (isTranslated ? new ipaddr.IPv4(parsed.toByteArray().slice(12)) : parsed).range() === 'unicast'
}

/**
 * `fetch` for addresses that somebody else has chosen: it reaches the public internet only, whatever name an
 * address hides behind. Redirects are left to the caller, each of whose addresses is looked at like the first.
 */
export function publicRequests(isPublic = isPublicAddress): (url: URL, options: RequestInit) => Promise<Response> {
  const isOpen = (address: string) => isPublic(address) || isVpnAddress(address)
  let connecting: ReturnType<typeof connectDirectly> | undefined
  const connectDirectly = async () => {
    const { Agent, fetch } = await import('undici')
    // What is connected to is what was looked at: a name may lead elsewhere the next moment.
    const dispatcher = new Agent({
      connect: {
        lookup: (name, options, answer) =>
          lookupName(name, { ...options, all: true }, (error, found) => {
            const open = found?.filter(({ address }) => isOpen(address)) ?? []
            if (error || !open.length) answer(error ?? privateAddress(), [])
            else if (options.all) answer(null, open)
            else answer(null, open[0]!.address, open[0]!.family)
          }),
      },
    })
    return (url: URL, options: RequestInit) => fetch(url, { ...options, dispatcher } as never) as never
  }
  return async (url, options) => {
    const host = url.hostname.replace(/^\[|\]$/g, '')
    if (isIP(host) && !isPublic(host)) throw privateAddress()
    const manual = { ...options, redirect: 'manual' } as const
    if (!proxyRouteFor(url).proxied) {
      // It takes longer to load than most of the host, and few starts are followed by a request.
      connecting ??= connectDirectly()
      return await (await connecting)(url, manual)
    }
    // The proxy looks names up itself, and may know some that nobody here does, also those of its own network.
    if (!isIP(host) && !PUBLIC_NAME.test(host)) throw privateAddress()
    const found = await lookup(host, { all: true }).catch(() => [])
    if (found.length && !found.some(({ address }) => isOpen(address))) throw privateAddress()
    return fetch(url, manual)
  }
}

function isVpnAddress(address: string): boolean {
  const parsed = ipaddr.process(address)
  return parsed.kind() === 'ipv4' && parsed.match(VPN_RANGE)
}

function privateAddress(): Error {
  return new Error('it is not on the public internet, and only pages there can be read.')
}
