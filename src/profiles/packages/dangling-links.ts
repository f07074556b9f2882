/*
 * Finds the links in a profile's `node_modules` whose target no longer exists and unlinks them,
 * except those that the manifest declares as local. Both directories must be real ones, as a link
 * could lead to packages that belong elsewhere.
 */
import { lstatSync, readdirSync, readFileSync, statSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'

/** Removes links to packages that are gone, which pnpm would trip over; answers the packages' names. */
export function repairDanglingProfilePackageLinks(profileDir: string): string[] {
  const modules = path.join(profileDir, 'node_modules')
  if (!isRealDirectory(profileDir) || !isRealDirectory(modules)) return []
  let manifest: string
  try {
    manifest = readFileSync(path.join(profileDir, 'package.json'), 'utf8')
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
  // Parsed before the first unlink, so a malformed manifest throws while all links are still
  // there.
  const local = localDependencies(JSON.parse(manifest))
  const removed: string[] = []
  for (const name of packageNames(modules)) {
    const link = path.join(modules, name)
    if (local.has(name) || !lstatSync(link).isSymbolicLink()) continue
    // Unlike `lstatSync` above, this follows the link, and gives undefined when the target is
    // missing.
    if (statSync(link, { throwIfNoEntry: false })) continue
    unlinkSync(link)
    removed.push(name)
  }
  return removed
}

/** These belong to the user, who may bring the target back. */
function localDependencies(manifest: unknown): Set<string> {
  const names = new Set<string>()
  if (!isRecord(manifest)) return names
  for (const field of ['dependencies', 'devDependencies', 'optionalDependencies']) {
    for (const [name, specification] of Object.entries(manifest[field] ?? {})) {
      if (typeof specification === 'string' && /^(?:link|file|workspace):/.test(specification)) names.add(name)
    }
  }
  return names
}

function packageNames(modules: string): string[] {
  return readdirSync(modules).flatMap((entry) => {
    // Skips entries such as `.bin` and `.pnpm`, which are not package names.
    if (entry.startsWith('.')) return []
    if (!entry.startsWith('@')) return [entry]
    const scope = path.join(modules, entry)
    return isRealDirectory(scope) ? readdirSync(scope).map((name) => `${entry}/${name}`) : []
  })
}

function isRealDirectory(directory: string): boolean {
  return lstatSync(directory, { throwIfNoEntry: false })?.isDirectory() ?? false
}
