import type { EndpointInput } from '@kestrove-ai/kvr-session'

/** What the user typed as an endpoint, or which field is wrong. */
export function readEndpoint(
  address: string,
  models: string,
): Pick<EndpointInput, 'baseUrl' | 'models'> | { wrong: 'address' | 'models' } {
  const url = readAddress(address)
  if (!url) return { wrong: 'address' }
  const names = [...new Set(models.split(/[,，\n]/).map((name) => name.trim()))].filter(Boolean)
  if (!names.length) return { wrong: 'models' }
  return { baseUrl: url.href.replace(/\/$/, ''), models: names }
}

/** Keys are kept for one server, whatever is behind its name in the address. */
export function isSameServer(one: string, other: string): boolean {
  return readAddress(one)?.origin === readAddress(other)?.origin
}

function readAddress(typed: string): URL | undefined {
  const text = typed.trim().replace(/\/+(chat\/completions\/?)?$/, '')
  const [, scheme, rest = text] = /^(https?):\/*(.*)$/i.exec(text) ?? []
  // Browsers take a host with spaces in it, and the agent does not.
  if (!rest || /\s|:\/\//.test(rest)) return undefined
  const local = /^(localhost|127\.|\[::1\])/.test(rest)
  const url = URL.parse(`${scheme ?? (local ? 'http' : 'https')}://${rest}`)
  // A name and a password in an address are nothing that a request could carry.
  return url && !url.username && !url.password ? url : undefined
}
