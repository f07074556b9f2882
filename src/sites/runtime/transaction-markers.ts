import { rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { syncFolder, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { readTextIfPresent } from '../../common/regular-file.ts'

export const DEPENDENCY_SYNC_MARKER = '.vlq-dependency-sync.json'
export const EDITOR_UPDATE_MARKER = '.vlq-editor-update.json'

/**
 * Says in a project that its packages are being exchanged, and where the former ones are. It is on the disk when this
 * settles, so that whatever follows may be interrupted. Fails when there is such a marker already.
 */
export async function createMarker(root: string, name: string, content: object): Promise<void> {
  await keepMarkersFromGit(root)
  const file = path.join(root, name)
  try {
    await writeFile(file, JSON.stringify(content), { flag: 'wx', flush: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') await rm(file, { force: true })
    throw error
  }
  await syncFolder(root)
}

/** What was moved in the project is in its place for good by then, and stays there when the power goes. */
export async function removeMarker(root: string, name: string): Promise<void> {
  await syncFolder(root)
  await rm(path.join(root, name))
  await syncFolder(root)
}

/** A marker that a crash has left would else be saved to the cloud, and block every other copy of the site. */
async function keepMarkersFromGit(root: string): Promise<void> {
  const gitFolder = path.join(root, '.git')
  // In a second work tree it is a file, which names a folder that all of them share.
  if (!(await stat(gitFolder).catch(() => undefined))?.isDirectory()) return
  const file = path.join(gitFolder, 'info', 'exclude')
  const text = (await readTextIfPresent(file)) ?? ''
  const missing = [DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER].filter((name) => !text.split(/\r?\n/).includes(name))
  if (!missing.length) return
  const start = text && !text.endsWith('\n') ? `${text}\n` : text
  await writeFileAtomic(file, `${start}${missing.join('\n')}\n`, { mode: 0o644 })
}
