import type { ChildProcess, SpawnOptions } from 'node:child_process'
import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '../../common/message-of.ts'
import { replacePrivateFileSync } from '../../common/private-file.ts'
import { inUserData } from '../../common/user-data.ts'
import { assertDesktopProfileName } from '../../profiles/profile-name.ts'
import { assertScriptValues } from '../script-values.ts'
import { terminalEnvironment } from './terminal-environment.ts'
import {
  type DesktopTerminalBinding,
  type DesktopTerminalFiles,
  prepareDesktopTerminalFiles,
} from './terminal-files.ts'
import {
  defaultWindowsExecutableResolver,
  resolveWindowsCommandProcessor,
  resolveWindowsShell,
  type WindowsExecutableResolver,
  type WindowsShellChoice,
} from './windows-shell.ts'
import { windowsLaunchBroker } from './windows-terminal-scripts.ts'

export interface DesktopTerminalOptions extends DesktopTerminalBinding {
  spawn(command: string, args: readonly string[], options: SpawnOptions): ChildProcess
  /** Hears of a launcher that fails after the terminal was opened. */
  onLaunchError?(error: Error): void
  environment?: NodeJS.ProcessEnv
  /** Opens the shell in this program instead of a console of its own. */
  windowsTerminal?: WindowsTerminalHost
  windowsExecutableExists?(file: string): boolean
  windowsExecutableResolver?: WindowsExecutableResolver
}

interface WindowsTerminalHost {
  executable: string
  arguments?: readonly string[]
}

interface DesktopTerminalLaunch extends DesktopTerminalFiles {
  /** What opened the console, where that took a script. */
  windowsLauncherPath?: string
  child: ChildProcess
}

/** Names become digests, as a profile may be called what no file can be called. */
export function desktopTerminalStateDirectory(userDataDir: string, profileName: string): string {
  assertScriptValues('terminal', { 'user data directory': userDataDir })
  assertDesktopProfileName(profileName)
  return path.join(inUserData(userDataDir, 'terminals'), hash('sha256', profileName))
}

/** Opens a window of the system's terminal in which `kvr`, `pnpm` and `node` work on one profile. */
export function openDesktopTerminal(options: DesktopTerminalOptions): DesktopTerminalLaunch {
  const files = prepareDesktopTerminalFiles(options)
  const env = terminalEnvironment(options, files, options.environment ?? process.env)
  const launch = (command: string, args: readonly string[], own?: SpawnOptions) => {
    const usual = { cwd: options.profileDir, detached: true, windowsHide: false, env }
    const child = options.spawn(command, args, { ...usual, ...own, shell: false, stdio: 'ignore' })
    watchLauncher(child, options.onLaunchError)
    child.unref()
    return child
  }
  if (options.platform === 'darwin') {
    return { ...files, child: launch('/usr/bin/open', ['-a', 'Terminal', files.welcomePath]) }
  }

  const { windowsTerminal: host, windowsExecutableExists: exists = existsSync } = options
  const resolve = options.windowsExecutableResolver ?? defaultWindowsExecutableResolver
  const find = (command: string) => {
    const executable = resolve(command, env, exists)
    if (executable !== undefined) assertScriptValues('terminal', { [`${command} executable`]: executable })
    return executable
  }
  const shell = resolveWindowsShell(find)
  if (host) {
    const args = [...(host.arguments ?? []), shell.executable, ...windowsShellArgv(shell, files)]
    return { ...files, child: launch(host.executable, args) }
  }

  const processor = resolveWindowsCommandProcessor(shell, find)
  const windowsLauncherPath = path.join(options.stateDir, 'launch.cmd')
  replacePrivateFileSync(windowsLauncherPath, windowsLaunchBroker(shell))
  const child = launch(processor, ['/D', '/S', '/C', path.basename(windowsLauncherPath)], {
    cwd: options.stateDir,
    detached: false,
    windowsHide: true,
    env: { ...env, KVR_DESKTOP_SHELL_EXECUTABLE: shell.executable },
  })
  return { ...files, windowsLauncherPath, child }
}

function windowsShellArgv(shell: WindowsShellChoice, files: DesktopTerminalFiles): string[] {
  if (shell.kind === 'powershell') {
    return ['-NoLogo', '-NoExit', '-ExecutionPolicy', 'Bypass', '-File', files.welcomePath]
  }
  if (!files.windowsCmdWelcomePath) {
    throw new Error('kvr-plugin-desktop: terminal did not generate the Windows command prompt welcome script')
  }
  return ['/D', '/K', 'call', files.windowsCmdWelcomePath]
}

/** Reports the first failure only: a launcher that can't start may still tell of its exit. */
function watchLauncher(child: ChildProcess, onLaunchError: DesktopTerminalOptions['onLaunchError']): void {
  let reported = false
  const fail = (error: Error) => {
    if (reported) return
    reported = true
    reportLaunchError(error, onLaunchError)
  }
  child.on('error', fail)
  child.on('exit', (code, signal) => {
    if (code === 0) return
    const how = code === null ? `signal ${signal ?? 'unknown'}` : `code ${code}`
    fail(new Error(`terminal launcher exited with ${how}`))
  })
}

function reportLaunchError(error: Error, onLaunchError: DesktopTerminalOptions['onLaunchError']): void {
  if (!onLaunchError) {
    process.stderr.write(`kvr-plugin-desktop: failed to open terminal: ${error.message}\n`)
    return
  }
  try {
    onLaunchError(error)
  } catch (failure) {
    process.stderr.write(`kvr-plugin-desktop: terminal error reporter failed: ${messageOf(failure)}\n`)
  }
}
