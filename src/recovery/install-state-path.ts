import path from 'node:path'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { inUserData, userDataOf } from '../common/user-data.ts'

/** Tells a child process where the install log is. */
export const DESKTOP_INSTALL_RECOVERY_STATE_ENV = 'KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH'

/** The install log of this user, or the one that the environment names. */
export function desktopInstallRecoveryStatePath(
  userDataDir: string,
  environment: Readonly<Record<string, string | undefined>> = {},
): string {
  const given = environment[DESKTOP_INSTALL_RECOVERY_STATE_ENV]
  if (given === undefined) return inUserData(resolveAbsolute(userDataDir, 'user data directory'), 'installRecovery')
  const what = 'plugin install recovery environment state path'
  const statePath = resolveAbsolute(given, what)
  // Nothing else may ever be overwritten.
  if (userDataOf(statePath, 'installRecovery') !== undefined) return statePath
  throw new Error(`kvr-plugin-desktop: ${what} must use the fixed private directory`)
}

export function resolveAbsolute(value: string, what: string): string {
  if (!isAbsolutePath(value)) throw new Error(`kvr-plugin-desktop: ${what} must be an absolute path without NUL`)
  return path.resolve(value)
}
