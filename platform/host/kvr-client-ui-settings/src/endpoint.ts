import type { EndpointInput } from '@kestrove-ai/kvr-session'

/** What the user typed as an endpoint; nothing when that is no address. */
export function readEndpoint(
  address: string,
  models: string,
): Pick<EndpointInput, 'baseUrl' | 'isGuess' | 'models'> | undefined {
  const typed = readAddress(address)
  if (!typed) return undefined
  const { url, isGuess } = typed
  const names = [...new Set(models.split(/[,，\n]/).map((name) => name.trim()))].filter(Boolean)
  return { baseUrl: url.href.replace(/\/(?=\?|$)/, ''), ...(isGuess && { isGuess }), models: names }
}

/** Keys are kept for one server, whatever is behind its name in the address. */
export function isSameServer(one: string, other: string): boolean {
  return readAddress(one)?.url.origin === readAddress(other)?.url.origin
}

function readAddress(typed: string): { url: URL; isGuess: boolean } | undefined {
  const [, scheme, rest = typed.trim()] = /^(https?):\/*(.*)$/i.exec(typed.trim()) ?? []
  // Browsers take a host with spaces in it, and the agent does not.
  if (!rest || /\s|:\/\//.test(rest)) return undefined
  const isThisMachine = /^(localhost|127\.|0\.0\.0\.0|\[::1?\])/.test(rest)
  const url = URL.parse(`${scheme ?? (isThisMachine ? 'http' : 'https')}://${rest}`)
  // A name and a password in an address are nothing that a request could carry.
  if (!url || url.username || url.password) return undefined
  // People copy the address of the whole question, or of the list.
  url.pathname = url.pathname.replace(/\/+(chat\/completions|models)?\/*$/, '')
  url.hash = ''
  return { url, isGuess: !scheme && !isThisMachine }
}
