/*
 * Runs pnpm in a child process to install a profile's packages exactly as its lockfile says, and
 * can first find out whether the profile was moved. The options are checked before anything
 * starts. After that, a timeout, an abort, too much output or a process error all go through one
 * `stop` function, which keeps the first cause and ends the process tree. The result is put
 * together once the child has closed, and any cause or unsuccessful exit is thrown together with
 * it.
 */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { proxyEnvironmentForChild } from '@kestrove-ai/kvr-http-proxy'
import { parse } from 'yaml'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { isRecord } from '../common/records.ts'
import { isMissing } from '../common/regular-file.ts'
import { type PnpmEnvironmentOptions, pnpmEnvironment } from './pnpm-environment.ts'

export interface ProfileMaterializationOptions extends PnpmEnvironmentOptions {
  profileDir: string
  appExecutable: string
  pnpmBinPath: string
  clearEnvironmentPath: string
  timeoutMs?: number
  /** Holds for each of the two streams. */
  maxOutputBytes?: number
  signal?: AbortSignal
  spawn?: (command: string, args: string[], options: SpawnOptions) => ChildProcess
}

/**
 * The exit code is null when a signal ended the child; `signal` then names it.
 */
export interface ProfileMaterializationResult {
  argv: string[]
  cwd: string
  exitCode: number | null
  signal: NodeJS.Signals | null
  stdout: string
  stderr: string
}

export class ProfileMaterializationError extends Error {
  override readonly name = 'ProfileMaterializationError'
  /** There once the child was started and has closed. */
  readonly result?: ProfileMaterializationResult

  constructor(message: string, result?: ProfileMaterializationResult) {
    super(message)
    this.result = result
  }
}

/**
 * Two minutes, for the whole run of the child.
 */
const DEFAULT_TIMEOUT_MS = 120_000
const DEFAULT_MAX_OUTPUT_BYTES = 256 * 1024
/**
 * How long the processes have to end by themselves after SIGTERM before SIGKILL follows.
 */
const TERMINATION_GRACE_MS = 3000

/** Installs again what a profile that came from elsewhere had, before anything else meets its packages. */
export async function materializeMovedProfile(options: ProfileMaterializationOptions): Promise<void> {
  if (await hasMovedProfileVirtualStore(options.profileDir)) await materializeProfile(options)
}

export async function hasMovedProfileVirtualStore(profileDir: string): Promise<boolean> {
  let metadata: string
  try {
    metadata = await readFile(path.join(profileDir, 'node_modules', '.modules.yaml'), 'utf8')
  } catch (error) {
    // Without pnpm's metadata there is no installation that could point to an old place. Other
    // read errors are passed on, so an unreadable profile is not taken for an unmoved one.
    if (isMissing(error)) return false
    throw error
  }
  const document: unknown = parse(metadata)
  return isRecord(document) && isMovedProfileVirtualStore(profileDir, document.virtualStoreDir)
}

/** pnpm keeps the place of its store absolutely on Windows, so a moved profile still points to the old one. */
export function isMovedProfileVirtualStore(
  profileDir: string,
  stored: unknown,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (typeof stored !== 'string') return false
  // Chosen by the argument and not by the running system, so Windows paths can be judged anywhere.
  const { join, relative, resolve } = platform === 'win32' ? path.win32 : path.posix
  const modules = join(profileDir, 'node_modules')
  // A relative entry is resolved against the present `node_modules`. For a profile in `/b`,
  // `.pnpm` resolves to the expected folder, the difference is empty and the answer is false;
  // `/a/node_modules/.pnpm` leaves a difference and gives true.
  return relative(join(modules, '.pnpm'), resolve(modules, stored)) !== ''
}

