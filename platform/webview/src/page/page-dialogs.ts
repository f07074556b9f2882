import type { ProtocolSession } from '../browser/protocol.ts'
import type { DesktopPage, PageHost } from './page.ts'

/** Answers what a page asks by boxes of the browser's own. A box that nobody can see would hold it for ever. */
export function watchDialogs(page: DesktopPage, session: ProtocolSession, host: PageHost | undefined) {
  session.on('Page.javascriptDialogClosed', () => {
    page.asking = false
  })
  session.on('Page.javascriptDialogOpening', async ({ type, message, defaultPrompt = '', hasBrowserHandler }) => {
    page.asking = true
    const answer = (accept: boolean, promptText?: string) =>
      session.tell('Page.handleJavaScriptDialog', { accept, promptText })
    if (type === 'beforeunload' && !host) {
      // While the browser's own box is open, no window takes the mouse or the keyboard, not even the one that would
      // ask the user. So the browser goes on, and the request for the next document waits for them.
      answer(true)
      const { promise, resolve } = Promise.withResolvers<boolean>()
      if (page.emit('dialog', { type, message, suggestion: '', answer: resolve })) page.departure.permission = promise
      return
    }
    if (type === 'beforeunload') {
      const closes = !page.departure.isUnderWay && host!.mayClose()
      const leaves = page.departure.isUnderWay || closes
      page.departure.isUnderWay = false
      if (closes) await (await page.browser).outliveWindow(page.mainFrame.id)
      return answer(leaves)
    }
    if (hasBrowserHandler && host?.visible()) return
    if (!page.emit('dialog', { type, message, suggestion: defaultPrompt, answer })) answer(type === 'alert')
  })
}
