import { recordOf } from './site-dependency-inputs.ts'

export const EDITOR_PACKAGE = '@velquarin/astro-visual-editor'

/** The groups in which a package names others that it runs with. */
export const RUNTIME_GROUPS = ['dependencies', 'optionalDependencies', 'peerDependencies']

/** The entries of an npm lock file that a project needs for anything else than the visual editor. */
export function templateDependencyKeys(lock: Record<string, unknown>): Set<string> {
  const packages = recordOf(lock.packages)
  const reached = new Set([''])
  for (const key of reached) {
    const groups = key ? RUNTIME_GROUPS : [...RUNTIME_GROUPS, 'devDependencies']
    for (const name of groups.flatMap((group) => Object.keys(recordOf(recordOf(packages[key])[group])))) {
      const found = name === EDITOR_PACKAGE ? undefined : lockedPackageKey(packages, key, name)
      if (found) reached.add(found)
    }
  }
  reached.delete('')
  return reached
}

/** Where the package with the key `from` finds another one, by the folders that an npm lock file describes. */
export function lockedPackageKey(packages: object, from: string, name: string): string | undefined {
  for (let folder = from; ; folder = folder.slice(0, Math.max(0, folder.lastIndexOf('/node_modules/')))) {
    const key = `${folder && `${folder}/`}node_modules/${name}`
    if (Object.hasOwn(packages, key)) return key
    if (!folder) return undefined
  }
}
