import { cpSync, existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { parseDocument } from 'yaml'
import { changeManifest } from '../profile-manifest.ts'

/** Where a profile keeps packages that nobody else has any more. */
const FOLDER = 'kept-packages'

/**
 * Lets a profile keep installed packages whose archive has gone. The package manager reads every archive anew whenever
 * a package is added, and one that is missing would stop it.
 */
export async function keepLostPackages(profileDir: string): Promise<void> {
  const installed = (name: string) => path.join(profileDir, 'node_modules', name)
  const isLost = ([name, source]: [string, string]) => {
    const archive = /^file:(.+)$/s.exec(source)?.[1]
    return archive !== undefined && !existsSync(path.resolve(profileDir, archive)) && existsSync(installed(name))
  }
  let kept: string[] = []
  await changeManifest(profileDir, (manifest) => {
    const dependencies = { ...manifest.dependencies }
    kept = Object.entries(dependencies)
      .filter(isLost)
      .map(([name]) => name)
    for (const name of kept) {
      const from = installed(name)
      const isOwn = (file: string) => !path.relative(from, file).startsWith('node_modules')
      cpSync(from, path.join(profileDir, FOLDER, name), { recursive: true, dereference: true, filter: isOwn })
      dependencies[name] = `file:${FOLDER}/${name}`
    }
    return kept.length ? { ...manifest, dependencies } : manifest
  })
  if (kept.length) await forgetArchives(path.join(profileDir, 'pnpm-lock.yaml'), kept)
}

/** The package manager would still ask for the archives that the lock file names. */
async function forgetArchives(lockFile: string, names: readonly string[]): Promise<void> {
  if (!existsSync(lockFile)) return
  const lock = parseDocument(readFileSync(lockFile, 'utf8'))
  for (const name of names) {
    lock.deleteIn(['importers', '.', 'dependencies', name])
    for (const section of ['packages', 'snapshots']) {
      const entries: object = lock.toJS()[section] ?? {}
      for (const key of Object.keys(entries)) if (key.startsWith(`${name}@file:`)) lock.deleteIn([section, key])
    }
  }
  await writeFileAtomic(lockFile, String(lock), { mode: statSync(lockFile).mode & 0o777 })
}
