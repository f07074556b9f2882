import type { ProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { profileSection, withProfileSection } from './profile-manifest.ts'

const DEFAULTS_VERSION = 1

/** Marks a profile that was created with the defaults of its platform. */
export function withDesktopPlatformDefaults(manifest: ProfileManifest): ProfileManifest {
  return withProfileSection(manifest, { desktopDefaultsVersion: DEFAULTS_VERSION })
}

export function usesDesktopPlatformDefaults(manifest: ProfileManifest): boolean {
  return profileSection(manifest).desktopDefaultsVersion === DEFAULTS_VERSION
}
