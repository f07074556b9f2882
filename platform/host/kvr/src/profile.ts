import { existsSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { LoaderPatch, LoaderRow } from '@kestrove-ai/kvr-app-boot'
import {
  bundlePatchPaths,
  composeEntries,
  initProfile,
  loadOverlayPatches,
  PROFILE_PATCH_FILENAME,
  readProfileManifest,
  resolveProfileDir,
} from '@kestrove-ai/kvr-app-boot'
import { PROFILE_TEMPLATES } from '@kestrove-ai/kvr-official-bundles'
import { findPackage } from '@kestrove-ai/ravlin-plugin-loader'

export interface Profile {
  name: string
  home: string
  dir: string
}

export interface Layer {
  packageName: string
  packageDir: string
  patches: LoaderPatch[]
}

/** The profile of that name. One that a template knows is created at its first use. */
export function openProfile(name: string, home: string): Profile {
  const dir = resolveProfileDir(name, home)
  if (!existsSync(path.join(dir, 'package.json'))) {
    const template = Object.hasOwn(PROFILE_TEMPLATES, name) ? PROFILE_TEMPLATES[name] : undefined
    if (!template) throw new Error(`there is no profile ${JSON.stringify(name)}`)
    initProfile(dir, template.bundles)
  }
  return { name, home, dir }
}

/** The bundles that the profile lists, in order, each from the profile's own packages or the host's. */
export function readLayers({ dir }: Profile): Layer[] {
  const bundles = readProfileManifest('kvr', dir).kvr?.profile?.bundles ?? []
  if (!Array.isArray(bundles)) throw new Error(`${dir}: kvr.profile.bundles must be a list of package names`)
  return bundles.map((packageName: string) => {
    const found =
      findPackage(packageName, pathToFileURL(path.join(dir, 'package.json'))) ??
      findPackage(packageName, new URL(import.meta.url))
    if (!found) throw new Error(`the bundle ${packageName} is not installed`)
    const { bundle } = (found.manifest.kvr ?? {}) as { bundle?: { patch: string | string[] } }
    const files = bundle ? bundlePatchPaths(found.dir, bundle) : []
    return { packageName, packageDir: found.dir, patches: files.flatMap((file) => loadOverlayPatches('kvr', file)) }
  })
}

/** What the user has changed in the profile. */
export function readProfilePatches({ dir }: Profile): LoaderPatch[] {
  return readPatchFile(dir)
}

/** What the user has changed for all profiles of the home; it wins over the profile's own. */
export function readMachinePatches({ home }: Profile): LoaderPatch[] {
  return readPatchFile(home)
}

export function composedRows(profile: Profile): LoaderRow[] {
  const layers = readLayers(profile).map((layer) => layer.patches)
  return composeEntries([...layers, readProfilePatches(profile), readMachinePatches(profile)])
}

function readPatchFile(directory: string): LoaderPatch[] {
  const file = path.join(directory, PROFILE_PATCH_FILENAME)
  return existsSync(file) ? loadOverlayPatches('kvr', file) : []
}
