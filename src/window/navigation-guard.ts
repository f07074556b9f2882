import type { Page, Release } from 'desktop-webview'
import { openExternal } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'

const EXTERNAL_SCHEMES = new Set(['https:', 'http:', 'mailto:'])

/** Keeps the page at the origin of its own address, and in its one window. */
export function guardNavigation(
  page: Page,
  home: string,
  logError: (text: string) => void,
  open = openExternal,
): Release[] {
  const { origin } = new URL(home)
  const isForeign = (url: string) => URL.parse(url)?.origin !== origin
  return [
    page.on('willNavigate', (event) => {
      const { mainFrame, url, initiator = page.mainFrame } = event
      // A site that is shown inside may not put even another address of ours in the page's place.
      if (mainFrame && (isForeign(url) || initiator !== page.mainFrame)) event.cancel()
    }),
    // An empty page needs no request that could be held back, and nothing would lead back from it.
    page.on('navigated', ({ url }) => {
      if (isForeign(url)) page.load(home).catch(() => undefined)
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
