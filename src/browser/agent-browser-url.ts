/** The one rule for whatever a browser inside the window is to open. */
export function validateAgentBrowserUrl(address: string): URL {
  const url = URL.parse(address.trim())
  if (!url) throw new Error('BROWSER_INVALID_URL')
  if (!/^https?:$/.test(url.protocol)) throw new Error('BROWSER_UNSUPPORTED_SCHEME')
  return url
}
