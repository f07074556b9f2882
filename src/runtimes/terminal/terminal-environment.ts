import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { inUserData } from '../../common/user-data.ts'
import { DESKTOP_INSTALL_RECOVERY_STATE_ENV } from '../../profiles/backups/install-log.ts'
import type { DesktopTerminalBinding, DesktopTerminalFiles } from './terminal-files.ts'

/** The source environment, bound to the terminal. What a terminal around us has set there is replaced. */
export function terminalEnvironment(
  binding: DesktopTerminalBinding,
  files: DesktopTerminalFiles,
  source: NodeJS.ProcessEnv,
): NodeJS.ProcessEnv {
  const windows = binding.platform === 'win32'
  const bound = {
    KVR_HOME: binding.homeDir,
    [DESKTOP_INSTALL_RECOVERY_STATE_ENV]: inUserData(binding.userData, 'installRecovery'),
    ...(windows && windowsValues(binding, files)),
  }
  const replaced = new Set([PLAIN_SCRIPT_SWITCH.toUpperCase(), 'PATH', ...Object.keys(bound)])
  if (windows) replaced.add('KVR_DESKTOP_SHELL_EXECUTABLE')

  const entries = Object.entries(source)
  const searchPath = entries.find(([key]) => key.toUpperCase() === 'PATH')?.[1]
  return {
    ...Object.fromEntries(entries.filter(([key]) => !replaced.has(key.toUpperCase()))),
    PATH: searchPath ? `${files.shimDir}${windows ? ';' : ':'}${searchPath}` : files.shimDir,
    ...bound,
  }
}

/** What the generated Windows files read. */
function windowsValues(binding: DesktopTerminalBinding, files: DesktopTerminalFiles): NodeJS.ProcessEnv {
  return {
    KVR_DESKTOP_DEFAULT_PROFILE: binding.profileName,
    KVR_DESKTOP_APP_EXECUTABLE: binding.appExecutable,
    KVR_DESKTOP_KVR_BOOTSTRAP: binding.kvrBootstrapPath,
    KVR_DESKTOP_RUNTIME_VERSION: binding.runtimeVersion,
    KVR_DESKTOP_PNPM_ENTRY: binding.pnpmBinPath,
    KVR_DESKTOP_PROFILE_DIRECTORY: binding.profileDir,
    KVR_DESKTOP_PRODUCT_VERSION: binding.productVersion,
    KVR_DESKTOP_SHIM_DIRECTORY: files.shimDir,
    KVR_DESKTOP_POWERSHELL_WELCOME: files.welcomePath,
    KVR_DESKTOP_CMD_WELCOME: files.windowsCmdWelcomePath,
  }
}
