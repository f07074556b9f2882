/*
 * Ties the platform's launcher, the search for a browser and the probe of Tabwright into one
 * bootstrap for macOS or Windows. What is wanted comes from the options first and from the
 * environment after that; with neither, the user's default browser is asked for. The target that
 * is found is asked whether it runs already and is handed to the recovery, which decides whether
 * to start it. A second entry point opens Chrome's page of extensions without probing or waiting.
 */
import path from 'node:path'
import type { runToEnd, Spawn } from '../../common/watched-process.ts'
import type {
  BrowserBootstrap,
  BrowserBootstrapLauncher,
  BrowserBootstrapResult,
  BrowserBootstrapStatusEvent,
  BrowserBootstrapTarget,
} from './browser-bootstrap.ts'
import { createBrowserBootstrap } from './browser-bootstrap.ts'
import { browserBootstrapAbortError, createConcurrentBrowserBootstrap } from './browser-bootstrap-concurrency.ts'
import {
  createMacBrowserBootstrapLauncher,
  MAC_APPLICATIONS,
  macBrowserOf,
  resolveMacBrowserTarget,
} from './browser-bootstrap-macos.ts'
import { createWindowsBrowserBootstrapLauncher, resolveWindowsBrowserTarget } from './browser-bootstrap-windows.ts'
import { isBrowserRunning } from './browser-running.ts'
import type { TabwrightProbe, TabwrightRuntime } from './tabwright.ts'

/** Starts the user's own browser, so that agents reach it. */
export interface TabwrightBootstrap extends BrowserBootstrap {
  /** For one browser, whichever is configured. Callers at the same time share the attempt. */
  recoverForProvider(browser: string, signal?: AbortSignal): Promise<BrowserBootstrapResult>
}

export interface TabwrightBootstrapOptions {
  platform: NodeJS.Platform
  tabwright: Pick<TabwrightRuntime, 'probe'>
  /** On macOS the application's bundle. */
  getDefaultBrowserPath?(): Promise<string | undefined>
  onStatus?(event: BrowserBootstrapStatusEvent): void
  /**
   * Wins over the environment's variables and is compared in lower case.
   */
  browser?: string
  /**
   * Its last part also tells which browser it is; when `browser` names the other one, no target is
   * found.
   */
  browserPath?: string
  environment?: NodeJS.ProcessEnv
  system?: BrowserSystem
}

/** What is asked of the operating system. */
export interface BrowserSystem {
  spawn?: Spawn
  run?: typeof runToEnd
  exists?(file: string): boolean | Promise<boolean>
}

type Browser = BrowserBootstrapTarget['browser']
type DesktopPlatform = 'darwin' | 'win32'

/** Nothing on systems where no browser is started. */
export function createDesktopTabwrightBootstrap(options: TabwrightBootstrapOptions): TabwrightBootstrap | undefined {
  const { platform } = options
  if (platform !== 'darwin' && platform !== 'win32') return undefined
  const { recover } = bootstrapFor(platform, options)
  // Lives as long as the bootstrap, with one entry for each browser string, so that a second
  // caller finds the attempt of the first.
  const shared = new Map<string, BrowserBootstrap>()
  return {
    recover,
    // Look-up and store run without an `await` between them, so two calls in a row can't create
    // two entries. Only the browser is replaced: a configured path still counts, and if it belongs
    // to the other browser no target is found.
    async recoverForProvider(browser, signal) {
      const attempts =
        shared.get(browser) ?? createConcurrentBrowserBootstrap(bootstrapFor(platform, { ...options, browser }))
      shared.set(browser, attempts)
      return await attempts.recover(signal)
    },
  }
}

/** Shows Chrome's page of extensions, where the user finds the one that is missing. */
export async function openChromeExtensions(
  platform: NodeJS.Platform = process.platform,
  system: BrowserSystem = {},
): Promise<void> {
  const launcher = extensionsLauncher(platform, system)
  const target = await launcher?.resolveTarget?.()
  // Other systems have no launcher, and there the same error is thrown as for a missing Chrome.
  if (!launcher || !target) throw new Error('未找到 Google Chrome，请先安装后重试')
  await launcher.launch(target)
}

function extensionsLauncher(
  platform: NodeJS.Platform,
  { spawn, exists }: BrowserSystem,
): BrowserBootstrapLauncher | undefined {
  if (platform === 'darwin') {
    // Chrome is looked for in `/Applications` alone. The source has to be one that
    // `resolveMacBrowserTarget` accepts.
    return createMacBrowserBootstrapLauncher({
      configuredTarget: { browser: 'chrome', appPath: usualMacApplication('chrome'), source: 'configured' },
      openExtensions: true,
      pathExists: exists,
      spawn,
    })
  }
  if (platform !== 'win32') return undefined
  return createWindowsBrowserBootstrapLauncher({ preferredBrowser: 'chrome', openExtensions: true, exists, spawn })
}

