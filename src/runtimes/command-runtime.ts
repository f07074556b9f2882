/*
 * Writes small scripts that run `pnpm`, `node` and `kvr` on the desktop application's executable,
 * and puts the directories of `pnpm` and `kvr` on a search path. Both installers check the
 * platform and the values, prepare private directories, clear leftovers, write the files and
 * change the environment last, so an error on the way leaves the environment as it was. The
 * returned `dispose` undoes the environment changes but leaves the files for the next install to
 * replace.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { RUNTIME_NAME } from 'desktop-webview/constants'
import { PRIVATE_FILE, PRIVATE_PROGRAM } from '../common/private-file.ts'
import { inUserData } from '../common/user-data.ts'
import { assertDesktopProfileName } from '../profiles/profile-name.ts'
import { clearEnvironmentModule } from './clear-environment.ts'
import {
  assertOwnedDirectoryEntries,
  preparePrivateDirectory,
  reconcileOwnedDirectoryEntries,
  removeStaleTemporaryFiles,
  replaceCommandFile,
} from './command-files.ts'
import { posixNodeShim, posixPnpmShim, windowsKvrShim, windowsNodeShim, windowsPnpmShim } from './command-shims.ts'
import { assertScriptValues, batchVariable } from './script-values.ts'
import { installPathDirectory } from './search-path.ts'

export interface DesktopPnpmRuntimeOptions {
  platform: NodeJS.Platform
  appExecutable: string
  pnpmBinPath: string
  runtimeVersion: string
  stateDir: string
  /** Whose search path gets the command. */
  environment?: NodeJS.ProcessEnv
}

export interface DesktopPnpmRuntime {
  pathDir: string
  pnpmShimPath: string
  /** Stands first on the search path of every pnpm run, never on the main process's own. */
  nodeBinDir: string
  nodeShimPath: string
  clearEnvironmentPath: string
  dispose(): void
}

export interface DesktopKvrRuntimeOptions {
  platform: NodeJS.Platform
  profileName: string
  appExecutable: string
  kvrBootstrapPath: string
  homeDir: string
  userData: string
  stateDir: string
  environment?: NodeJS.ProcessEnv
}

export interface DesktopKvrRuntime {
  pathDir: string
  kvrShimPath: string
  dispose(): void
}

/** Makes `pnpm` a command of this process and its children, and `node` one of the scripts that pnpm runs. */
export function installDesktopPnpmRuntime(options: DesktopPnpmRuntimeOptions): DesktopPnpmRuntime {
  const { platform, appExecutable, stateDir, environment = process.env } = options
  if (platform !== 'darwin' && platform !== 'linux' && platform !== 'win32') {
    throw new Error(`kvr-plugin-desktop: pnpm runtime is unsupported on ${platform}`)
  }
  // These values end up in script text, so empty ones and those with NUL or newlines are refused
  // before anything touches the disk.
  assertScriptValues('command runtime', {
    'application executable': appExecutable,
    'pnpm entry': options.pnpmBinPath,
    [`${RUNTIME_NAME} version`]: options.runtimeVersion,
    'state directory': stateDir,
  })

  const windows = platform === 'win32'
  const suffix = windows ? '.cmd' : ''
  const pnpmName = `pnpm${suffix}`
  const nodeName = `node${suffix}`
  const preloaderName = 'clear-env.mjs'
  const pathDir = path.join(stateDir, 'bin')
  const privateDir = path.join(stateDir, 'private')
  const nodeBinDir = path.join(privateDir, 'node-bin')
  // Parents stand before their children, and each level is made private in its own right.
  for (const directory of [stateDir, pathDir, privateDir, nodeBinDir]) preparePrivateDirectory(directory)
  removeStaleTemporaryFiles(pathDir, pnpmName)
  removeStaleTemporaryFiles(nodeBinDir, nodeName)
  removeStaleTemporaryFiles(privateDir, preloaderName)
  // Runs after the leftovers are gone, as it would report each of them on stderr as unexpected.
  // `private` itself is not reconciled, so foreign files there stay.
  reconcileOwnedDirectoryEntries(pathDir, [pnpmName])
  reconcileOwnedDirectoryEntries(nodeBinDir, [nodeName])

  const pnpmShimPath = path.join(pathDir, pnpmName)
  const nodeShimPath = path.join(nodeBinDir, nodeName)
  const clearEnvironmentPath = path.join(privateDir, preloaderName)
  // `--import` takes a module specifier, and a plain Windows path such as `C:\x` would be read as
  // a URL with the scheme `c:`.
  const clearEnvironmentUrl = pathToFileURL(clearEnvironmentPath).href
  // Windows runs a `.cmd` file by its extension, so only the POSIX scripts need the permission to
  // execute.
  const [nodeShim, pnpmShim, mode] = windows
    ? [windowsNodeShim, windowsPnpmShim, PRIVATE_FILE]
    : [posixNodeShim, posixPnpmShim, PRIVATE_PROGRAM]
  // What is referred to is written first: both scripts load this module, and pnpm's also names the
  // node script. On a first install `pnpm` thus doesn't appear before the files it needs.
  replaceCommandFile(clearEnvironmentPath, clearEnvironmentModule(), PRIVATE_FILE)
  replaceCommandFile(nodeShimPath, nodeShim(appExecutable, clearEnvironmentUrl), mode)
  replaceCommandFile(pnpmShimPath, pnpmShim(options, nodeBinDir, nodeShimPath, clearEnvironmentUrl), mode)
  // The preloader is not listed, because its percent-encoded URL is plain ASCII already.
  const texts = windows ? [appExecutable, options.pnpmBinPath, nodeBinDir, nodeShimPath] : []
  const dispose = makeReachable(environment, pathDir, platform, texts)
  return { pathDir, pnpmShimPath, nodeBinDir, nodeShimPath, clearEnvironmentPath, dispose }
}

