/*
 * Turns a profile's manifest, its bundles and the patch files of profile and machine into one
 * ordered list of loader patches, plus the context the host boots with. A start first gathers its
 * circumstances (bundles switched off, patch files, platform), creates the profile's files if
 * there is no manifest, composes, and only then writes the root config and the updated manifest.
 * Composing itself is kept apart from these writes, because the host can call it again through
 * `readPatches` to see what other profile patches would give. Both paths share one `Composition`
 * record, so they differ only in their hooks and in when the circumstances are read.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  type LoaderPatch,
  PROFILE_PATCH_FILENAME,
  type ProfileContext,
  type ProfileManifest,
  type RuntimePackageResolution,
  resolveProfileDir,
  resolveRuntimePackages,
} from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { PROFILE_TEMPLATES } from '@kestrove-ai/kvr-official-bundles'
import { replacePrivateFileSync } from '../../common/private-file.ts'
import {
  cleanDesktopProfilesFallback,
  DESKTOP_PROFILE_NAME,
  NEW_DESKTOP_PROFILE,
  RETIRED_SCHEDULE_BUNDLE,
} from '../desktop-profile.ts'
import { usesDesktopPlatformDefaults } from '../desktop-profile-defaults.ts'
import { type ProfileTemplate, provideProfile } from '../new-profile.ts'
import { DESKTOP_MANIFEST_PATH } from '../packages/package-overlay.ts'
import { readDesktopDisabledBundles } from '../plugins/disabled-bundles.ts'
import {
  LEGACY_QZ_BOT_PACKAGE_NAME,
  LEGACY_REMOTE_CONTROL_PACKAGE_NAME,
  QZ_BOT_PACKAGE_NAME,
  REMOTE_CONTROL_PACKAGE_NAME,
} from '../product-bundles.ts'
import { desktopPluginBundleMutable } from '../profile-bundles.ts'
import { changeManifest, manifestPath } from '../profile-manifest.ts'
import { desktopLayer, WITHOUT_SCHEDULE } from './desktop-layer.ts'
import {
  DEFAULT_DESKTOP_MARKET_SNAPSHOT,
  DESKTOP_MARKET_IDENTITIES,
  desktopMarketSnapshotWithEffective,
} from './desktop-market-state.ts'
import { launcherOverrides } from './launcher-overrides.ts'
import { legacyAgentPresetPatches } from './legacy-agent-presets.ts'
import { allRows, assertUniqueEntryIds, composeRows } from './loader-rows.ts'
import { composeMarket } from './market-provider.ts'
import type { DesktopMarketSnapshot } from './market-provider-contract.ts'
import { assertEffectiveMarketRows, filterMarketProviderPatches } from './market-rows.ts'
import { nativeBotPatches } from './native-bot-profile.ts'
import { type DesktopSkippedOptionalEntry, omitUnresolvedOptionalEntries } from './optional-entries.ts'
import { loadPatchesIfPresent } from './patch-file.ts'
import {
  currentManifest,
  type DesktopProfileLayer,
  type LoadedDesktopProfile,
  loadRecoveryFilteredProfile,
  type ProfileCircumstances,
} from './profile-loading.ts'
import { remoteControlUserPatches } from './remote-control.ts'
import type { DesktopStartupSettings } from './startup-settings.ts'

export { DESKTOP_PROFILE_NAME, desktopBundleList, ensureDesktopProfile } from '../desktop-profile.ts'
export {
  ASTRO_VISUAL_EDITOR_PACKAGE_NAME,
  BROWSER_PACKAGE_NAME,
  DESKTOP_PACKAGE_NAME,
  IMAGEGEN_PACKAGE_NAME,
  KNOWLEDGE_PACKAGE_NAME,
  VELQUARIN_CAPABILITY_PACKAGE_NAME,
  VELQUARIN_PROVIDER_PACKAGE_NAME,
  VELQUARIN_UI_PACKAGE_NAME,
} from '../product-bundles.ts'
export { validateKvrMarketBundlePatches } from './market-rows.ts'
export {
  desktopShellModeFromSettings,
  desktopStartupSettingsFromSettings,
  parseDesktopPort,
  parseDesktopShellMode,
  readDesktopShellMode,
  readDesktopStartupSettings,
} from './startup-settings.ts'

/**
 * Name of the root config within the profile's directory; each start rewrites it as an empty list.
 */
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
   * File URL of the profile's manifest, which makes bare package names resolve from the profile's
   * directory.
   */
  bareModuleBaseUrl: string
  patches: LoaderPatch[]
  /** What runs beside the product itself: bundles, and modules that the user's own patches name. */
  added: string[]
  /**
   * Comes from the machine's patches alone; the profile's own patches do not pass through this
   * omission.
   */
  skippedOptionalEntries: DesktopSkippedOptionalEntry[]
  /**
   * Chosen by `launcherOverrides`; the host gets the same path as `patchPath`.
   */
  settingsDocument: string
  /**
   * The selection as it was passed in, completed with the Market that really takes effect.
   */
  market: DesktopMarketSnapshot
  /**
   * The key is absent, not undefined, when the Market composed without a failure.
   */
  marketFailure?: string
}

