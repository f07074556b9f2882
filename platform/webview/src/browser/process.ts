import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readlinkSync, statfsSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { ExitReason } from '../contract.ts'
import { findChromium } from './find.ts'

export interface ProcessOptions {
  /** What the desktop calls the application's windows as a group. */
  name: string
  profile: string
  crashDumps: string
  /** Browsers refuse some ports, unless one is named when they start. */
  allowedPort: number | undefined
}

export interface BrowserProcess {
  input: Writable
  output: Readable
  headless: boolean
  /** Has the running browser open a window without controls. */
  open(address: string): Promise<void>
  /** How it ended: settles whatever the reason was. */
  ended: Promise<{ reason: ExitReason; exitCode: number }>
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
  '--disable-features=BackForwardCache,MediaRouter,OptimizationHints,Translate',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  // Windows come and go while the application runs on. Has no effect without the browser's own extensions.
  '--keep-alive-for-test',
  // New windows wait out of sight until they are placed.
  '--window-position=-20000,-20000',
]

const ANOTHER_BROWSER_MS = 3000

let toldOfNoDisplay = false

/** Starts the installed Chromium with its first window. */
export async function startProcess(options: ProcessOptions, firstAddress: string): Promise<BrowserProcess> {
  const program = findChromium()
  const linux = process.platform === 'linux'
  const headless = linux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  if (headless && !toldOfNoDisplay) process.stderr.write('No display: windows are kept in memory only.\n')
  toldOfNoDisplay = headless
  await prepareProfile(options.profile)

  // Repeated when the running browser is asked for a window, or that one would look different.
  const shared = [
    `--user-data-dir=${options.profile}`,
    `--class=${options.name}`,
    ...(linux && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
    // Chromium's sandbox refuses to work for root, and the other switch keeps it from complaining about that.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const first = [
    ...SWITCHES,
    ...(headless ? ['--headless'] : []),
    ...(linux && sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []),
    ...(options.allowedPort ? [`--explicitly-allowed-ports=${options.allowedPort}`] : []),
  ]
  const env = { ...process.env, BREAKPAD_DUMP_LOCATION: options.crashDumps }
  const child = spawn(program, [...first, ...shared, `--app=${firstAddress}`], {
    // A terminal's interrupt is for the application, which ends its browser in order.
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env,
  })
  return {
    input: child.stdio[3] as Writable,
    output: child.stdio[4] as Readable,
    headless,
    open: (address) => run(program, [...shared, `--app=${address}`], env),
    ended: new Promise((resolve) => {
      child.once('error', () => resolve({ reason: 'launch-failed', exitCode: 1 }))
      child.once('exit', (code, signal) => {
        const reason = signal ? (signal === 'SIGKILL' ? 'killed' : 'crashed') : code ? 'abnormal-exit' : 'clean-exit'
        resolve({ reason, exitCode: code ?? 1 })
      })
    }),
    kill: () => child.kill('SIGKILL'),
  }
}

/** A second call hands its request to the browser that runs, and ends at once. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env, stdio: 'ignore' })
    child.once('error', reject)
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
  const deadline = Date.now() + ANOTHER_BROWSER_MS
  while (true) {
    // Not asynchronous: the browser must be on its way before the application goes on loading itself.
    const owner = linkedText(lock)
    if (!owner) return
    const at = owner.lastIndexOf('-')
    if (owner.slice(0, at) !== hostname() || !isRunning(Number(owner.slice(at + 1)))) break
    if (Date.now() > deadline) throw new Error(`Another Chromium uses ${profile}`)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    await rm(path.join(profile, name), { force: true })
}

function linkedText(link: string): string | undefined {
  try {
    return readlinkSync(link)
  } catch {
    return undefined
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
