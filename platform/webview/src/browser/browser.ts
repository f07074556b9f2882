import { randomUUID } from 'node:crypto'
import type { ChildExit, ExitReason, Release } from '../contract.ts'
import type { NativeWindow } from '../x11/native-window.ts'
import { passOver, plainError } from './find.ts'
import { watchHelpers } from './helpers.ts'
import type { BrowserProcess, ProcessOptions } from './process.ts'
import { startProcess } from './process.ts'
import type { ProtocolSession } from './protocol.ts'
import { connect } from './protocol.ts'
import { placeToWait } from './waiting-room.ts'

/** A page that shows nothing yet. */
export interface OpenedPage {
  targetId: string
  session: ProtocolSession
}

export interface OpenedWindow extends OpenedPage {
  /** Absent where windows can't be reached through the display itself. */
  native: NativeWindow | undefined
  /** No page was there before it, in the whole life of the profile. */
  isFirstEver?: boolean
}

export interface Browser extends ProtocolSession {
  headless: boolean
  /**
   * Out of sight. One in a storage context of its own, or that `staysHidden`, has the browser's controls, so it must stay
   * there. For the others a second browser starts, which asks this one and ends.
   */
  openWindow(browserContextId?: string, staysHidden?: boolean): Promise<OpenedWindow>
  /** For questions that only a page can answer. Nobody sees this one, and it is gone afterwards. */
  withHiddenPage<Value>(work: (session: ProtocolSession) => Promise<Value>): Promise<Value>
  /** To be awaited before a window closes: the browser ends with its last one, and the application may go on. */
  outliveWindow(targetId: string): Promise<void>
  /** Rejects where the display can't be asked. */
  pointer(): Promise<{ x: number; y: number }>
  /** Orderly, within a few seconds; what has been stored stays. */
  end(): Promise<void>
}

export interface BrowserOptions extends ProcessOptions {
  /** The user had the browser open a page of its own, by its menu for links. It is closed at once. */
  onStranger(url: string): void
  /** The browser has noted another address or title for a page. */
  onNoted(targetId: string): void
  onCrashed(targetId: string, status: string, errorCode: number): void
  onClosed(targetId: string): void
  /** It has lost a process of its own, and goes on. */
  onHelperGone(gone: ChildExit): void
  /** The browser has ended by itself. */
  onGone(reason: ExitReason, exitCode: number): void
}

const PAGES = [{ type: 'page' }]
const OFFLINE = { offline: true, latency: 0, downloadThroughput: 0, uploadThroughput: 0 }

/** A busy machine needs several seconds. */
const ANSWER_TIMEOUT_MS = 20_000
const LOOK_INTERVAL_MS = 5000
/** One that stops answering sooner can't be used at all. */
const YOUNG_MS = 60_000
const END_TIMEOUT_MS = 3000

/** Started, and not heard of yet. */
const unheard = new Set<BrowserProcess>()

