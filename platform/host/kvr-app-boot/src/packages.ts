/*
 * Finds the host package and the profile's bundles, and notes for each whether it lies inside the
 * profile. On the way it links the host's neighbour packages into a folder that all profiles
 * share. The result is handed to the service as its config, and the service answers lookups from
 * it before it searches from the importing module.
 */
import { lstatSync, mkdirSync, readdirSync, readlinkSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'
import type { PackageLookup, PluginPackage } from '@kestrove-ai/ravlin-plugin-loader'
import { findPackage, packageNameOf, readPackage } from '@kestrove-ai/ravlin-plugin-loader'

export interface RuntimePackage extends PluginPackage {
  scope: 'install' | 'profile'
}

export interface RuntimePackageResolution {
  entries: RuntimePackage[]
}

/**
 * Which copies of the host and of the profile's bundles this start runs. It also lets the packages of
 * every profile find those of the host, which no profile installs.
 */
export async function resolveRuntimePackages(options: {
  installAnchor: string
  home: string
  profile: { name: string; dir: string; layers: { packageName: string; packageDir: string }[] }
}): Promise<RuntimePackageResolution> {
  const { installAnchor, home, profile } = options
  const host = findPackage('@kestrove-ai/kvr', pathToFileURL(installAnchor))
  // Node also looks in the node_modules of parent folders, so code anywhere below home/profiles
  // finds these links.
  if (host) linkAll(path.dirname(host.dir), path.join(home, 'profiles', 'node_modules', '@kestrove-ai'))
  const bundles = profile.layers.map(({ packageName, packageDir }) =>
    readPackage(packageName, path.join(packageDir, 'package.json')),
  )
  // The host comes first, and a lookup takes the first entry with a matching name. The separator
  // matters for the scope: without it, /p/work2/x would count as part of /p/work.
  return {
    entries: [...(host ? [host] : []), ...bundles].map((found) => ({
      ...found,
      scope: found.dir.startsWith(profile.dir + path.sep) ? 'profile' : 'install',
    })),
  }
}

/** The service `pluginPackages`. */
export class PluginPackages extends Service implements PackageLookup {
  readonly #resolution: RuntimePackageResolution

  constructor(ctx: Context, config: { resolution: RuntimePackageResolution }) {
    super(ctx, 'pluginPackages')
    this.#resolution = config.resolution
  }

  packageOf(specifier: string, parentURL: URL): PluginPackage | undefined {
    const name = packageNameOf(specifier)
    if (!name) return undefined
    // The copies chosen at the start win over whatever the importing module would find by itself.
    return this.#resolution.entries.find((entry) => entry.name === name) ?? findPackage(name, parentURL)
  }
}

function linkAll(from: string, to: string): void {
  mkdirSync(to, { recursive: true })
  for (const name of readdirSync(from)) {
    const target = path.join(from, name)
    const link = path.join(to, name)
    // Looks at the link itself, so one whose target is gone is found too, and replaced below.
    const found = lstatSync(link, { throwIfNoEntry: false })
    // A real directory is somebody's own copy.
    if (found && (!found.isSymbolicLink() || path.resolve(readlinkSync(link)) === target)) continue
    rmSync(link, { force: true })
    try {
      // The type counts only on Windows, where a junction needs no special rights but an absolute
      // target.
      symlinkSync(target, link, 'junction')
    } catch (error) {
      // Another host that starts right now has made it.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
