/*
 * Composes everything the host needs to boot one profile: it prepares the directory, loads the
 * bundles, merges their patches with those of the Market, the profile and the machine, and lets
 * the launcher add the last ones. The merged rows serve only for checks and as input to the
 * launcher's decisions; what goes to the host is the ordered list of patches. Composing also
 * writes to disk, and it runs again whenever the host calls readPatches, so its steps have to bear
 * repetition. Package copies are resolved separately, from the finished profile.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  type LoaderPatch,
  PROFILE_PATCH_FILENAME,
  type ProfileContext,
  type RuntimePackageResolution,
  readProfileManifest,
  resolveProfileDir,
  resolveRuntimePackages,
} from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { DESKTOP_MANIFEST_PATH } from '../packages/package-overlay.ts'
import { readDesktopDisabledBundles } from '../plugins/disabled-bundles.ts'
import {
  cleanDesktopProfilesFallback,
  DESKTOP_PROFILE_NAME,
  ensureDesktopProfile,
  RETIRED_SCHEDULE_BUNDLE,
} from '../profiles/desktop-profile.ts'
import { usesDesktopPlatformDefaults } from '../profiles/desktop-profile-defaults.ts'
import {
  DESKTOP_PACKAGE_NAME,
  LEGACY_QZ_BOT_PACKAGE_NAME,
  LEGACY_REMOTE_CONTROL_PACKAGE_NAME,
  QZ_BOT_PACKAGE_NAME,
  REMOTE_CONTROL_PACKAGE_NAME,
} from '../profiles/product-bundles.ts'
import { desktopLayer, WITHOUT_SCHEDULE } from './desktop-layer.ts'
import {
  DEFAULT_DESKTOP_MARKET_SNAPSHOT,
  DESKTOP_MARKET_IDENTITIES,
  type DesktopMarketProvider,
  type DesktopMarketSnapshot,
  desktopMarketSnapshotWithEffective,
} from './desktop-market-state.ts'
import { launcherOverrides } from './launcher-overrides.ts'
import { legacyAgentPresetPatches } from './legacy-agent-presets.ts'
import { assertUniqueEntryIds, composeRows } from './loader-rows.ts'
import { composeMarket } from './market-provider.ts'
import { assertEffectiveMarketRows, filterMarketProviderPatches } from './market-rows.ts'
import { nativeBotPatches } from './native-bot-profile.ts'
import { type DesktopSkippedOptionalEntry, omitUnresolvedOptionalEntries } from './optional-entries.ts'
import { loadPatchesIfPresent } from './patch-file.ts'
import { type DesktopProfileLayer, type LoadedDesktopProfile, loadRecoveryFilteredProfile } from './profile-loading.ts'
import { remoteControlUserPatches } from './remote-control.ts'
import type { DesktopStartupSettings } from './startup-settings.ts'

export { DESKTOP_PROFILE_NAME, desktopBundleList, ensureDesktopProfile } from '../profiles/desktop-profile.ts'
export {
  ASTRO_VISUAL_EDITOR_PACKAGE_NAME,
  BROWSER_PACKAGE_NAME,
  DESKTOP_PACKAGE_NAME,
  IMAGEGEN_PACKAGE_NAME,
  KNOWLEDGE_PACKAGE_NAME,
  VELQUARIN_CAPABILITY_PACKAGE_NAME,
  VELQUARIN_PROVIDER_PACKAGE_NAME,
  VELQUARIN_UI_PACKAGE_NAME,
} from '../profiles/product-bundles.ts'
export { validateKvrMarketBundlePatches } from './market-rows.ts'
export {
  desktopShellModeFromSettings,
  desktopStartupSettingsFromSettings,
  parseDesktopPort,
  parseDesktopShellMode,
  readDesktopShellMode,
  readDesktopStartupSettings,
} from './startup-settings.ts'

export const DESKTOP_PROFILE_ROOT = 'ravlin.yml'

/** The installation's side of every package look-up. */
export const desktopInstallAnchor = DESKTOP_MANIFEST_PATH

/** One profile, ready for the host's boot. */
export interface PreparedDesktopProfile extends DesktopStartupSettings {
  homeDir: string
  profile: LoadedDesktopProfile
  /** What the host gets to know; the launcher adds the package manager. */
  profileContext: Omit<ProfileContext, 'packageManager'>
  rootConfig: string
  /**
   * File URL of the profile's package.json, from which package names in the patches are looked up.
   */
  bareModuleBaseUrl: string
  patches: LoaderPatch[]
  skippedOptionalEntries: DesktopSkippedOptionalEntry[]
  settingsDocument: string
  market: DesktopMarketSnapshot
  marketFailure?: string
}

/**
 * Lets readPatches compose the profile with other patches than those on disk.
 */
interface CompositionHooks {
  /** Stand in for the profile's own patches. */
  profilePatches?: readonly LoaderPatch[]
  onSettingsDocumentResolved?: (file: string) => void
}

