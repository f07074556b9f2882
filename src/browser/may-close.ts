import type { Page } from 'desktop-webview'
import { withinTime } from '../common/within-time.ts'

const PATIENCE_MS = 3000

/** Whether nothing unsaved keeps the page open, or its user gives that up. One that stands still can't ask them. */
export async function mayClose(page: Page, isAsking: () => boolean): Promise<boolean> {
  const agreed = page.mayClose().catch(() => true)
  for (;;) {
    const answer = await withinTime(agreed, PATIENCE_MS)
    if (answer !== undefined) return answer
    if (!isAsking()) return true
  }
}
