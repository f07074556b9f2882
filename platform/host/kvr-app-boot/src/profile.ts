import { mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type {} from '@kestrove-ai/ravlin'
import type { LoaderPatch } from '@kestrove-ai/ravlin-plugin-loader'
import { replaceFileSync } from 'durable-files'

/** The profile's own patch, which is its settings document too. */
export const PROFILE_PATCH_FILENAME = 'ravlin.patch.yml'

export interface ProfileManifest {
  name?: string
  dependencies?: Record<string, string>
  kvr?: { profile?: { bundles?: unknown; [key: string]: unknown }; [key: string]: unknown }
  [key: string]: unknown
}

/** What the launcher tells the host about the profile that it starts. */
export interface ProfileContext {
  name: string
  dir: string
  /** The profile's own patch file. */
  patchPath: string
  /** The installation's manifest, from which its packages are found. */
  installAnchor: string
  cwd: string
  home: string
  /** The bundles that load, in order. */
  startedBundles: readonly string[]
  /** Further patch files of this launch. */
  overlays: readonly string[]
  telemetryDisabledEnv?: string
  /** Composes the profile again, with other patches of its own when given. */
  readPatches(candidate?: { patches: readonly LoaderPatch[] }): LoaderPatch[]
  /** How to run the package manager: its arguments follow `args`, in the profile's directory. */
  packageManager: { command: string; args: readonly string[]; env: Record<string, string> }
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    profileContext: ProfileContext
  }
}

export function resolveProfileDir(name: string, home: string): string {
  // The name becomes a part of a path and must not lead anywhere else.
  if (!name || name === '.' || name === '..' || /[/\\\0]/.test(name))
    throw new Error(`invalid profile name ${JSON.stringify(name)}`)
  return path.resolve(home, 'profiles', name)
}

/** Creates a profile that lists the given bundles. */
export function initProfile(dir: string, bundles: readonly string[]): void {
  mkdirSync(dir, { recursive: true, mode: 0o700 })
  writeProfileManifest(dir, {
    name: `kvr-profile-${path.basename(dir)}`,
    private: true,
    dependencies: {},
    kvr: { profile: { bundles: [...bundles] } },
  })
}

export function readProfileManifest(app: string, dir: string): ProfileManifest {
  const file = path.join(dir, 'package.json')
  let manifest: unknown
  try {
    manifest = JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    throw new Error(`${app}: cannot read ${file}: ${error instanceof Error ? error.message : error}`, { cause: error })
  }
  if (typeof manifest !== 'object' || manifest === null || Array.isArray(manifest))
    throw new Error(`${app}: ${file} must hold an object`)
  return manifest as ProfileManifest
}

export function writeProfileManifest(dir: string, manifest: ProfileManifest): void {
  replaceFileSync(path.join(dir, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`, 0o644)
}
