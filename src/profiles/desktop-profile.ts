import { type Dirent, lstatSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { type ProfileManifest, resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { withDesktopPlatformDefaults } from './desktop-profile-defaults.ts'
import { type ProfileTemplate, provideProfile } from './new-profile.ts'
import {
  DESKTOP_BASE_BUNDLES,
  DESKTOP_PACKAGE_NAME,
  IMAGEGEN_PACKAGE_NAME,
  LEGACY_QZ_BOT_PACKAGE_NAME,
} from './product-bundles.ts'
import { changeManifest, profileBundles, profileSection, withProfileSection } from './profile-manifest.ts'

export const DESKTOP_PROFILE_NAME = 'desktop'

/** Features that were bundles once and are switches now. */
export const RETIRED_SCHEDULE_BUNDLE = '@kestrove-ai/kvr-experimental-schedule-bundle'
export const RETIRED_TEAM_BUNDLE = '@kestrove-ai/kvr-experimental-agent-team-profile'

const PLACED_OR_DROPPED: ReadonlySet<string> = new Set([
  ...DESKTOP_BASE_BUNDLES,
  IMAGEGEN_PACKAGE_NAME,
  DESKTOP_PACKAGE_NAME,
  LEGACY_QZ_BOT_PACKAGE_NAME,
  '@kestrove-ai/kvr-desktop-app',
  RETIRED_SCHEDULE_BUNDLE,
  RETIRED_TEAM_BUNDLE,
])

export const NEW_DESKTOP_PROFILE: ProfileTemplate = {
  bundles: DESKTOP_BASE_BUNDLES,
  finish: (manifest) => withDesktopPlatformDefaults(withProfileSection(manifest, { desktopAgentTeamEnabled: true })),
}

/** Creates the profile "desktop", or brings an old one up to date; answers its directory. */
export async function ensureDesktopProfile(home: string = resolveKvrHome()): Promise<string> {
  const directory = resolveProfileDir(DESKTOP_PROFILE_NAME, home)
  await provideProfile(directory, NEW_DESKTOP_PROFILE)
  await changeManifest(directory, currentDesktopManifest)
  return directory
}

/** The manifest of "desktop" as this version wants it. */
export function currentDesktopManifest(found: ProfileManifest): ProfileManifest {
  return withBundles(found, desktopBundleList(profileBundles(found)))
}

/** The product's bundles in their own order, then what the profile adds to them. */
export function desktopBundleList(current: readonly string[]): string[] {
  return [
    ...DESKTOP_BASE_BUNDLES,
    ...current.filter((name) => name === IMAGEGEN_PACKAGE_NAME),
    ...current.filter((name) => !PLACED_OR_DROPPED.has(name)),
  ]
}

/** The manifest with another bundle list; a retired bundle of the old list leaves its feature switched on. */
export function withBundles(manifest: ProfileManifest, bundles: readonly string[]): ProfileManifest {
  const former = profileBundles(manifest)
  const { desktopAgentTeamEnabled = former.includes(RETIRED_TEAM_BUNDLE) } = profileSection(manifest)
  return withProfileSection(manifest, {
    bundles,
    desktopAgentTeamEnabled,
    ...(former.includes(RETIRED_SCHEDULE_BUNDLE) && { desktopScheduleEnabled: true }),
  })
}

/**
 * Clears copied packages out of the directory that all profiles fall back to. The host keeps links
 * there and refuses to replace real directories, which earlier versions left behind.
 */
export function cleanDesktopProfilesFallback(home: string): void {
  const directory = path.join(home, 'profiles', 'node_modules')
  // A link may lead to the user's own packages.
  if (!lstatSync(directory, { throwIfNoEntry: false })?.isDirectory()) return
  for (const entry of copiesIn(directory)) {
    if (entry.name.startsWith('@') && entry.isDirectory()) copiesIn(pathOf(entry)).forEach(remove)
    else remove(entry)
  }
}

function copiesIn(directory: string): Dirent[] {
  return readdirSync(directory, { withFileTypes: true }).filter((entry) => !entry.isSymbolicLink())
}

function remove(entry: Dirent): void {
  rmSync(pathOf(entry), { recursive: true, force: true })
}

function pathOf({ parentPath, name }: Dirent): string {
  return path.join(parentPath, name)
}
