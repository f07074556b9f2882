/*
 * Turns a profile folder into the bundle layers that a start loads. The manifest is read and
 * brought up to date, the Market choice and the marks decide which bundles stay, and each of those
 * is resolved and its patches read, in list order. The updated manifest goes back to the caller
 * beside the profile. The profile's own patches come in with the circumstances and are passed on
 * unchanged.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  bundlePatchPaths,
  type LoaderPatch,
  PROFILE_PATCH_FILENAME,
  type ProfileManifest,
  readProfileManifest,
} from '@kestrove-ai/kvr-app-boot'
import { messageOf } from '../../common/message-of.ts'
import { isRecord, isTextList } from '../../common/records.ts'
import {
  currentDesktopManifest,
  DESKTOP_PROFILE_NAME,
  desktopBundleList,
  RETIRED_SCHEDULE_BUNDLE,
  RETIRED_TEAM_BUNDLE,
  withBundles,
} from '../desktop-profile.ts'
import { DESKTOP_PACKAGE_URL, resolveOverlayPackage } from '../packages/package-overlay.ts'
import { DESKTOP_PACKAGE_NAME, QZ_BOT_PACKAGE_NAME, REMOTE_CONTROL_PACKAGE_NAME } from '../product-bundles.ts'
import { activeDesktopProfileLayers } from '../profile-bundles.ts'
import { manifestPath, profileBundles, withProfileSection } from '../profile-manifest.ts'
import { DESKTOP_MARKET_IDENTITIES } from './desktop-market-state.ts'
import type { DesktopMarketProvider } from './market-provider-contract.ts'
import { loadDesktopOverlayPatches } from './patch-file.ts'
import { migrateRemoteControlSelection } from './remote-control.ts'

/** One bundle that loads, from the copy that the overlay selected. */
export interface DesktopProfileLayer {
  packageName: string
  packageDir: string
  /**
   * Empty for the bot, whose patch is built in code and comes from no file.
   */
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
  /**
   * Bundles that the manifest or the selection named but that have no layer, each with its reason.
   */
  skippedBundles: DesktopSkippedBundle[]
  patchPath: string
  /** The profile's own patches. */
  patches: LoaderPatch[]
}

const COMMUNITY_MARKET = DESKTOP_MARKET_IDENTITIES.community.packageName
const KVR_MARKET = DESKTOP_MARKET_IDENTITIES.kvrMarket.packageName
/**
 * currentManifest takes these out of the stored list. The community Market can still run
 * afterwards, because composeMarket inserts its row without a bundle.
 */
const RETIRED_BUNDLES: readonly string[] = [COMMUNITY_MARKET, RETIRED_SCHEDULE_BUNDLE, RETIRED_TEAM_BUNDLE]

/** What decides about a profile beside its manifest. */
export interface ProfileCircumstances {
  disabledBundles: ReadonlySet<string>
  patches: LoaderPatch[]
  /** Those of the whole machine. */
  homePatches: readonly LoaderPatch[]
  platform: NodeJS.Platform
}

/**
 * The manifest as this version wants it: remote control has moved into the bundle list, and bundles
 * that became switches are out of it.
 */
export function currentManifest(
  profileName: string,
  found: ProfileManifest,
  { disabledBundles, patches, homePatches, platform }: ProfileCircumstances,
): ProfileManifest {
  // Only the desktop profile gets this step; the migration and the removal of retired bundles
  // below are for other profiles too.
  const manifest = profileName === DESKTOP_PROFILE_NAME ? currentDesktopManifest(found) : found
  const current = profileBundles(manifest)
  const userPatches = [...patches, ...homePatches]
  // The migration has to see the manifest before desktopRemoteControlMigrated is set on it, and
  // the bundle list before retired names are taken out.
  const bundles = migrateRemoteControlSelection(manifest, current, disabledBundles, userPatches, platform)
  return withBundles(
    withProfileSection(manifest, { desktopRemoteControlMigrated: true }),
    bundles.filter((name) => !RETIRED_BUNDLES.includes(name)),
  )
}

/**
 * Reads a profile with the bundles that may load now. A first-party Market that can't be loaded is
 * reported beside the profile; every other bundle must load.
 */