const WEB_APP_BUNDLE = '@kestrove-ai/kvr-web-app'
const FORGE_BUNDLE = '@kestrove-ai/kvr-experimental-forge-bundle'
const KVR_MARKET = DESKTOP_MARKET_IDENTITIES.kvrMarket.packageName

/**
 * Composes a profile. Of two patches for one row the later wins: bundles in their order, with the
 * desktop's layer right after the web bundle; the Market; the profile's patch; the machine's patch;
 * imported agent presets; and last what the launcher decides.
 */
export function prepareDesktopProfile(
  telemetryDisabled: string | undefined = process.env.KVR_TELEMETRY_DISABLED,
  home: string = resolveKvrHome(),
  platform: NodeJS.Platform = process.platform,
  profileName: string = DESKTOP_PROFILE_NAME,
  pluginStatePath?: string,
  marketSelection: DesktopMarketSnapshot = DEFAULT_DESKTOP_MARKET_SNAPSHOT,
  recoveryStatePath?: string,
  hooks: CompositionHooks = {},
): PreparedDesktopProfile {
  const { requested } = marketSelection
  const isDesktop = profileName === DESKTOP_PROFILE_NAME
  const dir = isDesktop ? ensureDesktopProfile(home) : resolveProfileDir(profileName, home)
  // For another profile the manifest may not exist until loading creates it from a template, so it
  // must not be read here; the isDesktop test comes first for that reason.
  const usesPlatformDefaults = isDesktop && usesDesktopPlatformDefaults(readProfileManifest(DESKTOP_PACKAGE_NAME, dir))
  if (isDesktop) cleanDesktopProfilesFallback(home)

  const disabled = disabledBundles(profileName, requested, pluginStatePath, recoveryStatePath)
  const machinePatches = loadPatchesIfPresent(path.join(home, PROFILE_PATCH_FILENAME))
  // Takes the machine's patches as they are in the file, because the migration inside has to see
  // them before any filter below.
  const loaded = loadRecoveryFilteredProfile(profileName, dir, disabled, requested, platform, machinePatches)
  // Only undefined falls back to the patches from disk; an empty list from the hook means that the
  // profile has none. The migration inside the load has still seen the file's own patches.
  const profile = { ...loaded.profile, patches: [...(hooks.profilePatches ?? loaded.profile.patches)] }

  // The root holds no rows of its own: all of them arrive as patches.
  const rootConfig = path.join(dir, DESKTOP_PROFILE_ROOT)
  // Replaces whatever the file held, at each composition.
  writeFileSync(rootConfig, '[]\n')
  const bareModuleBaseUrl = pathToFileURL(path.join(dir, 'package.json')).href

  // Loading may have rewritten the manifest.
  const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, dir)
  // Only the machine's patches go through this; an entry in the profile's own patches is not left
  // out here. What was skipped is reported in the result.
  const optional = omitUnresolvedOptionalEntries(machinePatches, bareModuleBaseUrl)
  const desktop = desktopLayer(manifest, disabled, [...profile.patches, ...optional.patches])
  const bundles = filterMarketProviderPatches(bundlePatches(profile.layers, desktop))
  // Asks the loaded layers and not the manifest, so a remote control that is listed but switched
  // off counts as absent.
  const remoteControl = profile.layers.some((layer) => layer.packageName === REMOTE_CONTROL_PACKAGE_NAME)
  // The profile's and the machine's patches are filtered separately but in the same way, so each
  // keeps its own note of a removed provider reference for the conflict check below.
  const ofUser = (patches: readonly LoaderPatch[]) =>
    filterMarketProviderPatches(remoteControlUserPatches(patches, remoteControl))
  const own = ofUser(profile.patches)
  const machine = ofUser(optional.patches)
  const userPatches = [...own.patches, ...machine.patches]

  // A provider reference removed from any of the three sources counts as a conflict. When
  // kvrmarket did not load, its patches are undefined here and the failure message tells why.
  const market = composeMarket(requested, {
    conflict: [bundles, own, machine].some((filtered) => filtered.removedProviderReference),
    profilePackageUrl: bareModuleBaseUrl,
    kvrMarketPatches: profile.layers.find((layer) => layer.packageName === KVR_MARKET)?.patches,
    kvrMarketFailure: loaded.kvrMarketFailure,
  })

  // The user's patches come after the Market's and so win over them.
  const selected = [...bundles.patches, ...market.patches, ...userPatches]
  const installed = manifest.dependencies ?? {}
  // Looks at the dependencies in the manifest, not at the loaded layers: an installed bot package
  // counts under its present or its legacy name, even when its bundle is off.
  const legacyBot = [QZ_BOT_PACKAGE_NAME, LEGACY_QZ_BOT_PACKAGE_NAME].some((name) => Object.hasOwn(installed, name))
  // The presets are worked out from the patches selected so far and placed behind them. The
  // schedule's removal comes after everything, so that no patch of the user can bring it back once
  // the bundle is disabled.
  const composed: LoaderPatch[] = [
    ...nativeBotPatches([...selected, ...legacyAgentPresetPatches(home, selected)], legacyBot),
    ...(disabled.has(RETIRED_SCHEDULE_BUNDLE) ? WITHOUT_SCHEDULE : []),
  ]
  const rows = composeRows(composed)
  // Has to come before the map below, which would silently keep only the last of two rows with the
  // same id.
  assertUniqueEntryIds(rows)
  // Compares the rows with the provider that was really composed, not with the requested one.
  assertEffectiveMarketRows(rows, market.effective)

  // Rows without a text id cannot be looked up and are left out of the map, though they stay in
  // the composed patches.
  const { patches, settingsDocument, mode, port } = launcherOverrides({
    rows: new Map(rows.flatMap((row) => (typeof row.id === 'string' ? [[row.id, row]] : []))),
    platform,
    home,
    profileDir: dir,
    usesPlatformDefaults,
    userPatches,
    telemetryDisabled,
    onSettingsDocumentResolved: hooks.onSettingsDocumentResolved,
  })

  // Its patchPath is the settings document that the launcher decided on, not the profile's own
  // patch file, and startedBundles names only layers that really loaded.
  const profileContext: PreparedDesktopProfile['profileContext'] = {
    name: profileName,
    dir,
    patchPath: settingsDocument,
    installAnchor: desktopInstallAnchor,
    cwd: process.cwd(),
    home,
    startedBundles: profile.layers.map((layer) => layer.packageName),
    overlays: [],
    telemetryDisabledEnv: telemetryDisabled,
    // Runs the whole composition again with the candidate's patches in place of the profile's, or
    // with those on disk when there is no candidate. All other arguments stay as they were at this
    // start, but files are read afresh. The settings hook is not passed on, so it is not called a
    // second time.
    readPatches: (candidate) =>
      prepareDesktopProfile(
        telemetryDisabled,
        home,
        platform,
        profileName,
        pluginStatePath,
        marketSelection,
        recoveryStatePath,
        { profilePatches: candidate?.patches },
      ).patches,
  }
  // The patches are cloned so that a host that changes them cannot alter the loaded layers or
  // shared constants such as WITHOUT_SCHEDULE. The launcher's patches stand last and therefore
  // win.
  return {
    homeDir: home,
    profile,
    profileContext,
    rootConfig,
    bareModuleBaseUrl,
    patches: structuredClone([...composed, ...patches]),
    skippedOptionalEntries: optional.skipped,
    mode,
    port,
    settingsDocument,
    market: desktopMarketSnapshotWithEffective(marketSelection, market.effective),
    ...(market.failure !== undefined && { marketFailure: market.failure }),
  }
}

