import { spawn } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statfsSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { ExitReason } from '../contract.ts'
import { preferredLanguages } from '../languages.ts'
import { browserEnvironment } from './environment.ts'
import { findChromium } from './find.ts'
import { proxySwitches } from './proxy.ts'

export interface ProcessOptions {
  /** What the desktop calls the application's windows as a group. */
  name: string
  profile: string
  crashDumps: string
  /** Browsers refuse some ports, unless one is named when they start. */
  allowedPort: number | undefined
  /** Sites on this machine, told apart by nothing but their ports, don't get each other's cookies. */
  portsKeepCookies: boolean
}

export interface BrowserProcess {
  program: string
  input: Writable
  output: Readable
  headless: boolean
  /** Nobody has used its profile before. */
  isNew: boolean
  /** Has the running browser open a window without controls. */
  open(address: string): Promise<void>
  /** How it ended: settles whatever the reason was. */
  ended: Promise<{ reason: ExitReason; exitCode: number }>
  /** Whether it has read anything from a disk since it was asked last. */
  hasRead(): boolean
  /** What it complained of last, after its end. */
  lastWords(): Promise<string>
  kill(): void
}

const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-sync',
  // Out of sight for a minute, a page would get only one timer a minute: too few looks to tell whose build has ended.
  '--disable-features=BackForwardCache,IntensiveWakeUpThrottling,MediaRouter,NetworkTimeServiceQuerying,OptimizationHints,Translate',
  // It would still ask its maker for updates of its parts and for accounts.
  '--component-updater=url-source=http://127.0.0.1:9/',
  // Named directly, the address would bring a bar that warns the user.
  '--gaia-config-contents={"urls":{"gaia_url":{"url":"http://127.0.0.1:9/"}}}',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--hide-crash-restore-bubble',
  // A full disk would bring up box after box about settings that nobody here has made.
  '--noerrdialogs',
  // A page that starts would run out of the usual room several times, and clean up each time. More than this costs
  // memory in every page, and no start is quicker for it.
  '--js-flags=--min-semi-space-size=4',
  '--password-store=basic',
  '--use-mock-keychain',
  // New windows wait out of sight until they are placed.
  '--window-position=-20000,-20000',
]

const ANOTHER_BROWSER_MS = 3000
const LAST_WORDS_MS = 50
const REFRESH_MS = 60 * 60 * 1000

let toldOfNoDisplay = false

export function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

/** Starts the installed Chromium with its first window. */
export async function startProcess(options: ProcessOptions, firstAddress: string): Promise<BrowserProcess> {
  const program = findChromium()
  const linux = process.platform === 'linux'
  const headless = !hasDisplay()
  if (headless && !toldOfNoDisplay) process.stderr.write('No display: windows are kept in memory only.\n')
  toldOfNoDisplay = headless
  const isNew = !existsSync(options.profile)
  await prepareProfile(options.profile)

  // Repeated when the running browser is asked for a window, or that one would look different.
  const shared = [
    `--user-data-dir=${options.profile}`,
    `--class=${options.name}`,
    ...(linux && !headless ? [`--ozone-platform=${process.env.DISPLAY ? 'x11' : 'wayland'}`] : []),
    // Chromium's sandbox refuses to work for root, and the other switch keeps it from complaining about that.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const features = [
    // A field for a time is written as in its page's language, not as in that of the system.
    'LangAttributeAwareFormControlUI',
    // A page can keep a site inside it from taking the keyboard.
    'BlockingFocusWithoutUserActivation',
  ]
  if (options.portsKeepCookies) features.push('EnablePortBoundCookies')
  const first = [
    ...SWITCHES,
    ...proxySwitches(process.env, process.platform),
    // The screen in memory would be too small for most windows.
    ...(headless ? ['--headless', '--screen-info={1920x1080}'] : []),
    // Of its own accord it speaks only what it has been installed with, which on most distributions is English.
    ...(linux ? [`--accept-lang=${preferredLanguages().join()}`] : []),
    ...(linux && sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []),
    `--enable-features=${features.join()}`,
    ...(options.allowedPort ? [`--explicitly-allowed-ports=${options.allowedPort}`] : []),
  ]
  const env = { ...browserEnvironment(process.env, process.platform), BREAKPAD_DUMP_LOCATION: options.crashDumps }
  const child = spawn(program, [...first, ...shared, `--app=${firstAddress}`], {
    // A terminal's interrupt is for the application, which ends its browser in order.
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env,
  })
  let words = ''
  child.stderr!.on('data', (data) => {
    words = /:FATAL:[^\]]*\] (.+)/.exec(String(data))?.[1] ?? words
  })
  const over = new AbortController()
  const refreshing = setInterval(() => keepReachable(options.profile), REFRESH_MS).unref()
  let read = 0
  const kill = () => {
    try {
      // With whatever it has started, which would keep its pipes open.
      process.kill(process.platform === 'win32' ? child.pid! : -child.pid!, 'SIGKILL')
    } catch {
      // It has ended meanwhile.
    }
  }
  return {
    program,
    input: child.stdio[3] as Writable,
    output: child.stdio[4] as Readable,
    headless,
    isNew,
    open: async (address) => {
      if (!keepReachable(options.profile)) {
        // No window would open any more. Another browser takes its place.
        kill()
        throw new Error('The socket of Chromium was removed from the temporary folder')
      }
      await run(program, [...shared, `--app=${address}`], env, over.signal)
    },
    ended: new Promise((resolve) => {
      const end = (reason: ExitReason, exitCode: number) => {
        over.abort()
        clearInterval(refreshing)
        tidyPreferences(options.profile)
        resolve({ reason, exitCode })
      }
      child.once('error', () => end('launch-failed', 1))
      child.once('exit', (code, signal) => {
        const reason = signal ? (signal === 'SIGKILL' ? 'killed' : 'crashed') : code ? 'abnormal-exit' : 'clean-exit'
        end(reason, code ?? 1)
      })
    }),
    hasRead: () => {
      const before = read
      read = bytesRead(child.pid)
      return read > before
    },
    // They may still be on their way when it has ended.
    lastWords: () => new Promise((resolve) => setTimeout(() => resolve(words), LAST_WORDS_MS)),
    kill,
  }
}

