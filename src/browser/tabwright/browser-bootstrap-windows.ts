/*
 * Turns a configured path or a preferred browser into the path of a Chrome or Edge program that
 * exists, and starts that program directly. Candidates come from the configured path and the
 * environment's variables, and are tried in order until one exists. Names and joins follow
 * `path.win32`, whatever system the code runs on. The launcher checks name and path again before
 * it starts anything, since a target may come from elsewhere.
 */
import { access } from 'node:fs/promises'
import path from 'node:path'
import { abortError } from '../../common/unless-aborted.ts'
import type { Spawn } from '../../common/watched-process.ts'
import type { BrowserBootstrapLauncher, BrowserBootstrapTarget } from './browser-bootstrap.ts'
import { startBrowser } from './start-browser.ts'

type Browser = BrowserBootstrapTarget['browser']

export interface WindowsBrowserOptions {
  /** A program's path, or its name alone, which is looked for on the search path. */
  configuredPath?: string
  /** Looked for where it is usually installed, when no path is configured. */
  preferredBrowser?: Browser
  environment?: NodeJS.ProcessEnv
  exists?(file: string): boolean | Promise<boolean>
  running?: boolean
}

export interface WindowsBrowserLauncherOptions extends WindowsBrowserOptions {
  /** Also shows the browser's page of extensions. */
  openExtensions?: boolean
  spawn?: Spawn
}

const PROGRAMS: Record<Browser, { name: string; installed: string }> = {
  chrome: { name: 'chrome.exe', installed: 'Google\\Chrome\\Application\\chrome.exe' },
  edge: { name: 'msedge.exe', installed: 'Microsoft\\Edge\\Application\\msedge.exe' },
}
/**
 * Tried in this order; the same folder may come up under more than one of these names.
 */
const INSTALL_ROOTS = ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432', 'LOCALAPPDATA']

export function createWindowsBrowserBootstrapLauncher(
  options: WindowsBrowserLauncherOptions = {},
): BrowserBootstrapLauncher {
  const cancellation = () => abortError('Windows browser bootstrap was cancelled.')
  return {
    async resolveTarget(signal) {
      if (signal?.aborted) throw cancellation()
      return await resolveWindowsBrowserTarget(options)
    },
    async launch({ browser, executablePath }, signal) {
      if (signal?.aborted) throw cancellation()
      // The program's name must agree with the target's browser. Whether the file still exists
      // isn't asked again here.
      if (browserOf(executablePath) !== browser || !isAbsoluteWindowsBrowserPath(executablePath))
        throw new Error('The Windows Tabwright target is not a trusted Chrome or Edge executable.')
      const args = options.openExtensions ? ['chrome://extensions/'] : []
      const failure = 'Could not start Windows browser.'
      await startBrowser(executablePath, args, { signal, spawn: options.spawn, cancellation, failure })
    },
  }
}

/** Only what the user or the caller has chosen: nothing is searched for on the disk. */
export async function resolveWindowsBrowserTarget(
  options: WindowsBrowserOptions,
): Promise<BrowserBootstrapTarget | undefined> {
  const { configuredPath, preferredBrowser, environment = process.env, exists = canBeAccessed, running } = options
  const isConfigured = configuredPath !== undefined
  const configured = configuredPath?.trim() ?? ''
  // A configured path speaks for itself, and the preference is ignored. A path with another
  // program's name, or a blank one, ends the search here instead of turning to the preferred
  // browser.
  const browser = isConfigured ? browserOf(configured) : preferredBrowser
  if (!browser) return undefined
  const candidates = isConfigured
    ? configuredCandidates(configured, browser, environment)
    : [...installedCandidates(browser, environment), ...searchedCandidates(browser, environment)]

  // `ProgramFiles` and `ProgramW6432` often name the same folder. Normalized and in lower case,
  // their candidates are equal, so the disk is asked once.
  const seen = new Set<string>()
  for (const candidate of candidates.map((file) => path.win32.normalize(file))) {
    if (seen.has(candidate.toLowerCase())) continue
    seen.add(candidate.toLowerCase())
    // Awaited one by one, so that the first existing file in the given order wins: installed
    // places before the search path.
    if (!(await exists(candidate))) continue
    return {
      id: candidate,
      browser,
      executablePath: candidate,
      source: isConfigured ? 'configured' : 'default',
      ...(running !== undefined && { running }),
    }
  }
  return undefined
}

/** A path that only Windows takes for a whole one. */
export function isAbsoluteWindowsBrowserPath(file: string): boolean {
  // `C:\Apps\chrome.exe` passes. `/apps/chrome.exe` is absolute by both sets of rules and fails;
  // `C:chrome.exe` fails because it depends on the drive's current folder.
  return path.win32.isAbsolute(file) && !path.posix.isAbsolute(file)
}

function browserOf(file: string): Browser | undefined {
  // In lower case, since Windows usually takes `Chrome.EXE` and `chrome.exe` for the same file.
  const name = path.win32.basename(file).toLowerCase()
  return (['chrome', 'edge'] as const).find((browser) => PROGRAMS[browser].name === name)
}

function configuredCandidates(configured: string, browser: Browser, environment: NodeJS.ProcessEnv): string[] {
  // A whole path stands alone, and a bare name is looked for on the search path. What lies
  // between, such as `tools\chrome.exe`, gives no candidates.
  if (isAbsoluteWindowsBrowserPath(configured)) return [configured]
  return configured.toLowerCase() === PROGRAMS[browser].name ? searchedCandidates(browser, environment) : []
}

function installedCandidates(browser: Browser, environment: NodeJS.ProcessEnv): string[] {
  // Variables that are missing or empty are dropped before the join, which would otherwise turn
  // them into a relative path.
  return INSTALL_ROOTS.map((name) => variable(environment, name))
    .filter(Boolean)
    .map((root) => path.win32.join(root, PROGRAMS[browser].installed))
}

function searchedCandidates(browser: Browser, environment: NodeJS.ProcessEnv): string[] {
  // Entries may stand in quotes: `"C:\Tools"` gives `C:\Tools\chrome.exe`. Empty ones, as between
  // two semicolons, are dropped, and the order is kept.
  return variable(environment, 'PATH')
    .split(';')
    .map((entry) => entry.trim().replace(/^"|"$/g, ''))
    .filter(Boolean)
    .map((folder) => path.win32.join(folder, PROGRAMS[browser].name))
}

/** A copy of the environment has lost Windows' indifference to letter case. */
function variable(environment: NodeJS.ProcessEnv, name: string): string {
  // The exact name is tried first; failing that, `PATH` also finds `Path`. With neither, the
  // answer is an empty text, which the callers filter out.
  const same = ([key]: [string, unknown]) => key.toLowerCase() === name.toLowerCase()
  return environment[name] ?? Object.entries(environment).find(same)?.[1] ?? ''
}

/**
 * Asks only whether the file can be reached, not whether it is a program; an error of whatever
 * kind counts as absent.
 */
async function canBeAccessed(file: string): Promise<boolean> {
  return await access(file).then(
    () => true,
    () => false,
  )
}