/** The copies of the host and of the profile's bundles that this start runs. */
export async function resolveDesktopProfilePackages(
  home: string,
  profile: LoadedDesktopProfile,
): Promise<RuntimePackageResolution> {
  return resolveRuntimePackages({ installAnchor: desktopInstallAnchor, home, profile })
}

/**
 * The bundles that stay out of this start. What a recovery switched off always counts; the user's
 * own marks can only be taken back in the community Market, so without it just remote control's do.
 */
function disabledBundles(
  profileName: string,
  requested: DesktopMarketProvider,
  pluginStatePath: string | undefined,
  recoveryStatePath: string | undefined,
): ReadonlySet<string> {
  const read = (file: string | undefined) =>
    file === undefined ? new Set<string>() : readDesktopDisabledBundles(file, profileName)
  const marked = read(pluginStatePath)
  // Without a recovery file the marks all count, whichever Market is requested.
  if (recoveryStatePath === undefined) return marked
  const recovered = read(recoveryStatePath)
  if (requested === 'community-market') return recovered.union(marked)
  // With a recovered and b and remote control marked, this gives a and remote control; under the
  // community Market the line above gives all three.
  return recovered.union(
    marked.intersection(new Set([REMOTE_CONTROL_PACKAGE_NAME, LEGACY_REMOTE_CONTROL_PACKAGE_NAME])),
  )
}

function bundlePatches(layers: readonly DesktopProfileLayer[], desktop: readonly LoaderPatch[]): LoaderPatch[] {
  // The desktop's layer is attached to the web bundle, so without that bundle its patches would
  // vanish without a word.
  if (!layers.some((layer) => layer.packageName === WEB_APP_BUNDLE)) {
    throw new Error(`kvr-plugin-desktop: desktop profile is missing ${WEB_APP_BUNDLE}`)
  }
  // The kvrmarket layer is left out because composeMarket receives its patches and places them
  // behind the bundles. For the web bundle followed by the forge bundle the order is: web patches,
  // the desktop's layer, forge patches, then the worktree setting, which thus wins over the forge
  // bundle's own.
  return layers
    .filter((layer) => layer.packageName !== KVR_MARKET)
    .flatMap(({ packageName, patches }) => [
      ...patches,
      ...(packageName === FORGE_BUNDLE ? [{ id: 'worktree', config: { retainOnArchive: true } }] : []),
      ...(packageName === WEB_APP_BUNDLE ? desktop : []),
    ])
}
