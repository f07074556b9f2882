import type { RootOptions } from 'react-dom/client'
import type { PageContext } from './index.ts'
import type { GuardProps } from './slot-view.tsx'

const MOST = 20
const LONGEST = 2000

/**
 * Has the host log what a part of the page could not be drawn for: the page itself shows only that it could not.
 * Each fault is told once, since every row of a list may have it.
 */
export function tellFaults(ctx: PageContext): RootOptions['onCaughtError'] {
  const told = new Set<string>()
  return (error, { errorBoundary }) => {
    console.error(error)
    const text = String((error as Error | undefined)?.stack ?? error).slice(0, LONGEST)
    if (told.has(text) || told.size === MOST) return
    told.add(text)
    const { place = 'a part of it' } = (errorBoundary?.props ?? {}) as Partial<GuardProps>
    void ctx.get('remote.pageFaults')?.report(`${place}: ${text}`)
  }
}
