import { existsSync, lstatSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { initProfile, readProfileManifest, resolveProfileDir, writeProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { withDesktopPlatformDefaults } from './desktop-profile-defaults.ts'
import {
  DESKTOP_BASE_BUNDLES,
  DESKTOP_PACKAGE_NAME,
  IMAGEGEN_PACKAGE_NAME,
  LEGACY_QZ_BOT_PACKAGE_NAME,
} from './product-bundles.ts'
import { profileBundles, profileSection, withProfileSection } from './profile-manifest.ts'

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

/** Creates the profile "desktop", or brings an old one up to date; answers its directory. */
export function ensureDesktopProfile(home: string = resolveKvrHome()): string {
  const directory = resolveProfileDir(DESKTOP_PROFILE_NAME, home)
  const created = !existsSync(path.join(directory, 'package.json'))
  if (created) initProfile(directory, DESKTOP_BASE_BUNDLES)

  const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, directory)
  const current = profileBundles(manifest)
  const bundles = desktopBundleList(current)
  const { desktopAgentTeamEnabled } = profileSection(manifest)
  if (created || desktopAgentTeamEnabled === undefined || !isSameList(current, bundles)) {
    const repaired = withProfileSection(manifest, {
      bundles,
      desktopAgentTeamEnabled: desktopAgentTeamEnabled ?? (created || current.includes(RETIRED_TEAM_BUNDLE)),
      ...(current.includes(RETIRED_SCHEDULE_BUNDLE) && { desktopScheduleEnabled: true }),
    })
    writeProfileManifest(directory, created ? withDesktopPlatformDefaults(repaired) : repaired)
  }
  return directory
}

/** The product's bundles in their own order, then what the profile adds to them. */
export function desktopBundleList(current: readonly string[]): string[] {
  return [
    ...DESKTOP_BASE_BUNDLES,
    ...current.filter((name) => name === IMAGEGEN_PACKAGE_NAME),
    ...current.filter((name) => !PLACED_OR_DROPPED.has(name)),
  ]
}

export function isSameList(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name, index) => name === other[index])
}

/**
 * Clears copied packages out of the directory that all profiles fall back to. The host keeps links
 * there and refuses to replace real directories, which earlier versions left behind.
 */
export function cleanDesktopProfilesFallback(home: string): void {
  const directory = path.join(home, 'profiles', 'node_modules')
  // A link may lead to the user's own packages.
  if (!lstatSync(directory, { throwIfNoEntry: false })?.isDirectory()) return
  for (const name of copiesIn(directory)) {
    const entry = path.join(directory, name)
    if (!name.startsWith('@') || !lstatSync(entry).isDirectory()) remove(entry)
    else for (const scoped of copiesIn(entry)) remove(path.join(entry, scoped))
  }
}

function copiesIn(directory: string): string[] {
  return readdirSync(directory, { withFileTypes: true })
    .filter((entry) => !entry.isSymbolicLink())
    .map((entry) => entry.name)
}

function remove(entry: string): void {
  rmSync(entry, { recursive: true, force: true })
}