/** From a slow disk a browser takes minutes to load. Elsewhere than on Linux nobody tells. */
function bytesRead(pid: number | undefined): number {
  try {
    return Number(/^read_bytes: (\d+)/m.exec(readFileSync(`/proc/${pid}/io`, 'utf8'))?.[1])
  } catch {
    return 0
  }
}

/** A second call hands its request to the browser that runs, and ends at once. Without that one it would itself go on as one. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env, stdio: 'ignore', signal })
    // Whoever waits for the window hears why the browser has ended.
    child.once('error', (error) => signal.aborted || reject(error))
    child.once('exit', (code) => (code ? reject(new Error(`Chromium opened no window (code ${code})`)) : resolve()))
  })
}

/** Pages crash when it runs out, as it does in containers. */
function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize < 512 * 1024 * 1024
  } catch {
    return true
  }
}

/** The browser's own offers to store and fill in have no place in an application's window. */
const PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  download_bubble: { partial_view_enabled: false },
  // It would ask the user's proxy for servers ahead of time, also for those whose pages come from the application.
  net: { network_prediction_options: 2 },
  profile: { password_manager_enabled: false },
  // Its offer would take the keyboard from a dialog that speaks another language than the browser.
  translate: { enabled: false },
}

const preferencesOf = (profile: string) => path.join(profile, 'Default', 'Preferences')

async function prepareProfile(profile: string) {
  const preferences = preferencesOf(profile)
  if (!existsSync(preferences)) {
    mkdirSync(path.dirname(preferences), { recursive: true, mode: 0o700 })
    try {
      writeFileSync(preferences, JSON.stringify(PREFERENCES), { mode: 0o600 })
    } catch {
      // The browser has its own, and runs on a full disk too.
    }
  }
  await releaseProfile(profile)
}

/**
 * The browser remembers a place for each window that it has ever opened, although it never sees one twice. Profiles of
 * earlier versions still let it offer translations, and ask for servers ahead of time.
 */
function tidyPreferences(profile: string) {
  const file = preferencesOf(profile)
  try {
    const preferences = JSON.parse(readFileSync(file, 'utf8'))
    delete preferences.browser.app_window_placement
    preferences.translate = PREFERENCES.translate
    preferences.net = { ...preferences.net, ...PREFERENCES.net }
    writeFileSync(`${file}.new`, JSON.stringify(preferences), { mode: 0o600 })
    renameSync(`${file}.new`, file)
  } catch {
    // It goes on with what it has.
  }
}

/**
 * A browser whose application was killed may still be ending, and one that was killed itself leaves a lock.
 * That names a host and a process, which in a new container, or after the machine has crashed, are not the
 * ones that it meant; so the browser's own socket tells whether it lives.
 */
async function releaseProfile(profile: string) {
  const links = ['SingletonSocket', 'SingletonCookie', 'SingletonLock'].map((name) => path.join(profile, name))
  // Not asynchronous: the browser must be on its way before the application goes on loading itself.
  const [address, ...others] = links.map(linkedText)
  const deadline = Date.now() + ANOTHER_BROWSER_MS
  while (address && (await someoneListens(address))) {
    if (Date.now() > deadline) throw new Error(`Another Chromium uses ${profile}`)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  if (address || others.some(Boolean)) for (const link of links) rmSync(link, { force: true })
}

/**
 * Systems clear away what has lain in the temporary folder for days. A second call finds the running browser by two
 * files there, and without them it would itself go on as one, with the same profile. Answers whether it finds it.
 */
function keepReachable(profile: string): boolean {
  const socket = linkedText(path.join(profile, 'SingletonSocket'))
  const cookie = linkedText(path.join(profile, 'SingletonCookie'))
  // Windows has no such files.
  if (!socket || !cookie) return true
  if (!isOurs(socket)) return false
  const twin = path.join(path.dirname(socket), 'SingletonCookie')
  const now = new Date()
  try {
    lutimesSync(socket, now, now)
    if (!linkedText(twin)) symlinkSync(cookie, twin)
    lutimesSync(twin, now, now)
  } catch {
    return existsSync(socket)
  }
  return true
}

function linkedText(link: string): string | undefined {
  try {
    return readlinkSync(link)
  } catch {
    return undefined
  }
}

async function someoneListens(address: string): Promise<boolean> {
  if (!isOurs(address)) return false
  return await new Promise((resolve) => {
    const connection = net.connect(address)
    connection.once('error', () => resolve(false))
    connection.once('connect', () => {
      connection.destroy()
      resolve(true)
    })
  })
}

/** In a folder that anybody may write to: whoever else on this machine has taken the name there does not count. */
function isOurs(address: string): boolean {
  return lstatSync(path.dirname(address), { throwIfNoEntry: false })?.uid === process.getuid?.()
}
