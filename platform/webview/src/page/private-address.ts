/**
 * A browser can't be taught a private scheme from outside. Its pages live under a secure address that no
 * server can have, and only this runtime ever sees that address.
 */
const PUBLIC_SCHEMES = new Set(['http', 'https', 'about', 'blob', 'data', 'file', 'devtools', 'chrome', 'chrome-error'])
const SUBSTITUTE = /^https:\/\/([^/]+)\.([a-z][a-z0-9-]*)\.scheme\.invalid(?=[/?#]|$)/

export const SUBSTITUTE_PATTERN = 'https://*.scheme.invalid/*'

export function toBrowser(address: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z0-9-]*):\/\/([^/?#]+)(.*)$/s.exec(address) ?? []
  return scheme && !PUBLIC_SCHEMES.has(scheme) ? `https://${host}.${scheme}.scheme.invalid${rest}` : address
}

export function fromBrowser(address: string): string {
  return address.replace(SUBSTITUTE, '$2://$1')
}

export function privateScheme(address: string): string | undefined {
  return SUBSTITUTE.exec(address)?.[2]
}

/** Whether what lies under a private address is for the document that asks: private pages share nothing with others. */
export function sharesAddress(address: string, asking: string | undefined): boolean {
  return URL.parse(toBrowser(asking ?? ''))?.origin === new URL(address).origin
}
