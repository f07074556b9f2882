import { rm } from 'node:fs/promises'
import path from 'node:path'
import { syncFolder } from 'durable-files'
import { createFile } from '../../common/new-file.ts'
import { keepOwnFilesFromGit } from '../own-files.ts'

/**
 * Says in a project that its packages are being exchanged, and where the former ones are. It is on the disk when this
 * settles, so that whatever follows may be interrupted. Fails when there is such a marker already.
 */
export async function createMarker(root: string, name: string, content: object): Promise<void> {
  await keepOwnFilesFromGit(path.join(root, '.git'))
  await createFile(path.join(root, name), JSON.stringify(content))
}

/** What was moved in the project is in its place for good by then, and stays there when the power goes. */
export async function removeMarker(root: string, name: string): Promise<void> {
  await syncFolder(root)
  await rm(path.join(root, name), { force: true, maxRetries: 5 })
  await syncFolder(root)
}
