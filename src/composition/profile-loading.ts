/*
 * Turns a profile directory into the bundle layers, the patches and the list of skipped bundles
 * that a start works with. A missing manifest is first created from a template; then the manifest
 * is read, migrated and written back if needed, and only after that are bundles chosen and loaded
 * one by one. A bundle that fails to load can therefore end the call with the migrated manifest
 * already on disk.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  bundlePatchPaths,
  initProfile,
  type LoaderPatch,
  PROFILE_PATCH_FILENAME,
  type ProfileManifest,
  readProfileManifest,
  writeProfileManifest,
} from '@kestrove-ai/kvr-app-boot'
import { PROFILE_TEMPLATES } from '@kestrove-ai/kvr-official-bundles'
import { messageOf } from '../common/message-of.ts'
import { isRecord, isTextList } from '../common/records.ts'
import { DESKTOP_PACKAGE_URL, resolveOverlayPackage } from '../packages/package-overlay.ts'
import {
  desktopBundleList,
  isSameList,
  RETIRED_SCHEDULE_BUNDLE,
  RETIRED_TEAM_BUNDLE,
  withBundles,
} from '../profiles/desktop-profile.ts'
import { DESKTOP_PACKAGE_NAME, QZ_BOT_PACKAGE_NAME, REMOTE_CONTROL_PACKAGE_NAME } from '../profiles/product-bundles.ts'
import { activeDesktopProfileLayers } from '../profiles/profile-bundles.ts'
import { profileBundles, profileSection, withProfileSection } from '../profiles/profile-manifest.ts'
import { DESKTOP_MARKET_IDENTITIES, type DesktopMarketProvider } from './desktop-market-state.ts'
import { loadDesktopOverlayPatches, loadPatchesIfPresent } from './patch-file.ts'
import { migrateRemoteControlSelection } from './remote-control.ts'

/** One bundle that loads, from the copy that the overlay selected. */
export interface DesktopProfileLayer {
  packageName: string
  packageDir: string
  patchPaths: string[]
  patches: LoaderPatch[]
}

export interface DesktopSkippedBundle {
  packageName: string
  reason: string
}

/** A profile as the host's package resolution takes it. */
export interface LoadedDesktopProfile {
  name: string
  dir: string
  layers: DesktopProfileLayer[]
  skippedBundles: DesktopSkippedBundle[]
  /**
   * Filled in whether or not a file lies there.
   */
  patchPath: string
  /** The profile's own patches. */
  patches: LoaderPatch[]
}

const COMMUNITY_MARKET = DESKTOP_MARKET_IDENTITIES.community.packageName
const KVR_MARKET = DESKTOP_MARKET_IDENTITIES.kvrMarket.packageName
const RETIRED_BUNDLES: readonly string[] = [COMMUNITY_MARKET, RETIRED_SCHEDULE_BUNDLE, RETIRED_TEAM_BUNDLE]

/**
 * Reads a profile with the bundles that may load now. A first-party Market that can't be loaded is
 * reported beside the profile; every other bundle must load.
 */
export function loadRecoveryFilteredProfile(
  profileName: string,
  profileDir: string,
  disabledBundles: ReadonlySet<string>,
  marketProvider: DesktopMarketProvider,
  platform: NodeJS.Platform,
  homePatches: readonly LoaderPatch[],
): { profile: LoadedDesktopProfile; kvrMarketFailure?: string } {
  const manifestPath = path.join(profileDir, 'package.json')
  if (!existsSync(manifestPath)) createFromTemplate(profileName, profileDir)
  const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  const current = profileBundles(manifest)
  const patchPath = path.join(profileDir, PROFILE_PATCH_FILENAME)
  const patches = loadPatchesIfPresent(patchPath)

  // The migration looks at the patches as well as the bundle list, so both patch files have to be
  // read by now; the home patches follow the profile's own.
  const migrated = migrateRemoteControlSelection(
    manifest,
    current,
    disabledBundles,
    [...patches, ...homePatches],
    platform,
  )
  writeMigration(profileDir, manifest, current, migrated)

  const selected = selectBundles(desktopBundleList(migrated), marketProvider)
  // Remote control is switched by the bundle list, the Market by the user's choice: no mark counts for them.
  const marks = new Set(disabledBundles).difference(new Set([REMOTE_CONTROL_PACKAGE_NAME, KVR_MARKET]))
  // Works on names alone, before any package is resolved, so a bundle that is dropped here cannot
  // fail the load.
  const active = activeDesktopProfileLayers({ layers: selected.map((packageName) => ({ packageName })) }, marks)
  const layers: DesktopProfileLayer[] = []
  let kvrMarketFailure: string | undefined
  for (const { packageName } of active) {
    try {
      layers.push(loadLayer(packageName, pathToFileURL(manifestPath).href))
    } catch (error) {
      // Only the first-party Market may fail without ending the load. Its layer is then simply
      // absent, since loadLayer throws before anything is pushed.
      if (packageName !== KVR_MARKET) throw error
      kvrMarketFailure = messageOf(error)
    }
  }

  const loaded = new Set(layers.map((layer) => layer.packageName))
  // Starts from the list as it stood before the migration, so names that were dropped on the way
  // are reported too. With current [a, kvr-community-market], selected [a, kvrmarket] and a
  // failing kvrmarket, the result holds kvr-community-market with the general reason and kvrmarket
  // with its own error message.
  const skippedBundles = [...new Set([...current, ...selected])]
    .filter((packageName) => !loaded.has(packageName))
    .map((packageName) => ({
      packageName,
      reason:
        (packageName === KVR_MARKET && kvrMarketFailure) || 'Disabled by Desktop profile selection or startup recovery',
    }))
  return {
    profile: { name: profileName, dir: profileDir, layers, skippedBundles, patchPath, patches },
    ...(kvrMarketFailure !== undefined && { kvrMarketFailure }),
  }
}

