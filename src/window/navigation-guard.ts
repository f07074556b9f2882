import type { Page, Release } from 'desktop-webview'
import { openExternal } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'

const EXTERNAL_SCHEMES = new Set(['https:', 'http:', 'mailto:'])

/** Keeps the page at its origin, and in its one window. */
export function guardNavigation(
  page: Page,
  trustedOrigin: string,
  logError: (text: string) => void,
  open = openExternal,
): Release[] {
  return [
    page.on('willNavigate', (event) => {
      if (event.mainFrame && URL.parse(event.url)?.origin !== trustedOrigin) event.cancel()
    }),
    // What a browser or a mail program can open goes there.
    page.on('newWindow', ({ url }) => {
      const address = URL.parse(url)
      if (!address || !EXTERNAL_SCHEMES.has(address.protocol)) return
      open(address.href).catch((error) =>
        logError(`kvr-plugin-desktop: failed to open external link: ${messageOf(error)}`),
      )
    }),
  ]
}
