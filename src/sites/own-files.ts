import { stat } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { readTextIfPresent } from '../common/regular-file.ts'
import { DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER } from './package-markers.ts'
import { sharedGitDir } from './shared-repository.ts'

/** What people add to messages lies below it, for their agent alone. */
export const ADDED_FILES = '.velquarin/'

/** What is left where a crash came between the writing of a file and its place. */
const HALF_WRITTEN = '.*.????????-????-????-????-????????????.tmp'

const OWN_FILES = [DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER, HALF_WRITTEN, ADDED_FILES]

/**
 * Has Git leave out all that the application puts into a project and that is no part of the site. In the cloud, private files
 * would be for everybody to read, and a marker that a crash has left would block every other copy.
 */
export async function keepOwnFilesFromGit(gitDir: string): Promise<void> {
  // In a second work tree ".git" is a file. Its repository is found by Git, before every save.
  if (!(await stat(gitDir).catch(() => undefined))?.isDirectory()) return
  const file = path.join(await sharedGitDir(gitDir), 'info', 'exclude')
  const text = (await readTextIfPresent(file)) ?? ''
  const known = text.split(/\r?\n/)
  const missing = OWN_FILES.filter((name) => !known.includes(name))
  if (!missing.length) return
  const start = text && !text.endsWith('\n') ? `${text}\n` : text
  await writeFileAtomic(file, `${start}${missing.join('\n')}\n`, { mode: 0o644 })
}
