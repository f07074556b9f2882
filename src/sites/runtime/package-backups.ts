import { mkdtemp, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER } from '../package-markers.ts'

const BACKUP = /^\.vlq-(?:editor-update|dependency-sync)-[A-Za-z0-9]+$/
const PACKAGES = ['original-node_modules', 'incomplete-node_modules']

/**
 * Makes the folder in which an exchange of packages keeps the former ones. Notes, manifests and lock files stay there for
 * good, but packages only until the next exchange: each time they are hundreds of megabytes.
 */
export async function makePackageBackup(root: string, prefix: string): Promise<string> {
  const former = await findBackups(root)
  const backup = await mkdtemp(path.join(root, prefix))
  // Nobody has to wait for that, and what is left the next exchange removes.
  void removePackages(former).catch(() => undefined)
  return backup
}

async function findBackups(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true })
  // Somebody may still need them to recover the project.
  if (entries.some(({ name }) => name === DEPENDENCY_SYNC_MARKER || name === EDITOR_UPDATE_MARKER)) return []
  return entries
    .filter((entry) => entry.isDirectory() && BACKUP.test(entry.name))
    .map(({ name }) => path.join(root, name))
}

async function removePackages(backups: string[]): Promise<void> {
  for (const backup of backups) {
    for (const name of PACKAGES) await rm(path.join(backup, name), { recursive: true, force: true })
  }
}
