import { createHash } from 'node:crypto'
import path from 'node:path'
import type { Browser } from './browser/browser.ts'
import { startBrowser } from './browser/browser.ts'
import type { AppEvents, ThemeSource } from './contract.ts'
import { Emitter } from './emitter.ts'
import type { DesktopPage } from './page/page.ts'
import { placeOf } from './places.ts'
import type { DesktopWindow } from './window.ts'

/** What the parts of the runtime know in common: the browser of this process, and what it shows. */

export const identity = { name: 'Desktop', theme: 'system' as ThemeSource }
export const appEvents = new Emitter<AppEvents>()
export const windows = new Set<DesktopWindow>()
export const pages = new Set<DesktopPage>()

/** By the persistent partition that they keep; the application's own has no name. */
const browsers = new Map<string, Promise<Browser>>()

export function browserStarted(): boolean {
  return browsers.size > 0
}

/** A partition that outlives the application is a profile, and so a browser, of its own. */
export function startedBrowser(persistentPartition = ''): Promise<Browser> {
  const running = browsers.get(persistentPartition)
  if (running) return running
  const pageOf = (id: string) => [...pages].find((page) => page.mainFrame.id === id)
  const folder = persistentPartition
    ? `browser-${createHash('sha256').update(persistentPartition).digest('hex').slice(0, 16)}`
    : 'browser'
  const starting = startBrowser({
    name: identity.name,
    profile: path.join(placeOf('sessionData', identity.name), folder),
    crashDumps: placeOf('crashDumps', identity.name),
    onStranger: (url) => [...windows].find(({ focused }) => focused)?.page.emit('newWindow', { url }),
    onCrashed: (targetId, status, errorCode) => pageOf(targetId)?.crashed(status, errorCode),
    onNoted: (targetId) => pageOf(targetId)?.noted(),
    onClosed: (targetId) => pageOf(targetId)?.gone(),
    onGone: (reason, exitCode) => {
      browsers.delete(persistentPartition)
      appEvents.emit('childGone', { type: 'browser', reason, exitCode })
      for (const page of [...pages]) if (page.browser === starting) page.gone()
      if (!persistentPartition) lost?.()
    },
  })
  browsers.set(persistentPartition, starting)
  starting.catch(() => undefined)
  return starting
}

let lost: (() => void) | undefined

/** Without its browser the application has nothing to show; whoever leads it decides what follows. */
export function onBrowserLost(decide: () => void) {
  lost = decide
}

export async function endBrowsers(): Promise<void> {
  const ends = [...browsers.values()].map((starting) => starting.then((browser) => browser.end()))
  await Promise.allSettled(ends)
}
