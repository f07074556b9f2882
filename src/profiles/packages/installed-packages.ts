import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { readProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { isRecord } from '../../common/records.ts'
import { DESKTOP_PACKAGE_NAME } from '../product-bundles.ts'
import { manifestPath } from '../profile-manifest.ts'

/** The packages that the user has added to a profile, each with where it comes from. */
type Dependencies = Readonly<Record<string, string>>

export function dependenciesOf(profileDir: string): Dependencies {
  return readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir).dependencies ?? {}
}

/** Whether a profile has come without some of its packages: backups and cloud drives often leave them out. */
export function lacksPackages(profileDir: string): boolean {
  if (!existsSync(path.join(profileDir, 'pnpm-lock.yaml')) || !existsSync(manifestPath(profileDir))) return false
  // Also where only the link to a package has come.
  const isMissing = (name: string) => !existsSync(path.join(profileDir, 'node_modules', name))
  return Object.keys(dependenciesOf(profileDir)).some(isMissing)
}

/** The packages that an install has brought, those included that were there already. */
export function installedPackages(profileDir: string, before: Dependencies, targets: readonly string[]): string[] {
  const isTarget = (name: string, source: string) => (target: string) =>
    [name, source].includes(target) || target.startsWith(`${name}@`) || placeOf(target) === placeOf(source, profileDir)
  return Object.entries(dependenciesOf(profileDir))
    .filter(([name, source]) => before[name] !== source || targets.some(isTarget(name, source)))
    .map(([name]) => name)
}

/** Whether an installed package has plugins for the profile to load: others are only there for their code. */
export function hasPlugins(profileDir: string, packageName: string): boolean {
  const file = path.join(profileDir, 'node_modules', packageName, 'package.json')
  const manifest: unknown = existsSync(file) && JSON.parse(readFileSync(file, 'utf8'))
  return isRecord(manifest) && isRecord(manifest.kvr) && manifest.kvr.bundle !== undefined
}

/** An archive or a folder; pnpm writes it relative to the profile. */
function placeOf(source: string, from = process.cwd()): string {
  return path.resolve(from, source.replace(/^(?:file|link):/, ''))
}
