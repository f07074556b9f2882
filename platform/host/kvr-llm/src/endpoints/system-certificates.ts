import { getCACertificates, setDefaultCACertificates } from 'node:tls'

let isTrusted = false

/**
 * Lets this process trust what the system trusts, beside Node's own list; answers whether that is new. Only where a
 * server's certificate is refused, as some systems take long to read their store.
 */
export function trustSystemStore(): boolean {
  if (isTrusted) return false
  isTrusted = true
  setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])])
  return true
}