/** One that hangs would outlive the application, and keep its profile from the next start. */
export function killSilentBrowsers(): void {
  for (const browser of unheard) browser.kill()
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const firstMark = newMark()
  const running = await startProcess(options, await placeToWait(firstMark))
  const display = process.platform === 'linux' ? process.env.DISPLAY : undefined
  const windows = display
    ? import('../x11/windows.ts').then(({ nativeWindows }) => nativeWindows(display)).catch(() => undefined)
    : process.platform === 'win32'
      ? import('../windows/native-windows.ts').then(({ nativeWindows }) => nativeWindows()).catch(() => undefined)
      : undefined
  let ending = false
  let stopLooking = () => {}
  const protocol = connect(running.input, running.output, async () => {
    stopWatching()
    stopLooking()
    const { reason, exitCode } = await running.ended
    if (!ending) options.onGone(reason, exitCode)
  })
  const stopWatching = watchHelpers(protocol, options.onHelperGone)
  const failure = running.ended.then(async ({ reason, exitCode }) => {
    const shown = await windows
    if (display && !shown) throw plainError(`The display ${display} does not answer`)
    shown?.close()
    const words = await running.lastWords()
    throw plainError(`Chromium has ended (${reason}, code ${exitCode})${words && `: ${words}`}`)
  })
  failure.catch(() => undefined)

  /** Windows that were asked for and have not appeared, by the address at which they wait. */
  const expected = new Map<string, (page: OpenedPage) => void>()
  const appears = async (mark: string): Promise<OpenedWindow> => {
    const page = new Promise<OpenedPage>((resolve) => expected.set(mark, resolve))
    const native = (await windows)?.adopt(mark, page)
    const { session, targetId } = await page
    session.tell('Runtime.runIfWaitingForDebugger')
    // A window with controls doesn't show the address at which it waits. And until its page is drawn, a window that
    // has come quickly shows this one: as light or dark as the user wants it.
    const expression = `document.title = '${mark}'; document.documentElement.style.colorScheme = 'light dark'`
    session.tell('Runtime.evaluate', { expression })
    return { session, targetId, native: await native }
  }
  const expectWindow = async (mark: string): Promise<OpenedWindow> => {
    const found: OpenedWindow[] = []
    // Whatever is raced against the end of the browser is kept until then, so that must not be the window itself.
    await Promise.race([appears(mark).then((window) => void found.push(window)), failure])
    return found[0]!
  }

  const known = new Set<string>()
  /** The windows of which nobody knows that they are about to go. */
  const staying = new Set<string>()
  protocol.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, url, openerId } }) => {
    // A further session of a page that is ours.
    if (known.has(targetId)) return
    known.add(targetId)
    const session = protocol.session(sessionId)
    const mark = [...expected.keys()].find((mark) => url.includes(mark))
    if (mark) {
      staying.add(targetId)
      expected.get(mark)!({ targetId, session })
      expected.delete(mark)
      return
    }
    // What a page opens, it has announced itself.
    if (!openerId && url) options.onStranger(url)
    refuse(session, targetId)
  })
  protocol.on('Target.targetInfoChanged', ({ targetInfo }) => options.onNoted(targetInfo.targetId))
  protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    // Its user may close it now without anyone being asked.
    void outliveWindow(targetId)
    options.onCrashed(targetId, status, errorCode)
  })
  protocol.on('Target.targetDestroyed', ({ targetId }) => {
    known.delete(targetId)
    staying.delete(targetId)
    options.onClosed(targetId)
  })

  let spare: Promise<OpenedWindow> | undefined = expectWindow(firstMark)
  spare.catch(() => undefined)
  const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: PAGES }
  unheard.add(running)
  const stopWaiting = whenSilent(running, () => {
    ending = true
    running.kill()
  })
  await Promise.all([
    protocol.send('Target.setDiscoverTargets', { discover: true, filter: PAGES }),
    protocol.send('Target.setAutoAttach', attach),
  ])
    .catch(() => ending || failure)
    .finally(() => {
      stopWaiting()
      unheard.delete(running)
    })
  if (ending) {
    passOver(running.program)
    return await startBrowser(options)
  }

  stopLooking = watchAnswers(protocol, running)

  const openWindow = async (ask: (address: string) => Promise<unknown>) => {
    const mark = newMark()
    const place = await placeToWait(mark)
    const [window] = await Promise.all([expectWindow(mark), ask(place)])
    return window
  }
  const openUnseen = (browserContextId?: string) =>
    openWindow((url) =>
      protocol.send('Target.createTarget', { url, browserContextId, newWindow: true, background: true, focus: false }),
    )
  let lasting: Promise<unknown> | undefined
  const outliveWindow = async (targetId: string) => {
    staying.delete(targetId)
    if (!staying.size && !ending) lasting ??= openUnseen().catch(() => undefined)
    await lasting
  }
  return {
    ...protocol,
    headless: running.headless,
    openWindow: async (browserContextId, staysHidden = false) => {
      if (spare && !browserContextId) {
        const first = spare
        spare = undefined
        return { ...(await first), isFirstEver: running.isNew }
      }
      if (!running.headless && !browserContextId && !staysHidden) return await openWindow(running.open)
      return await openUnseen(browserContextId)
    },
    withHiddenPage: async (work) => {
      const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank', hidden: true })
      known.add(targetId)
      try {
        const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true })
        return await work(protocol.session(sessionId))
      } finally {
        known.delete(targetId)
        protocol.tell('Target.closeTarget', { targetId })
      }
    },
    outliveWindow,
    pointer: async () => {
      const shown = await windows
      if (!shown) throw new Error('Nobody tells where the pointer is')
      return await shown.pointer()
    },
    end: async () => {
      ending = true
      stopWatching()
      stopLooking()
      protocol.tell('Browser.close')
      const patience = setTimeout(running.kill, END_TIMEOUT_MS)
      await running.ended
      clearTimeout(patience)
    },
  }
}

/** Hears of a browser that says nothing, although it doesn't read from a disk either, until released. */
function whenSilent(browser: BrowserProcess, giveUp: () => void): Release {
  browser.hasRead()
  const timer = setInterval(() => {
    if (browser.hasRead()) return
    clearInterval(timer)
    giveUp()
  }, ANSWER_TIMEOUT_MS)
  return () => clearInterval(timer)
}

/** A browser that stands still shows nothing any more, and only its end lets another one take its place. */
function watchAnswers(protocol: ProtocolSession, browser: BrowserProcess): Release {
  const startedAt = performance.now()
  let stopWaiting: Release | undefined
  const timer = setInterval(async () => {
    if (stopWaiting) return
    stopWaiting = whenSilent(browser, () => {
      if (performance.now() - startedAt < YOUNG_MS) passOver(browser.program)
      browser.kill()
    })
    await protocol.send('Browser.getVersion').catch(() => undefined)
    stopWaiting?.()
    stopWaiting = undefined
  }, LOOK_INTERVAL_MS).unref()
  return () => {
    clearInterval(timer)
    stopWaiting?.()
  }
}

/**
 * Closes a page before it has loaded anything. It may share its process with the one that opened it, which
 * stands still until this one goes on.
 */
function refuse(session: ProtocolSession, targetId: string) {
  session.tell('Network.enable')
  session.tell('Network.emulateNetworkConditions', OFFLINE)
  session.tell('Runtime.runIfWaitingForDebugger')
  session.session().tell('Target.closeTarget', { targetId })
}

/** The display knows the window by it too. Nobody else may guess it, and wait in its place. */
function newMark(): string {
  return `window-${randomUUID()}`
}
