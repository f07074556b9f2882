/*
 * Finds Chrome or Edge among the application folders of macOS and starts it through the system's
 * `open` command. A preference must pass checks of its source, name, folder and existence before
 * it becomes a target. The launcher checks name and folder once more, because a target can also
 * reach it from another resolver. Both of its steps refuse to begin once the signal has aborted.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { abortError } from '../../common/unless-aborted.ts'
import type { Spawn } from '../../common/watched-process.ts'
import type {
  BrowserBootstrap,
  BrowserBootstrapLauncher,
  BrowserBootstrapOptions,
  BrowserBootstrapTarget,
} from './browser-bootstrap.ts'
import { createBrowserBootstrap } from './browser-bootstrap.ts'
import { startBrowser } from './start-browser.ts'

type Browser = BrowserBootstrapTarget['browser']

export interface MacBrowserPreference {
  browser: Browser
  appPath: string
  source: BrowserBootstrapTarget['source']
  running?: boolean
}

export interface MacBrowserOptions {
  /**
   * Wins over `defaultTarget`, even if it is refused afterwards.
   */
  configuredTarget?: MacBrowserPreference
  /** When nothing is configured. */
  defaultTarget?: MacBrowserPreference
  homeDir?: string
  pathExists?(folder: string): boolean | Promise<boolean>
}

export interface MacBrowserLauncherOptions extends MacBrowserOptions {
  /** Also shows the browser's page of extensions. */
  openExtensions?: boolean
  spawn?: Spawn
}

export interface MacBrowserBootstrapOptions
  extends MacBrowserLauncherOptions,
    Pick<BrowserBootstrapOptions, 'probe' | 'clock' | 'timeoutMs' | 'pollIntervalMs' | 'onStatus'> {
  platform?: NodeJS.Platform
}

const OPEN_COMMAND = '/usr/bin/open'
export const MAC_APPLICATIONS: Record<Browser, string> = { chrome: 'Google Chrome.app', edge: 'Microsoft Edge.app' }

export function createMacBrowserBootstrap(options: MacBrowserBootstrapOptions): BrowserBootstrap {
  if ((options.platform ?? process.platform) !== 'darwin')
    throw new Error('macOS Tabwright bootstrap requires the darwin platform.')
  const { probe, clock, timeoutMs, pollIntervalMs, onStatus } = options
  // The launcher also resolves the target, from the preferences in the same options.
  const launcher = createMacBrowserBootstrapLauncher(options)
  return createBrowserBootstrap({ probe, clock, timeoutMs, pollIntervalMs, onStatus, launcher })
}

export function createMacBrowserBootstrapLauncher(options: MacBrowserLauncherOptions = {}): BrowserBootstrapLauncher {
  const cancellation = () => abortError('macOS browser bootstrap was cancelled.')
  return {
    async resolveTarget(signal) {
      if (signal?.aborted) throw cancellation()
      return await resolveMacBrowserTarget(options)
    },
    async launch({ executablePath }, signal) {
      if (signal?.aborted) throw cancellation()
      const browser = macBrowserOf(executablePath)
      if (!browser || !isTrustedMacBrowserPath(executablePath, browser, process.env.HOME ?? ''))
        throw new Error('The macOS Tabwright target is not a trusted Chrome or Edge application.')
      // The bundle's path and the address are separate arguments; `open` hands the address to the
      // application named after `-a`.
      const args = ['-a', executablePath, ...(options.openExtensions ? ['chrome://extensions/'] : [])]
      const failure = 'Could not start macOS browser launcher.'
      await startBrowser(OPEN_COMMAND, args, { signal, spawn: options.spawn, cancellation, failure })
    },
  }
}

/** Only what the user or the system has chosen, where applications are installed. */
export async function resolveMacBrowserTarget(options: MacBrowserOptions): Promise<BrowserBootstrapTarget | undefined> {
  const { homeDir = process.env.HOME ?? '', pathExists = isFolder } = options
  // There is no second try: a configured browser that is missing yields nothing, and the default
  // isn't looked at.
  const preference = options.configuredTarget ?? options.defaultTarget
  if (!preference) return undefined
  const { browser, appPath, source, running } = preference
  if (source !== 'configured' && source !== 'default') return undefined
  // The path is judged first, so the disk is asked only about bundles in the accepted folders.
  if (!isTrustedMacBrowserPath(appPath, browser, homeDir) || !(await pathExists(appPath))) return undefined
  return { id: appPath, browser, executablePath: appPath, source, ...(running !== undefined && { running }) }
}

/** An application that lies elsewhere may be anybody's. */
export function isTrustedMacBrowserPath(appPath: string, browser: Browser, homeDir: string): boolean {
  if (!appPath || appPath.includes('\0') || !path.posix.isAbsolute(appPath)) return false
  // The name must match to the letter, so `google chrome.app` is refused.
  if (path.posix.basename(appPath) !== MAC_APPLICATIONS[browser]) return false
  const folders = [
    '/Applications',
    '/System/Applications',
    ...(homeDir ? [path.posix.join(homeDir, 'Applications')] : []),
  ]
  // The bundle must lie directly in one of the folders. Normalizing comes first, so
  // `/Applications/../tmp/Google Chrome.app` counts as lying in `/tmp` and is refused, as is a
  // bundle in `/Applications/Utilities`.
  return folders.includes(path.posix.dirname(path.posix.normalize(appPath)))
}

/**
 * Goes by the last part of the path alone; the folder is left to `isTrustedMacBrowserPath`.
 */
export function macBrowserOf(appPath: string): Browser | undefined {
  const name = path.posix.basename(appPath)
  return (['chrome', 'edge'] as const).find((browser) => MAC_APPLICATIONS[browser] === name)
}

/**
 * A bundle is a folder, so a plain file of that name doesn't count, and neither does a path that
 * `stat` fails on.
 */
async function isFolder(folder: string): Promise<boolean> {
  return await stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  )
}
