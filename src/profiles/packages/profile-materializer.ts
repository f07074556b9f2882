/*
 * Runs pnpm in a child process to install a profile's packages by its lockfile, within limits on
 * time and output. materializeProfile checks its options, starts the child and turns its end into
 * a result or a ProfileMaterializationError. Two callers decide when that is needed:
 * materializeMovedProfile installs if the recorded store isn't where the profile now lies and lets
 * errors through, while installRestoredPackages needs a lockfile and turns errors into a log entry
 * and false.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { proxyEnvironmentForChild } from '@kestrove-ai/kvr-http-proxy'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { outputTail } from '../../common/diagnostic-tail.ts'
import { messageOf } from '../../common/message-of.ts'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'
import type { Spawn } from '../../common/watched-process.ts'
import { runToEnd } from '../../common/watched-process.ts'
import { adoptMovedPackages, parsePackageState } from './moved-packages.ts'
import { FROZEN_INSTALL } from './pnpm-commands.ts'
import type { PnpmEnvironmentOptions } from './pnpm-environment.ts'
import { pnpmEnvironment } from './pnpm-environment.ts'

const APP = 'kvr-plugin-desktop'

interface Logger {
  error(text: string): void
}

export interface ProfileMaterializationOptions extends PnpmEnvironmentOptions {
  profileDir: string
  appExecutable: string
  pnpmBinPath: string
  clearEnvironmentPath: string
  /**
   * In milliseconds; must be finite and above zero.
   */
  timeoutMs?: number
  /** Holds for each of the two streams. */
  maxOutputBytes?: number
  /**
   * Aborted before the start, it rejects with its own reason; aborted later, it gives a
   * ProfileMaterializationError with the output so far.
   */
  signal?: AbortSignal
  spawn?: Spawn
}

