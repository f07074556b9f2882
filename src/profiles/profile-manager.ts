import { existsSync, lstatSync, mkdirSync, readdirSync, type Stats } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { type ProfileManifest, readProfileManifest, resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { PROFILE_TEMPLATES } from '@kestrove-ai/kvr-official-bundles'
import { moveOverSync } from 'durable-files'
import { messageOf } from '../common/message-of.ts'
import { isTextList } from '../common/records.ts'
import { isMissing } from '../common/regular-file.ts'
import { withDesktopPlatformDefaults } from './desktop-profile-defaults.ts'
import { buildProfile, isStagingName, stagingPath } from './new-profile.ts'
import { profileSection } from './profile-manifest.ts'
import { assertDesktopProfileName } from './profile-name.ts'

export interface DesktopProfileSummary {
  name: string
  dir: string
  /** False for "desktop" and "web" while they are not on disk: they can be chosen all the same. */
  exists: boolean
  bundles: string[]
  /** Whether the profile can back the desktop's window. */
  webCapable: boolean
  /** Why the profile can't be used. */
  problem?: string
}

interface DesktopProfileDeletion {
  home: string
  /** The profile that runs now. */
  currentProfileName: string
  /** The log of a protected plugin install, which needs the profile that it names. */
  installRecovery?: { read(): Promise<{ profileName: string } | undefined> }
  clearDisabledState?: () => void | Promise<void>
  clearCheckpoint?: () => void | Promise<void>
}

const DEFAULT_PROFILE_NAME = 'desktop'
const PERMANENT_PROFILES: readonly string[] = [DEFAULT_PROFILE_NAME, 'web']
const DESKTOP_BUNDLE = 'kvr-plugin-desktop'
const BASE_BUNDLE = '@kestrove-ai/kvr-base'
const WEB_BUNDLE = '@kestrove-ai/kvr-web-app'

/** Every profile of the home, read anew on each call: "desktop", "web", then the others by name. */
export function listDesktopProfiles(home: string): DesktopProfileSummary[] {
  const names = profileNamesOnDisk(home)
  return [
    ...PERMANENT_PROFILES.map((name) => (names.includes(name) ? summaryOf(home, name) : virtualSummary(home, name))),
    ...names
      .filter((name) => !PERMANENT_PROFILES.includes(name))
      .sort()
      .map((name) => summaryOf(home, name)),
  ]
}

/** The profile, if the desktop can start it; a refusal says why not. */
export function selectableProfile(home: string, name: string): DesktopProfileSummary {
  assertDesktopProfileName(name)
  const profile = listDesktopProfiles(home).find((listed) => listed.name === name)
  if (!profile) throw refusal(name, 'does not exist')
  if (profile.problem !== undefined) throw refusal(name, `cannot be selected: ${profile.problem}`)
  if (!profile.webCapable) throw refusal(name, `must directly include ${BASE_BUNDLE} before ${WEB_BUNDLE}`)
  return profile
}

export function isSelectable(home: string, name: string): boolean {
  return succeeds(() => selectableProfile(home, name))
}

/** Creates a profile from the host's web template. It appears whole or not at all. */
export function createDesktopWebProfile(home: string, name: string): DesktopProfileSummary {
  assertDesktopProfileName(name)
  const bundles = webTemplateBundles()
  const dir = resolveProfileDir(name, home)
  mkdirSync(path.dirname(dir), { recursive: true })
  assertFree(name, dir)
  const finish = (manifest: ProfileManifest) =>
    name === DEFAULT_PROFILE_NAME ? withDesktopPlatformDefaults(manifest) : manifest
  buildProfile(dir, { bundles, finish }, (staged) => {
    assertFree(name, dir)
    moveOverSync(staged, dir)
  })
  return summaryOf(home, name)
}

export function canDeleteDesktopProfile(
  options: Pick<DesktopProfileDeletion, 'home' | 'currentProfileName'>,
  name: string,
): boolean {
  return succeeds(() => deletionTarget(options, name))
}

/** Deletes a profile that does not run. It is moved aside first, so that no start meets half of it. */
export async function deleteDesktopProfile(options: DesktopProfileDeletion, name: string): Promise<void> {
  const dir = deletionTarget(options, name)
  const install = await options.installRecovery?.read()
  if (install?.profileName === name) throw refusal(name, 'has a pending install recovery transaction')
  // Much can happen while the log is read.
  if (deletionTarget(options, name) !== dir) {
    throw new Error('kvr-plugin-desktop: profile deletion target changed during validation')
  }
  if (!lstatSync(path.dirname(dir)).isDirectory()) {
    throw new Error('kvr-plugin-desktop: profile directory parent is not a real directory')
  }
  const staged = stagingPath(dir, 'deleting')
  moveOverSync(dir, staged)
  try {
    await options.clearDisabledState?.()
    await options.clearCheckpoint?.()
    if (!lstatSync(staged).isDirectory()) {
      throw new Error('kvr-plugin-desktop: profile deletion staging entry is unsafe')
    }
    await rm(staged, { recursive: true })
  } catch (error) {
    // Without its manifest a profile could be neither used, deleted nor created again.
    if (existsSync(path.join(staged, 'package.json'))) succeeds(() => moveOverSync(staged, dir))
    throw error
  }
}

function profileNamesOnDisk(home: string): string[] {
  const profiles = path.dirname(resolveProfileDir(DEFAULT_PROFILE_NAME, home))
  return entriesOf(profiles)
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map((entry) => entry.name)
    .filter((name) => succeeds(() => assertDesktopProfileName(name)) && !isStagingName(name))
    .filter((name) => existsSync(path.join(profiles, name, 'package.json')))
}

function entriesOf(directory: string) {
  try {
    return readdirSync(directory, { withFileTypes: true })
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

function summaryOf(home: string, name: string): DesktopProfileSummary {
  const dir = resolveProfileDir(name, home)
  try {
    const { bundles = [] } = profileSection(readProfileManifest(DESKTOP_BUNDLE, dir))
    // Shown behind the refusal of the profile, so without the product's name of its own.
    if (!isTextList(bundles)) throw new Error('kvr.profile.bundles must be an array of package names')
    const summary = { name, dir, exists: true, bundles }
    if (name === DEFAULT_PROFILE_NAME) return { ...summary, webCapable: true }
    if (bundles.includes(DESKTOP_BUNDLE)) {
      const problem = `${DESKTOP_BUNDLE} is launcher-owned and must not appear in kvr.profile.bundles`
      return { ...summary, webCapable: false, problem }
    }
    const base = bundles.indexOf(BASE_BUNDLE)
    return { ...summary, webCapable: base >= 0 && bundles.indexOf(WEB_BUNDLE) > base }
  } catch (error) {
    return { name, dir, exists: true, bundles: [], webCapable: false, problem: messageOf(error) }
  }
}

function virtualSummary(home: string, name: string): DesktopProfileSummary {
  const dir = resolveProfileDir(name, home)
  return { name, dir, exists: false, bundles: [...webTemplateBundles()], webCapable: true }
}

function webTemplateBundles(): readonly string[] {
  const template = PROFILE_TEMPLATES.web
  if (!template) throw new Error('kvr-plugin-desktop: installed kvr-app-boot has no web profile template')
  return template.bundles
}

/** The directory of a profile that may go; every look is at the thing itself, never behind a link. */
function deletionTarget(
  { home, currentProfileName }: Pick<DesktopProfileDeletion, 'home' | 'currentProfileName'>,
  name: string,
): string {
  assertDesktopProfileName(name)
  if (name === currentProfileName) {
    throw new Error(`kvr-plugin-desktop: current profile ${JSON.stringify(name)} cannot be deleted`)
  }
  const dir = resolveProfileDir(name, home)
  if (!existing(name, dir).isDirectory()) throw refusal(name, 'is not a real directory')
  if (!existing(name, path.join(dir, 'package.json')).isFile()) throw refusal(name, 'has an unsafe manifest')
  return dir
}

function existing(name: string, file: string): Stats {
  const found = lstatSync(file, { throwIfNoEntry: false })
  if (!found) throw refusal(name, 'does not exist')
  return found
}

function assertFree(name: string, dir: string): void {
  if (lstatSync(dir, { throwIfNoEntry: false })) throw refusal(name, 'already exists')
}

function refusal(name: string, reason: string): Error {
  return new Error(`kvr-plugin-desktop: profile ${JSON.stringify(name)} ${reason}`)
}

function succeeds(work: () => unknown): boolean {
  try {
    work()
    return true
  } catch {
    return false
  }
}
