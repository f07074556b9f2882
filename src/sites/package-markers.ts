import { stat } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { readTextIfPresent } from '../common/regular-file.ts'

/** Files in a project which say that its packages are being exchanged. */
export const DEPENDENCY_SYNC_MARKER = '.vlq-dependency-sync.json'
export const EDITOR_UPDATE_MARKER = '.vlq-editor-update.json'

/** What is left where a crash came between the writing of a file and its place. */
const HALF_WRITTEN = '.*.????????-????-????-????-????????????.tmp'

/** A marker that a crash has left would else be saved to the cloud, and block every other copy of the site. */
export async function keepMarkersFromGit(root: string): Promise<void> {
  const gitFolder = path.join(root, '.git')
  // In a second work tree it is a file, which names a folder that all of them share.
  if (!(await stat(gitFolder).catch(() => undefined))?.isDirectory()) return
  const file = path.join(gitFolder, 'info', 'exclude')
  const text = (await readTextIfPresent(file)) ?? ''
  const missing = [DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER, HALF_WRITTEN].filter(
    (name) => !text.split(/\r?\n/).includes(name),
  )
  if (!missing.length) return
  const start = text && !text.endsWith('\n') ? `${text}\n` : text
  await writeFileAtomic(file, `${start}${missing.join('\n')}\n`, { mode: 0o644 })
}