export interface ProfileMaterializationResult {
  argv: string[]
  cwd: string
  /**
   * Null when a signal ended the child, which the next field then names.
   */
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

const DEFAULT_TIMEOUT_MS = 120_000
const DEFAULT_MAX_OUTPUT_BYTES = 256 * 1024
/**
 * Limits what each stream adds to an error message; the result keeps the longer text.
 */
const MAX_TAIL = 1000

/** Installs again what a profile that came from elsewhere had, before anything else meets its packages. */
export async function materializeMovedProfile(options: ProfileMaterializationOptions): Promise<void> {
  adoptMovedPackages(options.profileDir)
  if (await hasMovedProfileVirtualStore(options.profileDir)) await materializeProfile(options)
}

export async function hasMovedProfileVirtualStore(profileDir: string): Promise<boolean> {
  let metadata: string
  try {
    metadata = await readFile(path.join(profileDir, 'node_modules', '.modules.yaml'), 'utf8')
  } catch (error) {
    // Without this file there is no recorded store that could have moved. Other read errors are
    // thrown, so that an unreadable profile doesn't pass for one in order.
    if (isMissing(error)) return false
    throw error
  }
  const document = parsePackageState(metadata)
  return isRecord(document) && isMovedProfileVirtualStore(profileDir, document.virtualStoreDir)
}

/** pnpm keeps the place of its store absolutely on Windows, so a moved profile still points to the old one. */
export function isMovedProfileVirtualStore(
  profileDir: string,
  stored: unknown,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (typeof stored !== 'string') return false
  // The path rules follow the argument and not the running system; the Windows ones compare
  // without regard to case.
  const { join, relative, resolve } = platform === 'win32' ? path.win32 : path.posix
  const modules = join(profileDir, 'node_modules')
  // An absolute value stands as it is, and a relative one starts at node_modules. For a profile at
  // /p, ".pnpm" gives /p/node_modules/.pnpm on both sides, so the difference is empty. A stored
  // /old/node_modules/.pnpm gives "../../../old/node_modules/.pnpm", which means moved.
  return relative(join(modules, '.pnpm'), resolve(modules, stored)) !== ''
}

/** Brings the installed packages of a profile in line with its lockfile. */
export async function materializeProfile(
  options: ProfileMaterializationOptions,
): Promise<ProfileMaterializationResult> {
  const { profileDir, timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES, signal } = options
  assertOptions(options, timeoutMs, maxOutputBytes)
  signal?.throwIfAborted()

  const { appExecutable, clearEnvironmentPath, pnpmBinPath } = options
  const preloader = pathToFileURL(clearEnvironmentPath).href
  // Node's own option has to come before the script; whatever follows the script goes to pnpm.
  const args = ['--import', preloader, pnpmBinPath, ...FROZEN_INSTALL]
  // Later entries of env win, so the settings for pnpm replace inherited ones of the same name. A
  // run that fails or is stopped comes back as a value here, with the cause in "stopped".
  const { stopped, ...end } = await runToEnd(appExecutable, args, {
    cwd: profileDir,
    env: {
      ...process.env,
      ...proxyEnvironmentForChild(),
      ...pnpmEnvironment(options),
      // Somebody waits for a window. Without a network it would try again for minutes.
      pnpm_config_fetch_retry_mintimeout: '1000',
      pnpm_config_fetch_retry_maxtimeout: '2000',
    },
    timeoutMs,
    maxOutputBytes,
    signal,
    spawn: options.spawn,
  })
  const result = { argv: [appExecutable, ...args], cwd: profileDir, ...end }
  // An Error, for instance from a program that can't be started, keeps its own message.
  if (stopped instanceof Error) throw new ProfileMaterializationError(stopped.message, result)
  // The key "none" stands for a run that ended by itself. Code 0 gives false and so no problem;
  // code 1 gives a text, and so does a kill from outside, where the code is null.
  const problem = {
    timeout: `timed out after ${timeoutMs}ms`,
    output: `output exceeded ${maxOutputBytes} bytes`,
    abort: 'was aborted',
    unreadable: 'subprocess did not expose piped output',
    none: end.exitCode !== 0 && `exited unsuccessfully (code ${end.exitCode}, signal ${end.signal})`,
  }[stopped ?? 'none']
  if (!problem) return result
  // pnpm tells its errors on the standard output, and Node its own on the other one.
  const ends = [end.stderr, end.stdout].map((text) => outputTail(text, MAX_TAIL))
  // Empty streams are dropped, so a silent failure is one line, while "err" and "out" make it
  // three.
  throw new ProfileMaterializationError([`profile materializer ${problem}`, ...ends].filter(Boolean).join('\n'), result)
}

function assertOptions(options: ProfileMaterializationOptions, timeoutMs: number, maxOutputBytes: number): void {
  // The keys are the words that appear in the message, and their order decides which bad path is
  // reported.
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
  // The version becomes an environment variable of the child, and such a value can't contain NUL.
  if (!options.runtimeVersion || options.runtimeVersion.includes('\0')) {
    refuse('runtime version must not be empty or contain NUL')
  }
  for (const [label, value] of Object.entries({ timeout: timeoutMs, 'maximum output': maxOutputBytes })) {
    // The test for finite numbers catches NaN, which no comparison would, and Infinity.
    if (!Number.isFinite(value) || value <= 0) refuse(`${label} must be positive`)
  }
}

function refuse(problem: string): never {
  throw new ProfileMaterializationError(`profile materializer ${problem}`)
}

/** A restored profile names its earlier packages again, but others may still be in their place. */
export async function installRestoredPackages(
  installation: ProfileMaterializationOptions,
  logger: Logger,
): Promise<boolean> {
  try {
    // A profile without one had nothing installed, and pnpm refuses it.
    if (existsSync(path.join(installation.profileDir, 'pnpm-lock.yaml'))) await materializeProfile(installation)
    // Also reached when there is no lockfile and nothing was run.
    return true
  } catch (error) {
    logger.error(`${APP}: restored profile dependency synchronization failed: ${messageOf(error)}`)
    return false
  }
}
