import { hash } from 'node:crypto'
import { isMissing, openRegularFile } from '../../common/regular-file.ts'

export interface PresentFile {
  present: true
  sha256: string
  size: number
  mode: number
}

/** A file at one moment. */
export type FileImage = { present: false } | PresentFile

/** With the bytes that it is of. */
type FoundFile = { image: { present: false }; bytes?: undefined } | { image: PresentFile; bytes: Buffer }

/** The errors are for a file that is none that a program would have written, and for one above the limit. */
export function lookAt(file: string, limit: number, errors: { notRegular: string; tooLarge: string }): FoundFile {
  try {
    const { bytes, mode } = openRegularFile(file, limit, errors)
    return { image: { present: true, sha256: hash('sha256', bytes), size: bytes.length, mode }, bytes }
  } catch (error) {
    if (isMissing(error)) return { image: { present: false } }
    throw error
  }
}

export function isSameImage(one: FileImage, other: FileImage): boolean {
  if (!one.present || !other.present) return one.present === other.present
  return one.sha256 === other.sha256 && one.size === other.size && one.mode === other.mode
}