function createFromTemplate(profileName: string, profileDir: string): void {
  // The own-property check keeps a profile name such as "constructor" from finding an inherited
  // member of the object and passing for a template.
  const template = Object.hasOwn(PROFILE_TEMPLATES, profileName) && PROFILE_TEMPLATES[profileName]
  if (!template) throw new Error(`kvr-plugin-desktop: profile ${JSON.stringify(profileName)} does not exist`)
  initProfile(profileDir, template.bundles)
}

/** Records once that remote control has moved into the bundle list, and drops what became a switch. */
function writeMigration(
  profileDir: string,
  manifest: ProfileManifest,
  current: readonly string[],
  migrated: readonly string[],
): void {
  const { desktopRemoteControlMigrated, desktopAgentTeamEnabled } = profileSection(manifest)
  const bundles = migrated.filter((name) => !RETIRED_BUNDLES.includes(name))
  const settled =
    desktopRemoteControlMigrated === true && desktopAgentTeamEnabled !== undefined && isSameList(current, bundles)
  // A manifest that is already settled is not written again, so an ordinary start leaves it
  // untouched.
  if (settled) return
  const changed = withProfileSection(manifest, { desktopRemoteControlMigrated: true })
  writeProfileManifest(profileDir, withBundles(changed, bundles))
}

/**
 * Makes the list follow the chosen provider, whatever the manifest says. For 'kvr-market', [a]
 * becomes [a, kvrmarket], while a kvrmarket already listed keeps its place; for the other
 * providers it is taken out. The community Market never loads as a layer, even when it is the one
 * requested.
 */
function selectBundles(bundles: readonly string[], marketProvider: DesktopMarketProvider): string[] {
  const selected = bundles.filter((name) => name !== COMMUNITY_MARKET)
  if (marketProvider !== 'kvr-market') return selected.filter((name) => name !== KVR_MARKET)
  return selected.includes(KVR_MARKET) ? selected : [...selected, KVR_MARKET]
}

function loadLayer(packageName: string, profilePackageUrl: string): DesktopProfileLayer {
  const { packageDir } = resolveOverlayPackage(packageName, {
    installPackageUrl: DESKTOP_PACKAGE_URL,
    profilePackageUrl,
  }).selected
  // This bundle gets its single row here, so its package.json is not read and needs no kvr.bundle;
  // the package itself still has to resolve.
  if (packageName === QZ_BOT_PACKAGE_NAME) {
    return { packageName, packageDir, patchPaths: [], patches: [{ insert: [{ id: 'bot', name: packageName }] }] }
  }
  const manifest: unknown = JSON.parse(readFileSync(path.join(packageDir, 'package.json'), 'utf8'))
  // The error thrown here is caught by loadRecoveryFilteredProfile and becomes kvrMarketFailure.
  if (packageName === KVR_MARKET && !(isRecord(manifest) && manifest.name === KVR_MARKET)) {
    throw new Error('kvr-plugin-desktop: selected kvrmarket bundle has an invalid package identity')
  }
  const patch = declaredPatch(manifest)
  if (!patch) {
    throw new Error(
      `kvr-plugin-desktop: profile bundle ${JSON.stringify(packageName)} declares no kvr.bundle in its package.json`,
    )
  }
  // The files are read in the order of these paths, which matters because of two patches for one
  // row the later wins.
  const patchPaths = bundlePatchPaths(packageDir, { patch })
  return { packageName, packageDir, patchPaths, patches: patchPaths.flatMap(loadDesktopOverlayPatches) }
}

/**
 * Each level falls back to an empty object, so a manifest without kvr or bundle, or with something
 * else in their place, gives undefined instead of a TypeError. An empty list gives undefined too,
 * and an empty string is turned down by the caller's check.
 */
function declaredPatch(manifest: unknown): string | string[] | undefined {
  const { kvr } = isRecord(manifest) ? manifest : {}
  const { bundle } = isRecord(kvr) ? kvr : {}
  const { patch } = isRecord(bundle) ? bundle : {}
  return typeof patch === 'string' || (isTextList(patch) && patch.length > 0) ? patch : undefined
}
