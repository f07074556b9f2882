import path from 'node:path'
import type { Browser } from './browser/browser.ts'
import { startBrowser } from './browser/browser.ts'
import type { AppEvents, Image, ThemeSource } from './contract.ts'
import type { SessionCookie } from './cookies.ts'
import { sessionCookies } from './cookies.ts'
import { Emitter } from './emitter.ts'
import type { DesktopPage } from './page/page.ts'
import { firstName, placeOf } from './places.ts'
import type { DesktopWindow } from './window.ts'

/** What the parts of the runtime know in common: the browser of this process, and what it shows. */

export const identity = {
  name: firstName,
  title: undefined as string | undefined,
  language: undefined as string | undefined,
  icon: undefined as Image | undefined,
  theme: 'system' as ThemeSource,
}
export const appEvents = new Emitter<AppEvents>()
export const windows = new Set<DesktopWindow>()
export const pages = new Set<DesktopPage>()

/** By the persistent partition that they keep; the application's own has no name. */
const browsers = new Map<string, Promise<Browser>>()

export function browserStarted(): boolean {
  return browsers.size > 0
}

/** What the browser opens for a user who asks for nothing but the program: a click on its dock icon, or another start. */
const EMPTY_TAB = 'chrome://newtab/'

/** Ports that have meant something else for so long that browsers refuse to speak to them. */
const REFUSED_PORTS = new Set([
  1719, 1720, 1723, 2049, 3659, 4045, 4190, 5060, 5061, 6000, 6566, 6665, 6666, 6667, 6668, 6669, 6679, 6697, 10080,
])

/**
 * The browser that keeps a storage partition: one that outlives the application is a profile, and so a
 * browser, of its own. A browser that shows nothing yet makes way for one that may open `address`.
 */
export function startedBrowser(partition = '', address = ''): Promise<Browser> {
  const running = browsers.get(partition)
  const port = Number(URL.parse(address)?.port)
  const allowedPort = REFUSED_PORTS.has(port) && !pages.size ? port : undefined
  if (running && !allowedPort) return running
  const starting = start(partition, allowedPort, running)
  browsers.set(partition, starting)
  starting.catch(() => {
    // The next window tries again.
    if (browsers.get(partition) === starting) browsers.delete(partition)
  })
  return starting
}

/** The session cookies of partitions whose browser rests: it forgets them when it ends. */
const resting = new Map<string, Promise<SessionCookie[]>>()

/** Ends the browser of a partition that has no pages. The next page gets another one, which knows the same. */
export async function restBrowser(partition: string): Promise<void> {
  const running = browsers.get(partition)
  if (!running) return
  browsers.delete(partition)
  const ended = running.then(async (browser) => {
    const cookies = await sessionCookies(browser).catch(() => [])
    await browser.end()
    return cookies
  })
  resting.set(partition, ended)
  await ended
}

/** Where a browser keeps what outlives it. */
export function profileOf(suffix = ''): string {
  return path.join(placeOf('sessionData', identity.name), `browser${suffix}`)
}

async function start(partition: string, allowedPort: number | undefined, previous: Promise<Browser> | undefined) {
  if (ending) throw new Error('The application is ending')
  await previous?.then((browser) => browser.end())
  const cookies = await resting.get(partition)?.catch(() => undefined)
  const pageOf = (id: string) => [...pages].find((page) => page.mainFrame.id === id)
  const suffix = partition && `-${await digestOf(partition)}`
  const browser = await startBrowser({
    name: identity.name,
    profile: profileOf(suffix),
    crashDumps: placeOf('crashDumps', identity.name),
    allowedPort,
    portsKeepCookies: !partition,
    onStranger: (url) => {
      if (url === EMPTY_TAB) appEvents.emit('activated', undefined)
      else [...windows].find(({ focused }) => focused)?.page.emit('newWindow', { url })
    },
    onNoted: (targetId) => pageOf(targetId)?.history.noted(),
    onCrashed: (targetId, status, errorCode) => pageOf(targetId)?.crashed(status, errorCode),
    onClosed: (targetId) => pageOf(targetId)?.gone(),
    onHelperGone: (gone) => appEvents.emit('childGone', gone),
    onGone: (reason, exitCode) => {
      const gone = browsers.get(partition)
      browsers.delete(partition)
      for (const page of [...pages]) if (page.browser === gone) page.gone()
      appEvents.emit('childGone', { type: 'browser', name: partition || undefined, reason, exitCode })
    },
  })
  resting.delete(partition)
  // One by one: a cookie that the browser refuses would take all others of its request with it.
  await Promise.allSettled(cookies?.map((cookie) => browser.send('Storage.setCookies', { cookies: [cookie] })) ?? [])
  return browser
}

async function digestOf(partition: string): Promise<string> {
  // The application's own browser starts without what only other partitions need.
  const { hash } = await import('node:crypto')
  return hash('sha256', partition).slice(0, 16)
}

let ending = false

/** For good: whoever still wants a page finds none. */
export async function endBrowsers(): Promise<void> {
  ending = true
  const ends = [...browsers.values()].map((starting) => starting.then((browser) => browser.end()))
  await Promise.allSettled([...ends, ...resting.values()])
}
