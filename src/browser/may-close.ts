import type { Page } from 'desktop-webview'
import { withinTime } from '../common/within-time.ts'

const PATIENCE_MS = 3000
const LOOK_MS = 1000

/**
 * Whether a page would ask before it goes, which browsers only let it do once its user has touched it. Until then its
 * scripts don't hear of it: some would cover the page, or count a visit. Editors often have a frame of their own.
 */
const WOULD_ASK = `(() => {
  const asks = (frame) => {
    try {
      const event = frame.document.createEvent('BeforeUnloadEvent')
      event.initEvent('beforeunload', false, true)
      frame.dispatchEvent(event)
      return event.defaultPrevented || event.returnValue !== '' || Array.from(frame).some(asks)
    } catch {
      // Of another site.
      return false
    }
  }
  return navigator.userActivation.hasBeenActive && asks(window)
})()`

/** The pages that would ask before they go. They don't ask here, so that the caller can do it once for all of them. */
export async function pagesWithUnsaved(pages: readonly Page[]): Promise<Page[]> {
  const wouldAsk = await Promise.all(
    pages.map((page) => withinTime(page.runScript<boolean>(WOULD_ASK), LOOK_MS).catch(() => false)),
  )
  return pages.filter((_, index) => wouldAsk[index])
}

/** Whether nothing unsaved keeps the page open, or its user gives that up. One that stands still can't ask them. */
export async function mayClose(page: Page, isAsking: () => boolean): Promise<boolean> {
  const agreed = page.mayClose().catch(() => true)
  for (;;) {
    const answer = await withinTime(agreed, PATIENCE_MS)
    if (answer !== undefined) return answer
    if (!isAsking()) return true
  }
}
