import type { Page } from 'desktop-webview'
import { withinTime } from '../common/within-time.ts'

const PATIENCE_MS = 3000
const LOOK_MS = 1000

/** A page asks before it goes only once its user has touched it. */
const WOULD_ASK = `(() => {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  dispatchEvent(event)
  return navigator.userActivation.hasBeenActive && (event.defaultPrevented || event.returnValue !== '')
})()`

/** Those of the pages that would ask before they go. None of them does: one question can stand for all. */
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
