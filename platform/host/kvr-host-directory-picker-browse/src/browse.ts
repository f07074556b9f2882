import { stat } from 'node:fs/promises'
import { type DirectoryListing, listDirectory } from '@kestrove-ai/kvr-host-directory-picker-auto'

/**
 * Lists a folder; without a path, the user's home. Windows has one tree for each drive, so there the
 * drives stand above all folders, under the empty path.
 */
export async function browse(
  path: unknown,
  platform: NodeJS.Platform = process.platform,
  exists = isThere,
): Promise<DirectoryListing> {
  if (platform !== 'win32') return listDirectory(path)
  if (path === '') return { path, parent: null, directories: await drives(exists) }
  const listing = await listDirectory(path)
  return { ...listing, parent: listing.parent ?? '' }
}

async function drives(exists: typeof isThere): Promise<DirectoryListing['directories']> {
  const found = await Promise.all(
    [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map(async (letter) => {
      const path = `${letter}:\\`
      return (await exists(path)) ? [{ name: `${letter}:`, path }] : []
    }),
  )
  return found.flat()
}

async function isThere(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  )
}
