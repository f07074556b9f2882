import type { ProtocolSession } from '../browser/protocol.ts'
import type { DesktopPage, PageHost } from './page.ts'

/** Answers what a page asks by boxes of the browser's own. A box that nobody can see would hold it for ever. */
export function watchDialogs(page: DesktopPage, session: ProtocolSession, host: PageHost | undefined) {
  session.on('Page.javascriptDialogClosed', () => {
    page.asking = false
  })
  session.on('Page.javascriptDialogOpening', async ({ type, message, defaultPrompt = '', hasBrowserHandler }) => {
    page.asking = true
    const answer = (accept: boolean, promptText?: string) => {
      session.tell('Page.handleJavaScriptDialog', { accept, promptText })
      // Nothing else tells of a load that never began.
      if (type === 'beforeunload' && !accept && !host) page.stoppedLoading()
    }
    if (type === 'beforeunload' && host) {
      const closes = !page.leaving && host.mayClose()
      const leaves = page.leaving || closes
      page.leaving = false
      if (closes) await (await page.browser).outliveWindow(page.mainFrame.id)
      return answer(leaves)
    }
    if (hasBrowserHandler && host?.visible()) return
    const isHeard = page.emit('dialog', { type, message, suggestion: defaultPrompt, answer })
    if (!isHeard) answer(type === 'alert' || type === 'beforeunload')
  })
}
