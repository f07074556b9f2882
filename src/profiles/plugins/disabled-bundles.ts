import { readProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { moveOverSync } from 'durable-files'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { messageOf } from '../../common/message-of.ts'
import { inUserData } from '../../common/user-data.ts'
import { DESKTOP_PACKAGE_NAME, REMOTE_CONTROL_PACKAGE_NAME } from '../product-bundles.ts'
import type { DesktopPluginStateBootstrap } from '../profile-bundles.ts'
import {
  checkedProfileDir,
  desktopPluginBundleMutable,
  isSafePackageName,
  readDesktopProfileBundleNames,
} from '../profile-bundles.ts'
import { manifestPath, profileBundles, withProfileSection, writeManifest } from '../profile-manifest.ts'
import { assertDesktopProfileName } from '../profile-name.ts'
import { ensurePrivateStateDirectory, markersOf, readState, withMarkers, writeState } from './disabled-bundle-state.ts'

export {
  activeDesktopProfileLayers,
  type DesktopPluginStateBootstrap,
  desktopPluginBundleMutable,
} from '../profile-bundles.ts'
export { recoverDesktopProfileBundles } from './bundle-recovery.ts'

export interface DesktopBundleInventoryItem {
  packageName: string
  status: 'active' | 'disabled'
  mutable: boolean
}

/** The caller's last word, under the lock; it refuses by throwing. */
type Authorize = () => void | Promise<void>

const MESSAGES = {
  'invalid-target': 'The Desktop plugin target is no longer available.',
  'immutable-target': 'This Desktop bundle cannot be disabled.',
  'already-disabled': 'This Desktop bundle is already disabled.',
  'already-active': 'This Desktop bundle is already active.',
  'preview-expired': 'The Desktop plugin confirmation expired or was already used.',
  'persistence-failed': 'Unable to persist the Desktop plugin change.',
}

/** A refusal that callers tell apart by its code; the text never holds a path or a package name. */
export class DesktopPluginsError extends Error {
  override readonly name = 'DesktopPluginsError'
  readonly code: keyof typeof MESSAGES

  constructor(code: keyof typeof MESSAGES, message = MESSAGES[code], options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** The bundles that one state file switches off for a profile. */
export function readDesktopDisabledBundles(statePath: string, profileName: string): Set<string> {
  assertDesktopProfileName(profileName)
  return new Set(markersOf(readState(statePath), profileName))
}

/** All bundles that are switched off for a profile, also those that it no longer lists. */
export function switchedOffBundles(userData: string, profileName: string): Set<string> {
  const marked = bundleMarkFiles(userData).flatMap((file) => [...readDesktopDisabledBundles(file, profileName)])
  // Remote control is switched in the manifest, so a listed one is on.
  return new Set(marked.filter((name) => name !== REMOTE_CONTROL_PACKAGE_NAME))
}

/** The profile's bundles as its manifest lists them, with what the marks say about each. */
export function readDesktopProfileBundleInventory(
  bootstrap: DesktopPluginStateBootstrap,
): DesktopBundleInventoryItem[] {
  checkedProfileDir(bootstrap)
  const disabled = switchedOffBundles(bootstrap.userData, bootstrap.profileName)
  return [...new Set(readDesktopProfileBundleNames(bootstrap))].map((packageName) => {
    const mutable = desktopPluginBundleMutable(packageName)
    return { packageName, status: mutable && disabled.has(packageName) ? 'disabled' : 'active', mutable }
  })
}

/** Switches a bundle off for the next start. The user's marks and those of a recovery have a file each. */
export function disableDesktopProfileBundle(
  bootstrap: DesktopPluginStateBootstrap,
  packageName: string,
  authorize: Authorize = () => undefined,
  marks: 'pluginManagement' | 'startupRecovery' = 'pluginManagement',
): Promise<{ packageName: string }> {
  return change(authorize, async (authorizeNow) => {
    const profileDir = checkedProfileDir(bootstrap)
    assertTarget(packageName, 'This Desktop bundle cannot be disabled.')
    if (packageName === REMOTE_CONTROL_PACKAGE_NAME) {
      await withFileLock(manifestPath(profileDir), async () => {
        await authorizeNow()
        assertListed(bootstrap, packageName)
        await removeFromManifest(profileDir, packageName)
      })
    } else {
      const statePath = inUserData(bootstrap.userData, marks)
      await changeMarkers({ bootstrap, statePath, packageName, authorizeNow }, (markers) => {
        if (markers.includes(packageName)) throw new DesktopPluginsError('already-disabled')
        return [...markers, packageName]
      })
    }
    return { packageName }
  })
}

/** Takes one mark of a bundle back, the user's own before a recovery's. Without any it loads at the next start. */
export function enableDesktopProfileBundle(
  bootstrap: DesktopPluginStateBootstrap,
  packageName: string,
  authorize: Authorize = () => undefined,
): Promise<{ packageName: string }> {
  return change(authorize, async (authorizeNow) => {
    checkedProfileDir(bootstrap)
    assertTarget(packageName, 'This Desktop bundle cannot be enabled.')
    const [own, recovery] = bundleMarkFiles(bootstrap.userData)
    const isMarked = (file: string) => readDesktopDisabledBundles(file, bootstrap.profileName).has(packageName)
    const statePath = !isMarked(own) && isMarked(recovery) ? recovery : own
    await changeMarkers({ bootstrap, statePath, packageName, authorizeNow }, (markers) => {
      if (!markers.includes(packageName)) throw new DesktopPluginsError('already-active')
      return markers.filter((name) => name !== packageName)
    })
    return { packageName }
  })
}

/** The files that keep which bundles are switched off, by the user and by a recovery. */
export function bundleMarkFiles(userData: string): [own: string, recovery: string] {
  return [inUserData(userData, 'pluginManagement'), inUserData(userData, 'startupRecovery')]
}

/** Lets bundles load again that the user or a recovery has switched off; answers whether any was. */
export function takeBackMarks(
  userData: string,
  profileName: string,
  packageNames: readonly string[],
): Promise<boolean> {
  const isNamed = (name: string) => packageNames.includes(name)
  return change(
    () => undefined,
    async () => {
      const marked = bundleMarkFiles(userData).filter((file) =>
        [...readDesktopDisabledBundles(file, profileName)].some(isNamed),
      )
      for (const file of marked) {
        await withFileLock(file, async () => {
          const state = readState(file)
          const kept = (markersOf(state, profileName) ?? []).filter((name) => !isNamed(name))
          await writeState(file, withMarkers(state, profileName, kept))
        })
      }
      return marked.length > 0
    },
  )
}

/** Forgets the marks of a profile that is going away. */
export async function clearDesktopProfilePluginState(userData: string, profileName: string): Promise<void> {
  assertDesktopProfileName(profileName)
  if (!isAbsolutePath(userData)) {
    throw new Error('kvr-plugin-desktop: plugin-management user data directory must be absolute and contain no NUL')
  }
  for (const statePath of bundleMarkFiles(userData)) {
    ensurePrivateStateDirectory(statePath)
    await withFileLock(statePath, async () => {
      const state = readState(statePath)
      if (markersOf(state, profileName)) await writeState(statePath, withMarkers(state, profileName, []))
    })
  }
}

/** Runs a change whose failures callers see as plain refusals, except for what `authorize` throws itself. */
async function change<T>(authorize: Authorize, work: (authorizeNow: Authorize) => Promise<T>): Promise<T> {
  let refused = false
  try {
    return await work(async () => {
      try {
        await authorize()
      } catch (error) {
        refused = true
        throw error
      }
    })
  } catch (error) {
    if (refused || error instanceof DesktopPluginsError) throw error
    throw new DesktopPluginsError('persistence-failed', undefined, { cause: error })
  }
}

async function changeMarkers(
  change: {
    bootstrap: DesktopPluginStateBootstrap
    statePath: string
    packageName: string
    authorizeNow: Authorize
  },
  next: (markers: readonly string[]) => string[],
): Promise<void> {
  const { bootstrap, statePath, packageName, authorizeNow } = change
  const { profileName } = bootstrap
  ensurePrivateStateDirectory(statePath)
  await withFileLock(statePath, async () => {
    await authorizeNow()
    assertListed(bootstrap, packageName)
    const state = readState(statePath)
    const markers = next(markersOf(state, profileName) ?? [])
    await writeState(statePath, withMarkers(state, profileName, markers))
  })
}

function assertTarget(packageName: string, immutableMessage: string): void {
  if (!isSafePackageName(packageName)) throw new DesktopPluginsError('invalid-target')
  if (!desktopPluginBundleMutable(packageName)) throw new DesktopPluginsError('immutable-target', immutableMessage)
}

function assertListed(bootstrap: DesktopPluginStateBootstrap, packageName: string): void {
  if (!readDesktopProfileBundleNames(bootstrap).includes(packageName)) throw new DesktopPluginsError('invalid-target')
}

async function removeFromManifest(profileDir: string, packageName: string): Promise<void> {
  const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  const bundles = profileBundles(manifest)
  if (!bundles.includes(packageName)) throw new DesktopPluginsError('invalid-target')
  await writeManifest(
    profileDir,
    withProfileSection(manifest, { bundles: bundles.filter((name) => name !== packageName) }),
  )
}

/**
 * Marks of plugins that are switched off fail every start of every profile when nobody can read them. Nobody changes
 * them then either, so this takes no lock.
 */
export function setDamagedMarksAside(
  statePath: string,
  profileName: string,
  logger: { error(text: string): void },
): void {
  try {
    readDesktopDisabledBundles(statePath, profileName)
  } catch (error) {
    const place = `${statePath}.unreadable`
    moveOverSync(statePath, place)
    logger.error(`kvr-plugin-desktop: plugin marks were put aside (${place}): ${messageOf(error)}`)
  }
}
