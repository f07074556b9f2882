import { lstatSync } from 'node:fs'
import path from 'node:path'
import { PROFILE_PATCH_FILENAME } from '@kestrove-ai/kvr-app-boot'
import { PACKAGE_FILES } from '../packages/package-files.ts'
import type { FileImage } from './file-image.ts'
import { isSameImage, lookAt } from './file-image.ts'

const MIB = 1024 * 1024

/** The files that say what a profile is, in the order in which everything handles them. */
export const CHECKPOINTED_FILES = [
  ...PACKAGE_FILES,
  // Holds the profile's settings too, and with them every automation.
  { name: PROFILE_PATCH_FILENAME, limit: 32 * MIB },
  { name: '.kvr-market/state.json', limit: MIB },
] as const

export type DesktopProfileCheckpointFileRecord = { name: string } & FileImage

/** A file at one moment, with the bytes that its record describes. */
export interface CheckpointedFile {
  record: DesktopProfileCheckpointFileRecord
  bytes?: Buffer
}

export function readProfileFiles(profileDir: string): CheckpointedFile[] {
  return CHECKPOINTED_FILES.map(({ name, limit }) => {
    const file = path.join(profileDir, name)
    const parent = lstatSync(path.dirname(file), { throwIfNoEntry: false })
    if (parent && !parent.isDirectory()) {
      throw new Error(`kvr-plugin-desktop: profile checkpoint parent must be a real directory: ${name}`)
    }
    const { image, bytes } = lookAt(file, limit, {
      notRegular: `kvr-plugin-desktop: profile checkpoint entry must be a regular file: ${name}`,
      tooLarge: `kvr-plugin-desktop: profile checkpoint file is too large: ${name}`,
    })
    return { record: { name, ...image }, bytes }
  })
}

/** The names of the files that are not the same in both. */
export function differingFiles(
  files: readonly CheckpointedFile[],
  records: readonly DesktopProfileCheckpointFileRecord[],
): string[] {
  return files.filter(({ record }, index) => !isSameImage(record, records[index]!)).map(({ record: { name } }) => name)
}