interface CompositionHooks {
  /** Stand in for the profile's own patches. */
  profilePatches?: readonly LoaderPatch[]
  /**
   * Belongs to the start alone: `readPatches` builds fresh hooks without it, so a later look at
   * other patches does not report a document again.
   */
  onSettingsDocumentResolved?: (file: string) => void
}

/** What one start, or one look at other patches, composes. */
interface Composition {
  telemetryDisabled: string | undefined
  home: string
  platform: NodeJS.Platform
  profileName: string
  /** Keeps which bundles the user has switched off. */
  pluginStatePath?: string
  /**
   * Its `requested` value picks the Market to compose and also decides how far the user's
   * switched-off marks count.
   */
  marketSelection: DesktopMarketSnapshot
  /** Keeps which bundles a recovery has switched off. */
  recoveryStatePath?: string
  hooks: CompositionHooks
}

const WEB_APP_BUNDLE = '@kestrove-ai/kvr-web-app'
const FORGE_BUNDLE = '@kestrove-ai/kvr-experimental-forge-bundle'
const KVR_MARKET = DESKTOP_MARKET_IDENTITIES.kvrMarket.packageName

/**
 * Composes a profile for a start, and brings its files up to date: one that a template knows is created
 * by its first start.
 */
export async function prepareDesktopProfile(
  telemetryDisabled: string | undefined = process.env.KVR_TELEMETRY_DISABLED,
  home: string = resolveKvrHome(),
  platform: NodeJS.Platform = process.platform,
  profileName: string = DESKTOP_PROFILE_NAME,
  pluginStatePath?: string,
  marketSelection: DesktopMarketSnapshot = DEFAULT_DESKTOP_MARKET_SNAPSHOT,
  recoveryStatePath?: string,
  hooks: CompositionHooks = {},
): Promise<PreparedDesktopProfile> {
  const composition: Composition = {
    telemetryDisabled,
    home,
    platform,
    profileName,
    pluginStatePath,
    marketSelection,
    recoveryStatePath,
    hooks,
  }
  const dir = resolveProfileDir(profileName, home)
  // Read once and used for creating, composing and updating, so that all three decide by the same
  // marks and patches.
  const circumstances = circumstancesOf(composition)
  const bringUpToDate = (found: ProfileManifest) => currentManifest(profileName, found, circumstances)
  if (!existsSync(manifestPath(dir))) {
    // An unknown name throws here, before anything is written for it.
    const { bundles, finish } = templateOf(profileName)
    await provideProfile(dir, { bundles, finish: (manifest) => bringUpToDate(finish(manifest)) })
  }
  // The directory it tidies is shared by the profiles of this home, so only the desktop's own
  // profile triggers it.
  if (profileName === DESKTOP_PROFILE_NAME) cleanDesktopProfilesFallback(home)
  // Composing comes before the two writes below: if it throws, the root config and an existing
  // manifest stay as they were.
  const prepared = composeProfile(composition, circumstances)
  // The root holds no rows of its own: all of them arrive as patches.
  replacePrivateFileSync(prepared.rootConfig, '[]\n')
  await changeManifest(dir, bringUpToDate)
  return prepared
}

/**
 * Of two patches for one row the later wins: bundles in their order, with the desktop's layer right after
 * the web bundle; the Market; the profile's patch; the machine's patch; imported agent presets; and last
 * what the launcher decides. Changes nothing of the profile, as the host asks for this while it runs.
 */
