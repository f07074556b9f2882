/*
 * Tells private hosts from public ones by the text of the hostname alone, without a DNS lookup.
 */
import { BlockList, isIP } from 'node:net'

const networks = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  networks.addSubnet(network, prefix)
}
// Covers exactly `::` and `::1`.
networks.addSubnet('::', 127, 'ipv6')
networks.addSubnet('fc00::', 7, 'ipv6')
networks.addSubnet('fe80::', 10, 'ipv6')

/** Whether a server belongs to this machine or to its own network. */
export function isPrivateHost(hostname: string): boolean {
  // `URL` keeps the brackets of `[::1]`, which `isIP` would not accept.
  const host = hostname.replace(/^\[|\]$/g, '')
  const version = isIP(host)
  if (version) return networks.check(host, version === 6 ? 'ipv6' : 'ipv4')
  // A name without a dot, such as `nas`, counts as local.
  return !host.includes('.') || /\.(local|localhost|lan|home|internal|home\.arpa)$/i.test(host)
}
