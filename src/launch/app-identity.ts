/*
 * Chooses the release or the development identity and derives the application's directories from
 * it. The product name becomes the last part of the user-data directory, which in turn holds the
 * KVR home unless the environment names another. The platform is an argument throughout, and paths
 * are joined by its rules rather than those of the running system.
 */
import { homedir } from 'node:os'
import path from 'node:path'
import { DESKTOP_KVR_HOME_DIR_NAME } from '../common/user-data.ts'

export { DESKTOP_KVR_HOME_DIR_NAME }

/** Release and development builds never share application state. */
export interface DesktopAppIdentity {
  productName: string
  appUserModelId: string
  development: boolean
}

const RELEASE: DesktopAppIdentity = {
  productName: 'Velquarin',
  appUserModelId: 'com.velquarin.work',
  development: false,
}
const DEVELOPMENT: DesktopAppIdentity = {
  productName: 'Velquarin-dev',
  appUserModelId: 'com.velquarin.work.dev',
  development: true,
}

export function desktopAppIdentity(packaged: boolean, packagedName: string): DesktopAppIdentity {
  // An unpackaged build is development whatever its name; a packaged one is a release under any
  // name but `Velquarin-dev`.
  return packaged && packagedName !== DEVELOPMENT.productName ? RELEASE : DEVELOPMENT
}

export function desktopPlatformUserDataDirectory(
  platform: NodeJS.Platform,
  home: string,
  appData: string,
  identity: DesktopAppIdentity,
): string {
  return pathOf(platform).join(platform === 'win32' ? home : appData, identity.productName)
}

export function desktopPlatformKvrHomeDirectory(platform: NodeJS.Platform, userData: string): string {
  return pathOf(platform).join(userData, DESKTOP_KVR_HOME_DIR_NAME)
}

/** A `KVR_HOME` that the user set wins, so that plugins installed from a terminal stay visible. */
export function desktopLaunchKvrHomeDirectory(
  platform: NodeJS.Platform,
  userData: string,
  environment: NodeJS.ProcessEnv,
): string {
  // `||` and not `??`: a value of blanks is trimmed to an empty string, which must fall back too.
  return environment.KVR_HOME?.trim() || desktopPlatformKvrHomeDirectory(platform, userData)
}

/** The user-data directory of an identity, found without the web-view runtime. */
export function defaultDesktopUserDataDirectory(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
  home = homedir(),
  identity = DEVELOPMENT,
): string {
  const paths = pathOf(platform)
  // On win32 this value is computed but not used, since the join below starts from `home` there.
  const appData =
    platform === 'darwin'
      ? paths.join(home, 'Library', 'Application Support')
      : environment.XDG_CONFIG_HOME || paths.join(home, '.config')
  return desktopPlatformUserDataDirectory(platform, home, appData, identity)
}

function pathOf(platform: NodeJS.Platform): path.PlatformPath {
  return platform === 'win32' ? path.win32 : path.posix
}
