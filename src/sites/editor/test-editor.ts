/*
 * Provides the site that the editor tests work on, and an imitation of the package manager that
 * changes it. `editorSite` returns file contents by path, with manifest, lock file and installed
 * packages in agreement. `playPackageManager` then works in two separate steps: a run that names a
 * version changes only the lock file, and a run without one copies the locked version into the
 * installed manifest. Tests can thus see a lock file that is ahead of what is installed.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { parseYaml } from '../../common/yaml-document.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import type { SiteEditorUpdateInfo } from './newer-version.ts'
import { EDITOR_PACKAGE } from './version.ts'

export const EDITOR_MANIFEST = `node_modules/${EDITOR_PACKAGE}/package.json`

export const EDITOR_UPDATE: SiteEditorUpdateInfo = {
  installedVersion: '1.0.0',
  latestVersion: '1.1.0',
  declaredSpec: '^1.0.0',
  installedMatchesDeclaration: true,
  latestMatchesDeclaration: true,
}

/** The files of a site with the first version of the editor and another package. */
export function editorSite(manager: SitePackageManagerKind, declaredSpec = '^1.0.0'): Record<string, any> {
  const manifest = {
    name: 'site',
    dependencies: { other: '^1.0.0' },
    devDependencies: { [EDITOR_PACKAGE]: declaredSpec },
  }
  const files = {
    'package.json': `${JSON.stringify(manifest, null, 2)}\n`,
    [EDITOR_MANIFEST]: { name: EDITOR_PACKAGE, version: '1.0.0' },
    'node_modules/other/package.json': { name: 'other', version: '1.0.0' },
  }
  if (manager === 'npm') {
    const installed = {
      'node_modules/other': { version: '1.0.0' },
      [`node_modules/${EDITOR_PACKAGE}`]: { version: '1.0.0' },
    }
    // The manifest object itself is the root entry, so the declared spec cannot differ between
    // `package.json` and the lock file.
    const lock = { name: 'site', lockfileVersion: 3, packages: { '': manifest, ...installed } }
    return { ...files, 'package-lock.json': lock }
  }
  const importer = {
    dependencies: { other: { specifier: '^1.0.0', version: '1.0.0' } },
    devDependencies: { [EDITOR_PACKAGE]: { specifier: declaredSpec, version: '1.0.0' } },
  }
  const packages = { 'other@1.0.0': {}, [`${EDITOR_PACKAGE}@1.0.0`]: {} }
  return {
    ...files,
    'pnpm-lock.yaml': { lockfileVersion: '9.0', importers: { '.': importer }, packages, snapshots: packages },
    'node_modules/.modules.yaml': { virtualStoreDir: '.pnpm' },
  }
}

/** Does to such a site what the package manager would: it locks the version that it is told, or installs what is locked. */
export async function playPackageManager(
  manager: SitePackageManagerKind,
  folder: string,
  args: readonly string[],
): Promise<void> {
  const lockFile = path.join(folder, manager === 'npm' ? 'package-lock.json' : 'pnpm-lock.yaml')
  // One parser reads both kinds of lock file, since the JSON written here is also YAML. That is
  // why the pnpm file may be written back as JSON below.
  const lock: any = parseYaml(await readFile(lockFile, 'utf8'))
  const wanted = args
    .find((argument) => argument.startsWith(`${EDITOR_PACKAGE}@`))
    ?.split('@')
    .at(-1)
  if (manager === 'npm') {
    const entry = lock.packages[`node_modules/${EDITOR_PACKAGE}`]
    // Returns before the lock file is written: installing leaves it as it was.
    if (!wanted) return await installEditor(folder, entry.version)
    entry.version = wanted
    lock.packages[''].devDependencies[EDITOR_PACKAGE] = wanted
  } else {
    const entry = lock.importers['.'].devDependencies[EDITOR_PACKAGE]
    if (!wanted) return await installEditor(folder, entry.version)
    Object.assign(entry, { specifier: wanted, version: wanted })
    const packages = { 'other@1.0.0': {}, [`${EDITOR_PACKAGE}@${wanted}`]: {} }
    Object.assign(lock, { packages, snapshots: packages })
  }
  await writeFileAtomic(lockFile, JSON.stringify(lock), { mode: 0o644 })
}

async function installEditor(root: string, version: string): Promise<void> {
  const manifest = JSON.stringify({ name: EDITOR_PACKAGE, version })
  await writeFileAtomic(path.join(root, EDITOR_MANIFEST), manifest, { mode: 0o644 })
}
