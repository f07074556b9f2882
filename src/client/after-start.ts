import type { PageContext } from '@kestrove-ai/kvr-client'

/** The page asks the main process for what the user doesn't see at first only when it has time for it. */
const LATEST_MS = 1000

/** Settles when the page has started, well or not, or is long about it, and nothing else is to be done. */
export async function afterStart({ loader }: Pick<PageContext, 'loader'>): Promise<void> {
  // An added plugin may take as long as it likes. Whoever begins a conversation meanwhile needs an answer.
  const late = new Promise((resolve) => setTimeout(resolve, LATEST_MS))
  await Promise.race([loader.await(), late]).catch(() => undefined)
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: LATEST_MS }))
}

/** Installs something then, unless it is taken away before. */
export function installAfter(started: Promise<void>, install: () => () => void): () => void {
  let isWanted = true
  let remove: (() => void) | undefined
  void started.then(() => {
    if (isWanted) remove = install()
  })
  return () => {
    isWanted = false
    remove?.()
  }
}