function composeProfile(
  composition: Composition,
  circumstances = circumstancesOf(composition),
): PreparedDesktopProfile {
  const { telemetryDisabled, home, platform, profileName, marketSelection, hooks } = composition
  const { requested } = marketSelection
  const dir = resolveProfileDir(profileName, home)
  const { disabledBundles: disabled, homePatches: machinePatches } = circumstances
  const loaded = loadRecoveryFilteredProfile(profileName, dir, requested, circumstances)
  const { manifest } = loaded
  // The array is copied, and a hook's patches replace the loaded ones completely instead of being
  // added to them. The layers still come from the loaded profile.
  const profile = { ...loaded.profile, patches: [...(hooks.profilePatches ?? loaded.profile.patches)] }
  const bareModuleBaseUrl = pathToFileURL(manifestPath(dir)).href

  // Entries are looked up from the profile's directory, although these patches belong to the whole
  // machine. What is left out is reported as `skippedOptionalEntries`.
  const optional = omitUnresolvedOptionalEntries(machinePatches, bareModuleBaseUrl)
  // The desktop's layer gets the user's patches as they are before the remote control and Market
  // filters below.
  const desktop = desktopLayer(manifest, disabled, [...profile.patches, ...optional.patches])
  const bundles = filterMarketProviderPatches(bundlePatches(profile.layers, desktop))
  // The bundle list alone decides this. Without the package among the layers, user patches for
  // remote control are dropped rather than applied to a row that is not there.
  const remoteControl = profile.layers.some((layer) => layer.packageName === REMOTE_CONTROL_PACKAGE_NAME)
  const ofUser = (patches: readonly LoaderPatch[]) =>
    filterMarketProviderPatches(remoteControlUserPatches(patches, remoteControl))
  const own = ofUser(profile.patches)
  const machine = ofUser(optional.patches)
  // The machine's patches follow the profile's, so for one row that both configure the machine's
  // value wins.
  const userPatches = [...own.patches, ...machine.patches]

  // A reference to a Market provider that was filtered out of any of the three sources counts as a
  // conflict. The KVR Market's own patches enter only here, as `bundlePatches` leaves that layer
  // out.
  const market = composeMarket(requested, {
    conflict: [bundles, own, machine].some((filtered) => filtered.removedProviderReference),
    profilePackageUrl: bareModuleBaseUrl,
    kvrMarketPatches: profile.layers.find((layer) => layer.packageName === KVR_MARKET)?.patches,
    kvrMarketFailure: loaded.kvrMarketFailure,
  })

  const selected = [...bundles.patches, ...market.patches, ...userPatches]
  const installed = manifest.dependencies ?? {}
  // Either the current or the legacy package among the installed dependencies is enough.
  // `Object.hasOwn` keeps inherited property names from counting.
  const legacyBot = [QZ_BOT_PACKAGE_NAME, LEGACY_QZ_BOT_PACKAGE_NAME].some((name) => Object.hasOwn(installed, name))
  // The presets are derived from `selected` and placed after it, so they win over it. The patches
  // that remove the schedule come after everything else here, so no earlier patch can bring its
  // rows back.
  const composed: LoaderPatch[] = [
    ...nativeBotPatches([...selected, ...legacyAgentPresetPatches(home, selected)], legacyBot),
    ...(disabled.has(RETIRED_SCHEDULE_BUNDLE) ? WITHOUT_SCHEDULE : []),
  ]
  // The checks run on the composed rows, since an id may be unique within each source and still
  // clash once they are put together. The launcher's patches are made from these rows and are not
  // part of what is checked.
  const rows = composeRows(composed)
  assertUniqueEntryIds(rows)
  assertEffectiveMarketRows(rows, market.effective)

  // Rows are handed over by id; a row without a string id cannot be looked up and is left out of
  // the map. The result is appended after `composed`, which gives the launcher the last word.
  const { patches, settingsDocument, mode, port } = launcherOverrides({
    rows: new Map(rows.flatMap((row) => (typeof row.id === 'string' ? [[row.id, row]] : []))),
    platform,
    home,
    profileDir: dir,
    usesPlatformDefaults: profileName === DESKTOP_PROFILE_NAME && usesDesktopPlatformDefaults(manifest),
    userPatches,
    telemetryDisabled,
    onSettingsDocumentResolved: hooks.onSettingsDocumentResolved,
  })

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
    // No circumstances are passed, so they are read again: marks and machine patches changed since
    // the start are seen. A candidate without patches falls back to the profile's own. For
    // example, `{ patches: [] }` composes with no profile patches, while `undefined` composes with
    // those on disk.
    readPatches: (candidate) =>
      composeProfile({ ...composition, hooks: { profilePatches: candidate?.patches } }).patches,
  }
  return {
    homeDir: home,
    profile,
    profileContext,
    rootConfig: path.join(dir, DESKTOP_PROFILE_ROOT),
    bareModuleBaseUrl,
    // Whoever gets them may change them.
    patches: structuredClone([...composed, ...patches]),
    added: addedPlugins(profile.layers, userPatches),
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
  // Uses the same anchor as `profileContext`, so host and resolution look up packages from one
  // installation.
  return resolveRuntimePackages({ installAnchor: desktopInstallAnchor, home, profile })
}