/** Brings the installed packages of a profile in line with its lockfile. */
export async function materializeProfile(
  options: ProfileMaterializationOptions,
): Promise<ProfileMaterializationResult> {
  const { profileDir, timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES, signal } = options
  assertOptions(options, timeoutMs, maxOutputBytes)
  // An abort that came earlier throws the signal's own reason, and no child is started.
  signal?.throwIfAborted()

  const { appExecutable, clearEnvironmentPath, pnpmBinPath } = options
  // Node's `--import` takes a URL or module specifier, and a Windows path with a drive letter
  // would be misread as a URL.
  const preloader = pathToFileURL(clearEnvironmentPath).href
  // With a frozen lockfile pnpm fails when the lockfile does not fit the manifest, instead of
  // rewriting it.
  const args = ['--import', preloader, pnpmBinPath, 'install', '--frozen-lockfile']
  // Outside Windows the child leads a process group of its own, which `signalTree` needs to reach
  // pnpm's children. In the environment the later spreads win, so pnpm's settings override
  // inherited ones.
  const child = (options.spawn ?? spawn)(appExecutable, args, {
    cwd: profileDir,
    env: { ...process.env, ...proxyEnvironmentForChild(), ...pnpmEnvironment(options) },
    shell: false,
    windowsHide: true,
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'pipe', 'pipe'],
  })

  let cause: string | undefined
  let killTimer: NodeJS.Timeout | undefined
  const stop = (reason: string) => {
    // The first cause stays: when a timeout is followed by too much output, the error still names
    // the timeout, and no second kill timer starts.
    if (cause !== undefined) return
    cause = reason
    signalTree(child, 'SIGTERM')
    killTimer = setTimeout(() => signalTree(child, 'SIGKILL'), TERMINATION_GRACE_MS).unref()
  }
  // Without a listener, Node would throw this event as an uncaught error.
  child.on('error', (error) => stop(error.message))
  // Waits for `close` and not `exit`, because output may still arrive after the process itself has
  // ended.
  const closed = new Promise<Pick<ProfileMaterializationResult, 'exitCode' | 'signal'>>((resolve) => {
    child.once('close', (exitCode, endSignal) => {
      clearTimeout(killTimer)
      resolve({ exitCode, signal: endSignal })
    })
  })
  // Possible when a caller's `spawn` ignores the requested pipes. This error has no result, as the
  // child's end is not awaited.
  if (!child.stdout || !child.stderr) {
    const message = 'profile materializer subprocess did not expose piped output'
    stop(message)
    throw new ProfileMaterializationError(message)
  }

  const tooLong = () => stop(`profile materializer output exceeded ${maxOutputBytes} bytes`)
  const stdout = collect(child.stdout, maxOutputBytes, tooLong)
  const stderr = collect(child.stderr, maxOutputBytes, tooLong)
  const timeout = setTimeout(() => stop(`profile materializer timed out after ${timeoutMs}ms`), timeoutMs).unref()
  const abort = () => stop('profile materializer was aborted')
  signal?.addEventListener('abort', abort)
  const end = await closed
  clearTimeout(timeout)
  // The caller's signal may outlive this run and should not hold on to a finished child.
  signal?.removeEventListener('abort', abort)

  const result = { argv: [appExecutable, ...args], cwd: profileDir, ...end, stdout: stdout(), stderr: stderr() }
  // A null code counts as unsuccessful too. A child that was stopped is an error even if it exits
  // with 0, because its cause is already set.
  if (cause === undefined && end.exitCode !== 0) {
    cause = `profile materializer exited unsuccessfully (code=${end.exitCode}, signal=${end.signal})`
  }
  if (cause !== undefined) throw new ProfileMaterializationError(cause, result)
  return result
}

function assertOptions(options: ProfileMaterializationOptions, timeoutMs: number, maxOutputBytes: number): void {
  const paths = {
    'application executable': options.appExecutable,
    'environment preloader': options.clearEnvironmentPath,
    'pnpm entry': options.pnpmBinPath,
    'Node command directory': options.nodeBinDir,
    'Node command': options.nodeShimPath,
    'Vantrel home': options.homeDir,
    'profile directory': options.profileDir,
  }
  for (const [label, value] of Object.entries(paths)) {
    if (!isAbsolutePath(value)) refuse(`${label} must be an absolute path without NUL`)
  }
  if (!options.runtimeVersion || options.runtimeVersion.includes('\0')) {
    refuse('runtime version must not be empty or contain NUL')
  }
  for (const [label, value] of Object.entries({ timeout: timeoutMs, 'maximum output': maxOutputBytes })) {
    // The finite check also turns away NaN, which would pass the comparison with zero.
    if (!Number.isFinite(value) || value <= 0) refuse(`${label} must be positive`)
  }
}

function refuse(problem: string): never {
  throw new ProfileMaterializationError(`profile materializer ${problem}`)
}

/** The answer reads what came so far; from the first chunk over the limit on, nothing is kept. */
function collect(stream: Readable, limit: number, tooLong: () => void): () => string {
  const chunks: Buffer[] = []
  let size = 0
  stream.on('data', (chunk: Buffer) => {
    // Dropped chunks count as well, so the size never falls back under the limit. With a limit of
    // 10 and chunks of 6, 5 and 2 bytes, just the first 6 are kept.
    size += chunk.length
    if (size > limit) tooLong()
    else chunks.push(chunk)
  })
  // Decoded after joining, so a character split between two chunks comes out whole.
  return () => Buffer.concat(chunks).toString('utf8')
}

/** pnpm starts programs of its own, which must end with it. */
function signalTree(child: ChildProcess, signal: NodeJS.Signals): void {
  // A negative id addresses the whole group. There is no id when the child could not be started.
  if (process.platform !== 'win32' && child.pid !== undefined) {
    try {
      process.kill(-child.pid, signal)
      return
    } catch {
      // The group is gone, or was never made.
    }
  }
  // On Windows, or when the group cannot be signalled, this reaches just the child itself.
  try {
    child.kill(signal)
  } catch {
    // Nothing is left to stop.
  }
}
