import type { MessageSender, Page } from 'desktop-webview'

/** Only the page's main frame may speak to the main process, and only while it shows the trusted address. */
export function isTrustedSender({ page: sender, frame }: MessageSender, page: Page, origin: string): boolean {
  return sender === page && frame === page.mainFrame && URL.parse(page.mainFrame.url)?.origin === origin
}