/** How a profile of that name is created. */
function templateOf(profileName: string): ProfileTemplate {
  if (profileName === DESKTOP_PROFILE_NAME) return NEW_DESKTOP_PROFILE
  // `Object.hasOwn` makes a name such as `constructor` an unknown profile instead of finding an
  // inherited member.
  const template = Object.hasOwn(PROFILE_TEMPLATES, profileName) && PROFILE_TEMPLATES[profileName]
  if (!template) throw new Error(`kvr-plugin-desktop: profile ${JSON.stringify(profileName)} does not exist`)
  return { bundles: template.bundles, finish: (manifest) => manifest }
}

/**
 * Only reads. The two patch files have the same name, one in the profile's directory and one
 * directly in the home.
 */
function circumstancesOf(composition: Composition): ProfileCircumstances {
  const { home, profileName, platform } = composition
  return {
    disabledBundles: disabledBundles(composition),
    patches: loadPatchesIfPresent(path.join(resolveProfileDir(profileName, home), PROFILE_PATCH_FILENAME)),
    homePatches: loadPatchesIfPresent(path.join(home, PROFILE_PATCH_FILENAME)),
    platform,
  }
}

/**
 * The bundles that stay out of this start. What a recovery switched off always counts; the user's
 * own marks can only be taken back in the community Market, so without it just remote control's do.
 */
function disabledBundles(composition: Composition): ReadonlySet<string> {
  // With `a` recovered and `b` plus remote control marked, the community Market gives all three;
  // any other selection gives `a` and remote control, and `b` starts again. Remote control counts
  // under its current and its legacy name, as the mark may have been made under either.
  const { profileName, marketSelection, pluginStatePath, recoveryStatePath } = composition
  const read = (file: string | undefined) =>
    file === undefined ? new Set<string>() : readDesktopDisabledBundles(file, profileName)
  const marked = read(pluginStatePath)
  const recovered = read(recoveryStatePath)
  if (marketSelection.requested === 'community-market') return recovered.union(marked)
  return recovered.union(
    marked.intersection(new Set([REMOTE_CONTROL_PACKAGE_NAME, LEGACY_REMOTE_CONTROL_PACKAGE_NAME])),
  )
}

function addedPlugins(layers: readonly DesktopProfileLayer[], userPatches: readonly LoaderPatch[]): string[] {
  // The user's patches are composed on their own, so rows of the bundles do not appear as added
  // modules.
  const bundles = layers.map(({ packageName }) => packageName).filter(desktopPluginBundleMutable)
  // Only a literal `true` takes a row out. One whose `disabled` is an expression still counts,
  // since it is not evaluated here.
  const rows = [...allRows(composeRows(userPatches))].filter(({ disabled }) => disabled !== true)
  // A row without a name adds nothing: rows named `m` and unnamed give just `m`.
  return [...bundles, ...rows.flatMap(({ name }) => name ?? [])]
}

function bundlePatches(layers: readonly DesktopProfileLayer[], desktop: readonly LoaderPatch[]): LoaderPatch[] {
  // The desktop's patches hang on this layer; without it they would silently be missing from the
  // result.
  if (!layers.some((layer) => layer.packageName === WEB_APP_BUNDLE)) {
    throw new Error(`kvr-plugin-desktop: desktop profile is missing ${WEB_APP_BUNDLE}`)
  }
  // Layers keep their order, and extra patches come right after those of their own bundle. They
  // therefore override that bundle, while a later bundle can still override them.
  return layers
    .filter((layer) => layer.packageName !== KVR_MARKET)
    .flatMap(({ packageName, patches }) => [
      ...patches,
      ...(packageName === FORGE_BUNDLE ? [{ id: 'worktree', config: { retainOnArchive: true } }] : []),
      ...(packageName === WEB_APP_BUNDLE ? desktop : []),
    ])
}
