import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, statfsSync, writeFileSync } from 'node:fs'
import { readlink, rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { ExitReason } from '../contract.ts'
import type { NativeWindow } from '../x11/windows.ts'
import { findChromium } from './find.ts'
import type { ProtocolSession } from './protocol.ts'
import { connect } from './protocol.ts'

/** A page that shows nothing yet. */
export interface OpenedPage {
  targetId: string
  session: ProtocolSession
}

export interface OpenedWindow extends OpenedPage {
  /** Absent where windows can't be reached through the display itself. */
  native: NativeWindow | undefined
}

export interface Browser extends ProtocolSession {
  headless: boolean
  openWindow(): Promise<OpenedWindow>
  /** A window that stays out of sight, in a storage context of its own when one is named. */
  openUnseen(browserContextId?: string): Promise<OpenedWindow>
  /** Orderly, within a few seconds; what has been stored stays. */
  end(): Promise<void>
}

export interface BrowserOptions {
  name: string
  profile: string
  crashDumps: string
  /** The user had the browser open a page of its own, by its menu for links. It is closed at once. */
  onStranger(url: string): void
  onCrashed(targetId: string, status: string, errorCode: number): void
  /** The browser has noted another address or title for a page. */
  onNoted(targetId: string): void
  onClosed(targetId: string): void
  /** The browser has ended by itself. */
  onGone(reason: ExitReason, exitCode: number): void
}

const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-sync',
  '--disable-features=BackForwardCache,MediaRouter,OptimizationHints,Translate',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  // Windows come and go while the application runs on.
  '--keep-alive-for-test',
  // New windows wait out of sight until they are placed.
  '--window-position=-20000,-20000',
]

const OFFLINE = { offline: true, latency: 0, downloadThroughput: 0, uploadThroughput: 0 }

const END_TIMEOUT_MS = 3000
const ADOPTION_TIMEOUT_MS = 2000

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const program = findChromium()
  const display = process.platform === 'linux' ? process.env.DISPLAY : undefined
  const headless = process.platform === 'linux' && !display && !process.env.WAYLAND_DISPLAY
  if (headless) process.stderr.write('No display: windows are kept in memory only.\n')
  const windows = display
    ? import('../x11/windows.ts').then(({ nativeWindows }) => nativeWindows(display)).catch(() => undefined)
    : undefined

  await prepareProfile(options.profile)
  // A second call must repeat what decides how the first one's windows look.
  const shared = [
    `--user-data-dir=${options.profile}`,
    `--class=${options.name}`,
    ...(display ? ['--ozone-platform=x11'] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const firstMark = newMark()
  const child = spawn(
    program,
    [
      ...SWITCHES,
      ...shared,
      ...(headless ? ['--headless'] : []),
      ...memorySwitches(),
      `--app=${markedPage(firstMark)}`,
    ],
    {
      // A terminal's interrupt is for the application, which ends its browser in order.
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'ignore', process.env.KVR_CHROMIUM_LOG ? 'inherit' : 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, BREAKPAD_DUMP_LOCATION: options.crashDumps },
    },
  )
  const exited = new Promise<void>((resolve) => {
    child.once('exit', () => resolve())
    child.once('error', () => resolve())
  })
  let ending = false
  const expected = new Map<string, (page: OpenedPage) => void>()
  /** The window is looked for on the display by the title of its empty page. */
  const expectWindow = async (mark: string): Promise<OpenedWindow> => {
    const page = new Promise<OpenedPage>((resolve) => expected.set(mark, resolve))
    const display = await windows
    const native = display ? Promise.race([display.adopt(mark), giveUp(ADOPTION_TIMEOUT_MS)]) : undefined
    const { session, targetId } = await page
    await showsTitle(session, mark)
    return { session, targetId, native: await native }
  }
  const protocol = connect(child.stdio[3] as Writable, child.stdio[4] as Readable, async () => {
    await exited
    if (!ending) options.onGone(...exitOf(child))
  })

  const known = new Set<string>()
  protocol.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    // A second session of a page that is ours.
    if (known.has(targetInfo.targetId)) return
    known.add(targetInfo.targetId)
    const mark = [...expected.keys()].find((mark) => targetInfo.url.includes(mark))
    if (mark) {
      expected.get(mark)!({ targetId: targetInfo.targetId, session: protocol.session(sessionId) })
      expected.delete(mark)
      return
    }
    // What a page opens, it has announced itself.
    if (!targetInfo.openerId && targetInfo.url) options.onStranger(targetInfo.url)
    // It may share its process with the page that opened it, which stands still until it goes on. Nothing is sent.
    const session = protocol.session(sessionId)
    session.tell('Network.enable')
    session.tell('Network.emulateNetworkConditions', OFFLINE)
    session.tell('Runtime.runIfWaitingForDebugger')
    protocol.tell('Target.closeTarget', { targetId: targetInfo.targetId })
  })
  protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
    options.onCrashed(targetId, status, errorCode),
  )

  let spare: Promise<OpenedWindow> | undefined = expectWindow(firstMark)
  spare.catch(() => undefined)
  protocol.on('Target.targetInfoChanged', ({ targetInfo }) => options.onNoted(targetInfo.targetId))
  protocol.on('Target.targetDestroyed', ({ targetId }) => {
    known.delete(targetId)
    options.onClosed(targetId)
  })
  const filter = [{ type: 'page' }]
  await Promise.all([
    protocol.send('Target.setDiscoverTargets', { discover: true, filter }),
    protocol.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }),
  ]).catch((error) => {
    throw child.exitCode === null ? error : new Error(`Chromium ended at once, with code ${child.exitCode}: ${program}`)
  })

  return {
    ...protocol,
    headless,
    openWindow: async () => {
      const first = spare
      spare = undefined
      if (first) return await first
      const mark = newMark()
      const window = expectWindow(mark)
      if (headless) await protocol.send('Target.createTarget', { url: markedPage(mark), newWindow: true })
      else await run(program, [...shared, `--app=${markedPage(mark)}`])
      return await window
    },
    openUnseen: async (browserContextId) => {
      const mark = newMark()
      const window = expectWindow(mark)
      const place = { newWindow: true, background: true, focus: false }
      await protocol.send('Target.createTarget', { url: markedPage(mark), browserContextId, ...place })
      return await window
    },
    end: async () => {
      ending = true
      protocol.tell('Browser.close')
      const patience = setTimeout(() => child.kill('SIGKILL'), END_TIMEOUT_MS)
      await exited
      clearTimeout(patience)
    },
  }
}

