import { lstatSync } from 'node:fs'
import path from 'node:path'
import { resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { messageOf } from '../common/message-of.ts'
import { isRecord } from '../common/records.ts'
import { readRegularFile } from '../common/regular-file.ts'
import { DESKTOP_BASE_BUNDLES, DESKTOP_PACKAGE_NAME, IMAGEGEN_PACKAGE_NAME } from './product-bundles.ts'
import { assertDesktopProfileName } from './profile-name.ts'

/** One profile, with the user data in which it is kept which of its bundles are switched off. */
export interface DesktopPluginStateBootstrap {
  profileName: string
  homeDir: string
  userData: string
}

const MAX_PROFILE_MANIFEST_BYTES = 1024 * 1024
const MAX_DIRECT_BUNDLES = 1024
const MAX_PACKAGE_NAME_LENGTH = 214
const PACKAGE_NAME = /^(?:@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/

/** The product itself, which no one can switch off. */
const IMMUTABLE_BUNDLES: ReadonlySet<string> = new Set([
  ...DESKTOP_BASE_BUNDLES,
  DESKTOP_PACKAGE_NAME,
  IMAGEGEN_PACKAGE_NAME,
  '@kestrove-ai/kvr-desktop-app',
  'kvr-community-market',
])

export function isSafePackageName(name: unknown): name is string {
  return typeof name === 'string' && name.length <= MAX_PACKAGE_NAME_LENGTH && PACKAGE_NAME.test(name)
}

export function desktopPluginBundleMutable(packageName: string): boolean {
  return isSafePackageName(packageName) && !IMMUTABLE_BUNDLES.has(packageName)
}

/** The layers that load: all but the switchable ones that are switched off. */
export function activeDesktopProfileLayers<Layer extends { packageName: string }>(
  profile: { layers: readonly Layer[] },
  disabledBundles: ReadonlySet<string>,
): Layer[] {
  return profile.layers.filter(
    ({ packageName }) => !(disabledBundles.has(packageName) && desktopPluginBundleMutable(packageName)),
  )
}

/** The profile's directory, after a check of everything that becomes a path. */
export function checkedProfileDir({ profileName, homeDir, userData }: DesktopPluginStateBootstrap): string {
  assertDesktopProfileName(profileName)
  for (const [what, value] of Object.entries({ 'Vantrel home': homeDir, 'user data directory': userData })) {
    if (isAbsolutePath(value)) continue
    throw new Error(`kvr-plugin-desktop: desktop plugins ${what} must be an absolute path without NUL`)
  }
  return resolveProfileDir(profileName, homeDir)
}

/**
 * The bundles that the profile's manifest lists, as written. Reads nothing else, so that it works
 * when a bundle is what breaks the start.
 */
export function readDesktopProfileBundleNames(bootstrap: DesktopPluginStateBootstrap): string[] {
  const profileDir = checkedProfileDir(bootstrap)
  if (!lstatSync(profileDir).isDirectory()) {
    throw new Error('kvr-plugin-desktop: active profile directory must be a real directory')
  }
  const bytes = readRegularFile(path.join(profileDir, 'package.json'), MAX_PROFILE_MANIFEST_BYTES, MANIFEST)
  let manifest: unknown
  try {
    manifest = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch (error) {
    throw new Error(`kvr-plugin-desktop: invalid active profile manifest: ${messageOf(error)}`, { cause: error })
  }
  if (!isRecord(manifest)) throw new Error(`${MANIFEST} must hold a JSON object`)
  const { kvr = {} } = manifest
  if (!isRecord(kvr)) throw new Error(`${MANIFEST} kvr field must be an object`)
  const { profile = {} } = kvr
  if (!isRecord(profile)) throw new Error(`${MANIFEST} kvr.profile field must be an object`)
  const { bundles = [] } = profile
  if (!Array.isArray(bundles) || bundles.length > MAX_DIRECT_BUNDLES || !bundles.every(isSafePackageName)) {
    throw new Error(`${MANIFEST} kvr.profile.bundles is invalid`)
  }
  return bundles
}

const MANIFEST = 'kvr-plugin-desktop: active profile manifest'
