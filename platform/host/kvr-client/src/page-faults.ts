import type { PageContext } from './index.ts'

const MOST = 20
const LONGEST = 2000

/**
 * Has the host log what a part of the page could not be drawn for: the page itself shows only that it could not.
 * Each fault is told once, since every row of a list may have it.
 */
export function tellFaults(ctx: PageContext): (error: unknown) => void {
  const told = new Set<string>()
  return (error) => {
    console.error(error)
    const text = String((error as Error | undefined)?.stack ?? error).slice(0, LONGEST)
    if (told.has(text) || told.size === MOST) return
    told.add(text)
    void ctx.get('remote.pageFaults')?.report(text)
  }
}