export function loadRecoveryFilteredProfile(
  profileName: string,
  profileDir: string,
  marketProvider: DesktopMarketProvider,
  circumstances: ProfileCircumstances,
): { profile: LoadedDesktopProfile; manifest: ProfileManifest; kvrMarketFailure?: string } {
  // Kept apart from the updated manifest, because the skipped bundles are worked out from the list
  // as it was found.
  const found = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  const manifest = currentManifest(profileName, found, circumstances)
  const selected = selectBundles(desktopBundleList(profileBundles(manifest)), marketProvider)
  // Remote control is switched by the bundle list, the Market by the user's choice: no mark counts for them.
  const marks = new Set(circumstances.disabledBundles).difference(new Set([REMOTE_CONTROL_PACKAGE_NAME, KVR_MARKET]))
  // Only names go in here. A bundle that is marked off is therefore never resolved, and a broken
  // one can be switched off to let the profile start.
  const active = activeDesktopProfileLayers({ layers: selected.map((packageName) => ({ packageName })) }, marks)
  const layers: DesktopProfileLayer[] = []
  let kvrMarketFailure: string | undefined
  for (const { packageName } of active) {
    try {
      // The URL of the profile's manifest tells the resolution which packages belong to the
      // profile.
      layers.push(loadLayer(packageName, pathToFileURL(manifestPath(profileDir)).href))
    } catch (error) {
      // Only the first-party Market may fail here, since the host can run without it. An error of
      // another bundle ends the loading.
      if (packageName !== KVR_MARKET) throw error
      kvrMarketFailure = messageOf(error)
    }
  }

  const loaded = new Set(layers.map((layer) => layer.packageName))
  // Both lists are needed: a retired bundle is only in the found one, a Market added by choice
  // perhaps only in the selected one. The set keeps a name that is in both from being reported
  // twice.
  const skippedBundles = [...new Set([...profileBundles(found), ...selected])]
    .filter((packageName) => !loaded.has(packageName))
    .map((packageName) => ({
      packageName,
      reason:
        (packageName === KVR_MARKET && kvrMarketFailure) || 'Disabled by Desktop profile selection or startup recovery',
    }))
  const patchPath = path.join(profileDir, PROFILE_PATCH_FILENAME)
  const { patches } = circumstances
  return {
    profile: { name: profileName, dir: profileDir, layers, skippedBundles, patchPath, patches },
    manifest,
    ...(kvrMarketFailure !== undefined && { kvrMarketFailure }),
  }
}

/**
 * Makes the bundle list follow the Market choice. With "disabled", [a, kvrmarket] becomes [a];
 * with "kvr-market", [a] becomes [a, kvrmarket], and a list that already has it keeps its order.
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
  // The package must still resolve, but its package.json is not read. The row has no config, so
  // nativeBotPatches does not let it replace a configuration found in another row.
  if (packageName === QZ_BOT_PACKAGE_NAME) {
    return { packageName, packageDir, patchPaths: [], patches: [{ insert: [{ id: 'bot', name: packageName }] }] }
  }
  const manifest: unknown = JSON.parse(readFileSync(path.join(packageDir, 'package.json'), 'utf8'))
  // The folder was found by name, but its package.json may name another package. The Market must
  // carry its own name before its patches count.
  if (packageName === KVR_MARKET && !(isRecord(manifest) && manifest.name === KVR_MARKET)) {
    throw new Error('kvr-plugin-desktop: selected kvrmarket bundle has an invalid package identity')
  }
  const patch = declaredPatch(manifest)
  if (!patch) {
    throw new Error(
      `kvr-plugin-desktop: profile bundle ${JSON.stringify(packageName)} declares no kvr.bundle in its package.json`,
    )
  }
  const patchPaths = bundlePatchPaths(packageDir, { patch })
  return { packageName, packageDir, patchPaths, patches: patchPaths.flatMap(loadDesktopOverlayPatches) }
}

/**
 * A missing or malformed level falls back to an empty object, so the answer is undefined instead
 * of a TypeError. An empty list counts as no declaration.
 */
function declaredPatch(manifest: unknown): string | string[] | undefined {
  const { kvr } = isRecord(manifest) ? manifest : {}
  const { bundle } = isRecord(kvr) ? kvr : {}
  const { patch } = isRecord(bundle) ? bundle : {}
  return typeof patch === 'string' || (isTextList(patch) && patch.length > 0) ? patch : undefined
}