/** Makes `kvr` a command that works on the active profile. Only Windows needs it. */
export function installDesktopKvrRuntime(options: DesktopKvrRuntimeOptions): DesktopKvrRuntime {
  const { platform, stateDir, environment = process.env } = options
  if (platform !== 'win32') throw new Error(`kvr-plugin-desktop: kvr runtime is unsupported on ${platform}`)
  assertDesktopProfileName(options.profileName)
  assertScriptValues('command runtime', {
    'application executable': options.appExecutable,
    'KVR bootstrap': options.kvrBootstrapPath,
    'Vantrel home': options.homeDir,
    'user data directory': options.userData,
    'state directory': stateDir,
  })

  const pathDir = path.join(stateDir, 'bin')
  preparePrivateDirectory(stateDir)
  preparePrivateDirectory(pathDir)
  removeStaleTemporaryFiles(pathDir, 'kvr.cmd')
  assertOwnedDirectoryEntries(pathDir, ['kvr.cmd'])
  const kvrShimPath = path.join(pathDir, 'kvr.cmd')
  replaceCommandFile(kvrShimPath, windowsKvrShim(options), PRIVATE_FILE)
  const { appExecutable, kvrBootstrapPath, homeDir, userData } = options
  // Has to name the same texts as the script, the recovery state path included. If one that needs
  // a variable were left out, the batch file would expand that variable to nothing.
  const texts = [appExecutable, kvrBootstrapPath, homeDir, inUserData(userData, 'installRecovery')]
  return { pathDir, kvrShimPath, dispose: makeReachable(environment, pathDir, platform, texts) }
}

/** Puts the commands on the search path, and beside it those of their texts that a batch file can't hold. */
function makeReachable(
  environment: NodeJS.ProcessEnv,
  pathDir: string,
  platform: NodeJS.Platform,
  texts: readonly string[],
): () => void {
  const added: string[] = []
  for (const text of texts) {
    const name = batchVariable(text)
    // Whoever sets a variable first owns it and removes it; a later install with the same text
    // only uses it. Runtimes that share an environment therefore depend on being disposed in
    // reverse order.
    if (!name || environment[name] !== undefined) continue
    environment[name] = text
    added.push(name)
  }
  const leavePath = installPathDirectory(environment, pathDir, platform)
  return () => {
    leavePath()
    // `splice(0)` empties the list, so a second call can't delete a variable that another install
    // has set since.
    for (const name of added.splice(0)) delete environment[name]
  }
}
