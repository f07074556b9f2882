import { statSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { type ProfileManifest, readProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { isTextList } from '../common/records.ts'
import { DESKTOP_PACKAGE_NAME } from './product-bundles.ts'

type ProfileSection = NonNullable<NonNullable<ProfileManifest['kvr']>['profile']>

/** What the manifest says about the profile itself. */
export function profileSection(manifest: ProfileManifest): ProfileSection {
  return manifest.kvr?.profile ?? {}
}

/** The same manifest with some of these fields changed. */
export function withProfileSection(manifest: ProfileManifest, changes: ProfileSection): ProfileManifest {
  return { ...manifest, kvr: { ...manifest.kvr, profile: { ...profileSection(manifest), ...changes } } }
}

export function profileBundles(manifest: ProfileManifest): string[] {
  const { bundles = [] } = profileSection(manifest)
  if (!isTextList(bundles)) {
    throw new Error('kvr-plugin-desktop: kvr.profile.bundles must be an array of package names')
  }
  return bundles
}

export function manifestPath(profileDir: string): string {
  return path.join(profileDir, 'package.json')
}

export function manifestText(manifest: ProfileManifest): string {
  return `${JSON.stringify(manifest, null, 2)}\n`
}

/**
 * Changes a profile's manifest under its lock. Where other locks are needed too, this one comes first:
 * the host and the terminal take them in this order as well.
 */
export async function changeManifest(
  profileDir: string,
  change: (manifest: ProfileManifest) => ProfileManifest,
): Promise<void> {
  const changed = () => {
    const found = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
    const wanted = change(found)
    return isDeepStrictEqual(found, wanted) ? undefined : wanted
  }
  // Nearly always nothing has to change, and a package manager may hold the lock for minutes.
  if (!changed()) return
  await withFileLock(manifestPath(profileDir), async () => {
    const manifest = changed()
    if (manifest) await writeManifest(profileDir, manifest)
  })
}

/** Callers hold the manifest's lock. A person may keep the file elsewhere, behind a link, which stays. */
export async function writeManifest(profileDir: string, manifest: ProfileManifest): Promise<void> {
  const file = manifestPath(profileDir)
  await writeFileAtomic(file, manifestText(manifest), { mode: statSync(file).mode & 0o777 })
}
