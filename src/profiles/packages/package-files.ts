import { readFileSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { isMissing } from '../../common/regular-file.ts'
import { manifestPath } from '../profile-manifest.ts'

const MIB = 1024 * 1024

/** The files that say which packages a profile has, in the order in which everything handles them. */
export const PACKAGE_FILES = [
  { name: 'package.json', limit: MIB },
  { name: 'pnpm-lock.yaml', limit: 32 * MIB },
  { name: 'pnpm-workspace.yaml', limit: MIB },
] as const

/** Runs one change of a profile's packages after the other, so that none takes another's for its own. */
export function changePackagesAlone<T>(profileDir: string, work: () => Promise<T>): Promise<T> {
  // Not by the manifest's lock: the host's own command takes that one for the run of the package manager.
  return withFileLock(path.join(profileDir, 'node_modules'), work)
}

/**
 * Remembers the files as they are. The answer puts them back, and tells whether any had changed. Called at the end of
 * the change: what somebody else does from then on stays.
 */
export function keepPackageFiles(profileDir: string): () => Promise<boolean> {
  const files = PACKAGE_FILES.map(({ name }) => path.join(profileDir, name))
  const before = files.map(readIfPresent)
  const differ = (images: typeof before) =>
    files.filter((file, index) => readIfPresent(file)?.text !== images[index]?.text)
  return () => {
    const left = files.map(readIfPresent)
    return withFileLock(manifestPath(profileDir), async () => {
      if (differ(left).length) return false
      const changed = differ(before)
      for (const file of changed) {
        const kept = before[files.indexOf(file)]
        // A person may keep the file elsewhere, behind a link, which stays.
        if (kept) await writeFileAtomic(file, kept.text, { mode: kept.mode })
        else await rm(file)
      }
      return changed.length > 0
    })
  }
}

function readIfPresent(file: string): { text: string; mode: number } | undefined {
  try {
    return { text: readFileSync(file, 'utf8'), mode: statSync(file).mode & 0o777 }
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}
