import path from 'node:path'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { userDataOf } from '../common/user-data.ts'

/** Tells a command line where the install log is, and with it whose user data it belongs to. */
export const DESKTOP_INSTALL_RECOVERY_STATE_ENV = 'KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH'

export const DESKTOP_KVR_HOME_DIR_NAME = 'kvr-home'

/** The user data that a home of the host lies in, unless the user has put it elsewhere. */
export function userDataOfHome(home: string): string | undefined {
  const place = path.resolve(home)
  return path.basename(place) === DESKTOP_KVR_HOME_DIR_NAME ? path.dirname(place) : undefined
}

/** Refuses every path that is not an install log's, so that nothing else is ever overwritten. */
export function userDataOfInstallLog(statePath: string): string {
  const what = 'plugin install recovery environment state path'
  const userData = userDataOf(resolveAbsolute(statePath, what), 'installRecovery')
  if (userData !== undefined) return userData
  throw new Error(`kvr-plugin-desktop: ${what} must use the fixed private directory`)
}

export function resolveAbsolute(value: string, what: string): string {
  if (!isAbsolutePath(value)) throw new Error(`kvr-plugin-desktop: ${what} must be an absolute path without NUL`)
  return path.resolve(value)
}