/** Whatever is loaded into a page before its first document has arrived would be mixed up with that. */
async function showsTitle(session: ProtocolSession, title: string) {
  let loaded = Promise.withResolvers<void>()
  const release = session.on('Page.loadEventFired', () => loaded.resolve())
  await session.send('Page.enable')
  await session.send('Runtime.runIfWaitingForDebugger')
  const expression = `document.readyState === 'complete' && document.title`
  const shown = () => session.send('Runtime.evaluate', { expression }).catch(() => undefined)
  while ((await shown())?.result.value !== title) {
    await loaded.promise
    loaded = Promise.withResolvers()
  }
  release()
}

function giveUp(milliseconds: number): Promise<undefined> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds, undefined).unref())
}

function newMark(): string {
  return `window-${randomUUID()}`
}

function markedPage(mark: string): string {
  return `data:text/html,<title>${mark}</title>`
}

/** Hands a request to the running browser, which ends as soon as the other has taken it. */
function run(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore' })
    child.once('error', reject)
    child.once('exit', (code) => (code ? reject(new Error(`Chromium opened no window (code ${code})`)) : resolve()))
  })
}

/** Shared memory is small in containers, and pages crash when it runs out. */
function memorySwitches(): string[] {
  if (process.platform !== 'linux') return []
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize < 512 * 1024 * 1024 ? ['--disable-dev-shm-usage'] : []
  } catch {
    return ['--disable-dev-shm-usage']
  }
}

/** The browser's own offers to store, fill in or translate have no place in an application's window. */
const PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
}

async function prepareProfile(profile: string) {
  const preferences = path.join(profile, 'Default', 'Preferences')
  if (!existsSync(preferences)) {
    mkdirSync(path.dirname(preferences), { recursive: true, mode: 0o700 })
    writeFileSync(preferences, JSON.stringify(PREFERENCES), { mode: 0o600 })
  }
  await releaseProfile(profile)
}

/**
 * A browser whose application was killed may still be ending, and one that was killed itself leaves a lock
 * which another host name (a new container) would take for a living browser elsewhere.
 */
async function releaseProfile(profile: string) {
  const lock = path.join(profile, 'SingletonLock')
  const deadline = Date.now() + END_TIMEOUT_MS
  while (true) {
    const owner = await readlink(lock).catch(() => undefined)
    if (!owner) return
    const at = owner.lastIndexOf('-')
    if (owner.slice(0, at) !== hostname() || !isRunning(Number(owner.slice(at + 1)))) break
    if (Date.now() > deadline) throw new Error(`Another Chromium uses ${profile}`)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    await rm(path.join(profile, name), { force: true })
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

function exitOf(child: ChildProcess): [ExitReason, number] {
  if (child.signalCode === 'SIGKILL') return ['killed', 9]
  if (child.signalCode) return ['crashed', 1]
  return [child.exitCode === 0 ? 'clean-exit' : 'abnormal-exit', child.exitCode ?? 1]
}
