import path from 'node:path'
import { isAbsolutePath } from '../common/absolute-path.ts'

/** Tells a child process where the install log is. */
export const DESKTOP_INSTALL_RECOVERY_STATE_ENV = 'KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH'

const FILE = 'state.json'
const DIRECTORY = 'plugin-install-recovery'

/** The install log of this user, or the one that the environment names. */
export function desktopInstallRecoveryStatePath(
  userDataDir: string,
  environment: Readonly<Record<string, string | undefined>> = {},
): string {
  const given = environment[DESKTOP_INSTALL_RECOVERY_STATE_ENV]
  if (given === undefined) return path.join(resolveAbsolute(userDataDir, 'user data directory'), DIRECTORY, FILE)
  const what = 'plugin install recovery environment state path'
  const statePath = resolveAbsolute(given, what)
  if (path.basename(statePath) !== FILE) throw notFixed(what)
  return inDirectory(statePath, what)
}

/** Refuses every path that is not an install log's, so that nothing else is ever overwritten. */
export function checkedStatePath(value: string): string {
  const what = 'plugin install recovery state path'
  const statePath = resolveAbsolute(value, what)
  if (path.basename(statePath) !== FILE) throw new Error(`kvr-plugin-desktop: ${what} must end in ${FILE}`)
  return inDirectory(statePath, what)
}

export function resolveAbsolute(value: string, what: string): string {
  if (!isAbsolutePath(value)) throw new Error(`kvr-plugin-desktop: ${what} must be an absolute path without NUL`)
  return path.resolve(value)
}

function inDirectory(statePath: string, what: string): string {
  if (path.basename(path.dirname(statePath)) !== DIRECTORY) throw notFixed(what)
  return statePath
}

function notFixed(what: string): Error {
  return new Error(`kvr-plugin-desktop: ${what} must use the fixed private directory`)
}
