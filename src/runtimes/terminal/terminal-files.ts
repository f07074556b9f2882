import path from 'node:path'
import { RUNTIME_NAME } from 'desktop-webview/constants'
import { replacePrivateFileSync } from '../../common/private-file.ts'
import { assertDesktopProfileName } from '../../profiles/profile-name.ts'
import { preparePrivateDirectory } from '../command-files.ts'
import { assertScriptValues } from '../script-values.ts'
import { macTerminalScripts } from './mac-terminal-scripts.ts'
import { windowsTerminalScripts } from './windows-terminal-scripts.ts'

/** What one terminal is bound to. */
export interface DesktopTerminalBinding {
  platform: string
  appExecutable: string
  kvrBootstrapPath: string
  pnpmBinPath: string
  runtimeVersion: string
  profileName: string
  productVersion: string
  profileDir: string
  homeDir: string
  userData: string
  /** Where the generated files go: a private directory of this profile's terminals. */
  stateDir: string
}

export interface DesktopTerminalFiles {
  /** First on the terminal's search path. */
  shimDir: string
  kvrShimPath: string
  pnpmShimPath: string
  nodeShimPath: string
  welcomePath: string
  windowsCmdWelcomePath?: string
}

/** Writes the commands, start-up files and welcome scripts of a profile's terminal anew. */
export function prepareDesktopTerminalFiles(binding: DesktopTerminalBinding): DesktopTerminalFiles {
  const { platform, stateDir } = binding
  if (platform !== 'darwin' && platform !== 'win32') {
    throw new Error(`kvr-plugin-desktop: terminal is unsupported on ${platform}`)
  }
  assertDesktopProfileName(binding.profileName)
  assertScriptValues('terminal', {
    'application executable': binding.appExecutable,
    'kvr bootstrap': binding.kvrBootstrapPath,
    'pnpm entry': binding.pnpmBinPath,
    [`${RUNTIME_NAME} version`]: binding.runtimeVersion,
    'profile directory': binding.profileDir,
    'Vantrel home': binding.homeDir,
    'user data directory': binding.userData,
    'state directory': stateDir,
    'product version': binding.productVersion,
  })

  const shimDir = path.join(stateDir, 'bin')
  for (const directory of [stateDir, shimDir]) preparePrivateDirectory(directory, 'terminal state')
  const scripts = platform === 'win32' ? windowsTerminalScripts() : macTerminalScripts(binding, shimDir)
  for (const { name, text, mode } of scripts) replacePrivateFileSync(path.join(stateDir, name), text, mode)

  const suffix = platform === 'win32' ? '.cmd' : ''
  return {
    shimDir,
    kvrShimPath: path.join(shimDir, `kvr${suffix}`),
    pnpmShimPath: path.join(shimDir, `pnpm${suffix}`),
    nodeShimPath: path.join(shimDir, `node${suffix}`),
    welcomePath: path.join(stateDir, platform === 'win32' ? 'welcome.ps1' : 'welcome.command'),
    ...(platform === 'win32' && { windowsCmdWelcomePath: path.join(stateDir, 'welcome.cmd') }),
  }
}
