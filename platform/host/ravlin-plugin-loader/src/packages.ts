/*
 * Finds installed packages by Node's own lookup and reads their manifests. `packageNameOf` cuts
 * the package out of a module name, and `findPackage` locates its `package.json` as seen from a
 * given module, then passes it to `readPackage`. A package that isn't found gives undefined, so a
 * caller can try another place; a manifest that can't be read or parsed throws.
 */
import { readFileSync } from 'node:fs'
import { findPackageJSON } from 'node:module'
import path from 'node:path'

export interface PluginPackage {
  name: string
  version?: string
  dir: string
  manifestPath: string
  manifest: Record<string, unknown>
}

/** Answers which installed package a module name means. */
export interface PackageLookup {
  packageOf(specifier: string, parentURL: URL): PluginPackage | undefined
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    pluginPackages: PackageLookup
  }
}

/** The package that a bare module name begins with; nothing for paths and addresses. */
export function packageNameOf(specifier: string): string | undefined {
  return /^(@[^/]+\/[^/]+|[^@./#][^/]*)(\/|$)/.exec(URL.canParse(specifier) ? '' : specifier)?.[1]
}

/** The copy of a package that an import from `parentURL` would find. */
export function findPackage(name: string, parentURL: URL): PluginPackage | undefined {
  const manifestPath = findManifest(name, parentURL)
  return manifestPath ? readPackage(name, manifestPath) : undefined
}

export function readPackage(name: string, manifestPath: string): PluginPackage {
  const manifest = readManifest(manifestPath)
  // `name` is the one that was asked for, even if the manifest states another.
  return {
    name,
    version: typeof manifest.version === 'string' ? manifest.version : undefined,
    dir: path.dirname(manifestPath),
    manifestPath,
    manifest,
  }
}

function readManifest(file: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    throw new Error(`cannot read ${file}: ${error instanceof Error ? error.message : error}`, { cause: error })
  }
}

function findManifest(name: string, parentURL: URL): string | undefined {
  try {
    return findPackageJSON(name, parentURL)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_MODULE_NOT_FOUND') return undefined
    throw error
  }
}
