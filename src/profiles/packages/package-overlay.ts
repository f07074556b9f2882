import { readFileSync, statSync } from 'node:fs'
import { findPackageJSON } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import parse from 'semver/functions/parse.js'
import { messageOf } from '../../common/message-of.ts'
import { builtModule, packageFile } from '../../common/package-paths.ts'
import { isRecord } from '../../common/records.ts'
import { QZ_BOT_PACKAGE_NAME, REMOTE_CONTROL_PACKAGE_NAME } from '../product-bundles.ts'
import { packagedRuntimePath } from './archive-paths.ts'

/** Packages of the installation are found from here. */
export const DESKTOP_MANIFEST_PATH = packagedRuntimePath(packageFile('package.json'))
export const DESKTOP_PACKAGE_URL = pathToFileURL(DESKTOP_MANIFEST_PATH).href
export const DESKTOP_ENTRY_URL = pathToFileURL(packagedRuntimePath(builtModule('index'))).href

export interface PackageOverlayCandidate {
  packageName: string
  packageDir: string
  manifestPath: string
  source: 'install' | 'profile'
  /** Only what can be compared with another version. */
  version?: string
}

/** The copy to use, beside what each side offers. */
export interface PackageOverlaySelection {
  packageName: string
  selected: PackageOverlayCandidate
  install?: PackageOverlayCandidate
  profile?: PackageOverlayCandidate
}

export interface OverlaySides {
  installPackageUrl: string
  profilePackageUrl: string
}

export class PackageOverlayNotFoundError extends Error {
  override readonly name = 'PackageOverlayNotFoundError'

  constructor(packageName: string) {
    super(
      `kvr-plugin-desktop: cannot resolve package ${JSON.stringify(packageName)} from the Desktop installation or active Profile`,
    )
  }
}

/** The package that a bare specifier names: "@scope/name/sub" gives "@scope/name". */
export function packageNameFromSpecifier(specifier: string): string | undefined {
  if (!specifier || /^[./#]/.test(specifier) || URL.canParse(specifier)) return undefined
  const [first, second] = specifier.split('/')
  if (!specifier.startsWith('@')) return first
  return first && second ? `${first}/${second}` : undefined
}

/**
 * Chooses between the installation's copy of a package and the profile's: the profile's wins only
 * with a strictly higher version. Every call reads the manifests afresh.
 */
export function findOverlayPackage(packageName: string, sides: OverlaySides): PackageOverlaySelection | undefined {
  if (packageNameFromSpecifier(packageName) !== packageName) {
    throw new Error('kvr-plugin-desktop: package overlay requires one exact npm package name')
  }
  const install = readCandidate(packageName, sides.installPackageUrl, 'install')
  if (install && INSTALL_ONLY.has(packageName)) return { packageName, selected: install, install }
  let profile: PackageOverlayCandidate | undefined
  try {
    profile = readCandidate(packageName, sides.profilePackageUrl, 'profile')
  } catch (error) {
    // A damaged copy in the profile must not take a package away that the installation has.
    if (!install) throw error
  }
  const selected = install && profile ? newer(install, profile) : (install ?? profile)
  return selected && { packageName, selected, ...(install && { install }), ...(profile && { profile }) }
}

export function resolveOverlayPackage(packageName: string, sides: OverlaySides): PackageOverlaySelection {
  const found = findOverlayPackage(packageName, sides)
  if (!found) throw new PackageOverlayNotFoundError(packageName)
  return found
}

/** Old profiles still carry copies of these; only the shipped one fits the desktop. */
const INSTALL_ONLY: ReadonlySet<string> = new Set([REMOTE_CONTROL_PACKAGE_NAME, QZ_BOT_PACKAGE_NAME])
const MAX_MANIFEST_BYTES = 1024 * 1024
const MAX_VERSION_LENGTH = 128

function newer(install: PackageOverlayCandidate, profile: PackageOverlayCandidate): PackageOverlayCandidate {
  return install.version && parse(profile.version)?.compare(install.version) === 1 ? profile : install
}

function readCandidate(
  packageName: string,
  baseUrl: string,
  source: PackageOverlayCandidate['source'],
): PackageOverlayCandidate | undefined {
  const manifestPath = findManifest(packageName, baseUrl)
  if (!manifestPath) return undefined
  const manifest = readManifest(manifestPath, packageName, source)
  if (!isRecord(manifest) || manifest.name !== packageName) {
    throw new Error(`kvr-plugin-desktop: ${source} package identity is invalid for ${packageName}`)
  }
  const { version } = manifest
  return {
    packageName,
    packageDir: path.dirname(manifestPath),
    manifestPath,
    source,
    ...(isComparable(version) && { version }),
  }
}

/** Asks the module system itself, past all hooks: the resolver of the profile calls this from within one. */
function findManifest(packageName: string, baseUrl: string): string | undefined {
  try {
    return findPackageJSON(packageName, baseUrl)
  } catch (error) {
    if (isModuleNotFound(error)) return undefined
    throw error
  }
}

export function isModuleNotFound(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException | undefined)?.code
  return code === 'ERR_MODULE_NOT_FOUND' || code === 'MODULE_NOT_FOUND'
}

function readManifest(manifestPath: string, packageName: string, source: string): unknown {
  try {
    if (statSync(manifestPath).size <= MAX_MANIFEST_BYTES) return JSON.parse(readFileSync(manifestPath, 'utf8'))
  } catch (error) {
    throw new Error(
      `kvr-plugin-desktop: cannot read ${source} package manifest for ${packageName}: ${messageOf(error)}`,
      { cause: error },
    )
  }
  throw new Error(`kvr-plugin-desktop: ${source} package manifest is too large for ${packageName}`)
}

/** A version as Semantic Versioning writes it; the library would also take "v1.0.0". */
function isComparable(version: unknown): version is string {
  return (
    typeof version === 'string' &&
    version.length <= MAX_VERSION_LENGTH &&
    /^\d\S*$/.test(version) &&
    parse(version) !== null
  )
}
