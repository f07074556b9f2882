import type { BigIntStats } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { makeOwnedFolder, type OwnedFolder } from '../../common/owned-folder.ts'
import { LocalSiteGitKilledError } from '../errors.ts'
import { isDiskFull } from './failures.ts'
import { statsOf } from './folder-identity.ts'
import { leftLocksIn } from './left-locks.ts'

export const CHANGE_FOLDER_PREFIX = 'vlq-save-'

/** A folder in a repository for as long as the application changes it. */
export interface SiteChangeFolder extends OwnedFolder {
  /** Empty, so that Git finds no hooks there. */
  hooks: string
}

export async function makeChangeFolder(gitDir: string): Promise<SiteChangeFolder> {
  const folder = await makeOwnedFolder(path.join(gitDir, CHANGE_FOLDER_PREFIX))
  const hooks = path.join(folder.path, 'hooks')
  await mkdir(hooks).catch((failure) => {
    folder.release()
    throw failure
  })
  return { ...folder, hooks }
}

export async function duringChange<Result>(
  gitDir: string,
  change: (folder: SiteChangeFolder) => Promise<Result>,
): Promise<Result> {
  const folder = await makeChangeFolder(gitDir)
  let failure: unknown
  try {
    return await change(folder)
  } catch (error) {
    failure = error
    throw error
  } finally {
    await endChange(folder, failure)
  }
}

/** Leaves the folder of a change in which Git has left locks, so that they are looked for as after any other death. */
export async function endChange(folder: SiteChangeFolder, failure: unknown): Promise<void> {
  folder.release()
  if (failure instanceof LocalSiteGitKilledError || leftLocksIn(path.dirname(folder.path)).length) return
  if (isDiskFull(failure)) {
    const begun = await statsOf(folder.hooks)
    const isOurs = ({ ctimeNs }: BigIntStats) => begun !== undefined && ctimeNs >= begun.ctimeNs
    await removeHalfObjects(path.dirname(folder.path), isOurs).catch(() => undefined)
  }
  // Windows refuses while a scanner reads there, and the change has ended all the same.
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined)
}

/**
 * Git leaves what it could not write to the end: what the disk had no room for, and all that had come of a download that
 * broke off.
 */
export async function removeHalfObjects(gitDir: string, isLeft: (stats: BigIntStats) => boolean): Promise<void> {
  // Without their types, it would go on behind links.
  const entries = await readdir(path.join(gitDir, 'objects'), { recursive: true, withFileTypes: true })
  for (const { parentPath, name } of entries) {
    if (!/^tmp_(?:obj|pack|idx)_/.test(name)) continue
    const file = path.join(parentPath, name)
    const stats = await statsOf(file)
    if (stats && isLeft(stats)) await rm(file, { force: true })
  }
}
