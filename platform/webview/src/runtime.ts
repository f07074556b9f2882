import path from 'node:path'
import type { Browser } from './browser/browser.ts'
import { startBrowser } from './browser/browser.ts'
import type { AppEvents } from './contract.ts'
import { Emitter } from './emitter.ts'
import type { DesktopPage } from './page/page.ts'
import { placeOf } from './places.ts'
import type { DesktopWindow } from './window.ts'

/** The one browser of this process, and what it shows. */

export const identity = { name: 'Desktop', crashDumps: false }
export const appEvents = new Emitter<AppEvents>()
export const windows = new Set<DesktopWindow>()
export const pages = new Set<DesktopPage>()

let browser: Promise<Browser> | undefined

export function browserStarted(): boolean {
  return browser !== undefined
}

export function startedBrowser(): Promise<Browser> {
  if (browser) return browser
  const pageOf = (id: string | undefined) => [...pages].find((page) => page.mainFrame.id === id)
  const starting = startBrowser({
    name: identity.name,
    profile: path.join(placeOf('sessionData', identity.name), 'browser'),
    crashDumps: identity.crashDumps ? placeOf('crashDumps', identity.name) : undefined,
    onStranger: ({ url, openerId }) => pageOf(openerId)?.emit('newWindow', { url }),
    onCrashed: (targetId, status, errorCode) => pageOf(targetId)?.crashed(status, errorCode),
    onGone: (reason, exitCode) => {
      appEvents.emit('childGone', { type: 'browser', reason, exitCode })
      for (const page of [...pages]) page.gone()
      lost?.()
    },
  })
  browser = starting
  starting.catch(() => undefined)
  return starting
}

let lost: (() => void) | undefined

/** Without its browser the application has nothing to show; whoever leads it decides what follows. */
export function onBrowserLost(decide: () => void) {
  lost = decide
}

export async function endBrowser(): Promise<void> {
  await browser?.then((running) => running.end()).catch(() => undefined)
}