function bootstrapFor(platform: DesktopPlatform, options: TabwrightBootstrapOptions): BrowserBootstrap {
  const { tabwright, onStatus, environment = process.env, system = {} } = options
  const { spawn } = system
  // For both, the option comes before the `VLQ_` variable and that one before the plain one. Lower
  // case lets `Edge` match `edge` later, in `isSupported` and in the probe.
  const wanted: Wanted = {
    browser: (options.browser ?? environment.VLQ_TABWRIGHT_BROWSER ?? environment.TABWRIGHT_BROWSER)?.toLowerCase(),
    path: options.browserPath ?? environment.VLQ_TABWRIGHT_BROWSER_PATH ?? environment.TABWRIGHT_BROWSER_PATH,
  }
  const find = platform === 'darwin' ? findOnMac : findOnWindows
  const createLauncher =
    platform === 'darwin' ? createMacBrowserBootstrapLauncher : createWindowsBrowserBootstrapLauncher
  return createBrowserBootstrap({
    probe: async (signal) => probeForBrowser(await tabwright.probe(signal), wanted.browser),
    launcher: createLauncher({ spawn }),
    // Used in place of the launcher's own `resolveTarget`, which was given no browser here and
    // would find none.
    async resolveTarget(signal) {
      const { browser, path: chosen } = wanted
      if (browser !== undefined && !isSupported(browser)) return undefined
      const isConfigured = browser !== undefined || chosen !== undefined
      // The default browser is asked for only when neither a name nor a path is wanted. A name
      // alone leaves `file` undefined, and `find` then looks in the usual places.
      const file = chosen ?? (isConfigured ? undefined : await options.getDefaultBrowserPath?.())
      const found = await find({ browser, file, environment, exists: system.exists })
      if (!found) return undefined
      const running = await isBrowserRunning(found, platform, signal, system.run)
      if (signal?.aborted) throw browserBootstrapAbortError()
      // The source is set anew, because the searches can't know it: on Windows a browser wanted by
      // name alone comes back as `default`, on macOS even the user's default comes back as
      // `configured`.
      return { ...found, source: isConfigured ? 'configured' : 'default', ...(running !== undefined && { running }) }
    },
    onStatus,
  })
}

interface Wanted {
  browser?: string
  path?: string
}

interface Search {
  browser: Browser | undefined
  file: string | undefined
  environment: NodeJS.ProcessEnv
  exists: BrowserSystem['exists']
}

async function findOnWindows({ browser, file, environment, exists }: Search) {
  const target = await resolveWindowsBrowserTarget({
    configuredPath: file,
    preferredBrowser: browser,
    environment,
    exists,
  })
  // A path decides the browser by its program name, whatever was preferred: `msedge.exe` with
  // `chrome` wanted yields an Edge target, which is dropped here.
  return browser && target?.browser !== browser ? undefined : target
}

async function findOnMac({ browser, file, environment, exists }: Search) {
  const appPath = file ?? (browser && usualMacApplication(browser))
  // A program that reads a backslash as a folder's end sees another name.
  if (!appPath || path.posix.basename(appPath) !== path.win32.basename(appPath)) return undefined
  const found = macBrowserOf(appPath)
  if (!found || (browser && found !== browser)) return undefined
  // The source only has to pass the resolver's check; `bootstrapFor` replaces it.
  return await resolveMacBrowserTarget({
    configuredTarget: { browser: found, appPath, source: 'configured' },
    homeDir: environment.HOME ?? '',
    pathExists: exists,
  })
}

function usualMacApplication(browser: Browser): string {
  return `/Applications/${MAC_APPLICATIONS[browser]}`
}

function isSupported(browser: string): browser is Browser {
  return browser === 'chrome' || browser === 'edge'
}

/** Another browser than the wanted one is of no use. */
function probeForBrowser(probe: TabwrightProbe, browser: string | undefined): TabwrightProbe {
  if (probe.availability !== 'READY' || browser === undefined || !isSupported(browser)) return probe
  // Names are matched in part, so a label such as `Microsoft Edge` answers to `edge`. An empty
  // list matches nothing.
  const isWanted = probe.browsers.some(({ browser_name: name, label }) =>
    [name, label].some((text) => typeof text === 'string' && text.toLowerCase().includes(browser)),
  )
  if (isWanted) return probe
  // The recovery reads this availability as `BROWSER_NOT_RUNNING`, so a tool that is ready with
  // Edge alone can still lead to Chrome being started when `chrome` is wanted.
  return { ...probe, availability: 'BROWSER_NOT_CONNECTED', reason: `${browser} Tabwright 扩展未连接。` }
}
