/*
 * Answers which package a specifier belongs to. A question from the profile's own folder goes
 * through the overlay's choice, and the selected copy's manifest is then read in full; other
 * questions, and packages found on neither side, go to the base class.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { PluginPackages } from '@kestrove-ai/kvr-app-boot'
import { DESKTOP_PACKAGE_URL, findOverlayPackage, packageNameFromSpecifier } from './package-overlay.ts'

type PluginPackage = ReturnType<PluginPackages['packageOf']>

/** Tells the host about exactly the copy of a package that its loader loads. */
export class DesktopPluginPackages extends PluginPackages {
  override packageOf(specifier: string, parentURL: URL): PluginPackage {
    const dir = this.ctx.get('profileContext')?.dir
    const packageName = packageNameFromSpecifier(specifier)
    // Both URLs end in a slash, one through "." and one through the added separator. A parent in a
    // subfolder of the profile doesn't match.
    if (dir && packageName && new URL('.', parentURL).href === pathToFileURL(dir + path.sep).href) {
      const found = findOverlayPackage(packageName, {
        installPackageUrl: DESKTOP_PACKAGE_URL,
        profilePackageUrl: pathToFileURL(path.join(dir, 'package.json')).href,
      })
      if (found) return describe(packageName, found.selected)
    }
    return super.packageOf(specifier, parentURL)
  }
}

function describe(name: string, { packageDir, manifestPath }: { packageDir: string; manifestPath: string }) {
  const manifest = JSON.parse(readFileSync(manifestPath, 'utf8')) as Record<string, unknown>
  const { version } = manifest
  // Here a string like "latest" passes as a version, though the overlay wouldn't compare it.
  return { name, version: typeof version === 'string' ? version : undefined, dir: packageDir, manifestPath, manifest }
}
