import type { ProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { isTextList } from '../common/records.ts'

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
