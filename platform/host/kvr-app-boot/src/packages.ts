import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'
import type { PackageLookup, PluginPackage } from '@kestrove-ai/ravlin-plugin-loader'
import { packageNameOf, readPackage } from '@kestrove-ai/ravlin-plugin-loader'

export interface RuntimePackage extends PluginPackage {
  scope: 'install' | 'profile'
}

export interface RuntimePackageResolution {
  entries: RuntimePackage[]
}

/** Which copies of the host and of the profile's bundles this start runs. */
export async function resolveRuntimePackages(options: {
  installAnchor: string
  home: string
  profile: { name: string; dir: string; layers: { packageName: string; packageDir: string }[] }
}): Promise<RuntimePackageResolution> {
  const { installAnchor, profile } = options
  const host = readPackage('@kestrove-ai/kvr', pathToFileURL(installAnchor))
  const bundles = profile.layers.map(({ packageName, packageDir }) =>
    readPackage(packageName, pathToFileURL(path.join(packageDir, 'package.json'))),
  )
  return {
    entries: [host, ...bundles].flatMap((found) =>
      found ? [{ ...found, scope: isInside(found.dir, profile.dir) ? 'profile' : 'install' }] : [],
    ),
  }
}

/** The service `pluginPackages`. */
export class PluginPackages extends Service implements PackageLookup {
  private readonly resolution: RuntimePackageResolution

  constructor(ctx: Context, config: { resolution: RuntimePackageResolution }) {
    super(ctx, 'pluginPackages')
    this.resolution = config.resolution
  }

  packageOf(specifier: string, parentURL: URL): PluginPackage | undefined {
    const name = packageNameOf(specifier)
    if (!name) return undefined
    return this.resolution.entries.find((entry) => entry.name === name) ?? readPackage(name, parentURL)
  }
}

function isInside(file: string, directory: string): boolean {
  const relative = path.relative(directory, file)
  return !relative.startsWith('..') && !path.isAbsolute(relative)
}
