/*
 * Reads and writes the folder that holds a snapshot of a profile's files, with a manifest
 * describing them and a marker for the last restore attempt. Writing puts the copies down first
 * and the manifest last. Reading goes the other way: the folder's type and mode, then the manifest
 * and its owner, then each copy against its recorded size and hash. A missing folder or marker is
 * a normal answer, while anything present that does not fit is thrown as an error.
 */
import { hash } from 'node:crypto'
import { existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import { z } from 'zod'
import {
  hasMode,
  makePrivateFolder,
  PRIVATE_FILE,
  PRIVATE_FOLDER,
  replacePrivateFileSync,
} from '../../common/private-file.ts'
import { parseJson } from '../../common/records.ts'
import { isMissing, readRegularFile } from '../../common/regular-file.ts'
import type { CheckpointedFile } from './checkpoint-files.ts'
import { CHECKPOINTED_FILES } from './checkpoint-files.ts'

/**
 * Bounds the manifest and the marker when they are read, not the copied files, which have limits
 * of their own.
 */
const MAX_JSON_BYTES = 64 * 1024
const MANIFEST = 'manifest.json'
const MARKER = 'restore-marker.json'

const Identifier = z.string().regex(/^[\w.:@/-]{1,256}$/)
/**
 * A file that did not exist is recorded as well, so its absence is part of the snapshot and can be
 * checked like the rest.
 */
const FileRecord = z.discriminatedUnion('present', [
  z.object({ name: z.string(), present: z.literal(false) }),
  z.object({
    name: z.string(),
    present: z.literal(true),
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
    size: z.int().min(0),
    mode: z.int().min(0).max(0o777),
  }),
])
/**
 * The records must match `CHECKPOINTED_FILES` in number, name and order, because other code pairs
 * the two by index. Changing that list therefore makes snapshots written before the change
 * invalid.
 */
const Manifest = z.object({
  version: z.literal(1),
  snapshotId: Identifier,
  capturedAt: z.string(),
  profileIdentity: z.string(),
  profileName: z.string(),
  provider: z.string(),
  files: z
    .array(FileRecord)
    .length(CHECKPOINTED_FILES.length)
    .refine((files) =>
      CHECKPOINTED_FILES.every(({ name, limit }, index) => {
        const file = files[index]!
        return file.name === name && !(file.present && file.size > limit)
      }),
    ),
})
const Marker = z.object({
  version: z.literal(1),
  failureGeneration: Identifier,
  attemptedAt: z.string(),
  /** Until the last file is in its place. Earlier versions have marked no restore as unfinished. */
  unfinished: z.literal(true).optional(),
})

export type DesktopProfileCheckpointManifest = z.infer<typeof Manifest>
/** The last attempt to restore a snapshot. */
export type DesktopProfileRestoreMarker = z.infer<typeof Marker>

/** Whose snapshots are accepted. */
export type SnapshotOwner = Pick<DesktopProfileCheckpointManifest, 'profileIdentity' | 'profileName' | 'provider'>

export interface Snapshot {
  manifest: DesktopProfileCheckpointManifest
  files: CheckpointedFile[]
}

export function isIdentifier(value: unknown): value is string {
  return Identifier.safeParse(value).success
}

/** A snapshot of which every byte was checked, or nothing where there is none. */
export function readSnapshot(folder: string, owner: SnapshotOwner, platform: NodeJS.Platform): Snapshot | undefined {
  // Does not follow links, so a link to a folder is refused below like any other wrong type.
  const found = lstatSync(folder, { throwIfNoEntry: false })
  if (!found) return undefined
  if (!found.isDirectory() || !hasMode(found, PRIVATE_FOLDER, platform)) {
    throw new Error('kvr-plugin-desktop: latest checkpoint directory has unsafe type or mode')
  }
  const { data: manifest } = Manifest.safeParse(readJson(path.join(folder, MANIFEST), platform))
  // A manifest that failed to parse is undefined here and matches no owner, so both problems end
  // in the same error.
  const isOwn = (Object.keys(owner) as (keyof SnapshotOwner)[]).every((key) => manifest?.[key] === owner[key])
  if (!manifest || !isOwn) throw new Error('kvr-plugin-desktop: checkpoint manifest is invalid')
  // One bad copy throws and the whole snapshot is refused; callers do not get a part of it.
  return { manifest, files: manifest.files.map((record) => ({ record, bytes: readCopy(folder, record, platform) })) }
}

/** Fills a folder with the files, and with the manifest last. */
export function writeSnapshot(folder: string, { manifest, files }: Snapshot): void {
  // Absent files have no bytes and leave no copy, which is what `readCopy` expects of them. If
  // writing stops early in a new folder, the manifest is missing and `readSnapshot` throws.
  for (const { record, bytes } of files) if (bytes) writeCopy(path.join(folder, record.name), bytes)
  writeCopy(path.join(folder, MANIFEST), `${JSON.stringify(manifest)}\n`)
}

/** Writes a file whose folder may have to be made first. */
export function writeCopy(file: string, content: Buffer | string, mode = PRIVATE_FILE): void {
  // Needed for names that contain a folder, such as `.kvr-market/state.json`.
  makeCheckpointFolder(path.dirname(file))
  replacePrivateFileSync(file, content, mode)
}

export function makeCheckpointFolder(folder: string): void {
  makePrivateFolder(folder, `kvr-plugin-desktop: checkpoint directory is not a real directory: ${folder}`)
}

export function markerPath(folder: string): string {
  return path.join(folder, MARKER)
}

export function readMarker(folder: string, platform: NodeJS.Platform): DesktopProfileRestoreMarker | undefined {
  const file = markerPath(folder)
  let value: unknown
  try {
    value = readJson(file, platform)
  } catch (error) {
    // No marker means that no restore was noted. Other failures are passed on, so a damaged marker
    // is not mistaken for a missing one.
    if (isMissing(error)) return undefined
    throw error
  }
  const { data: marker } = Marker.safeParse(value)
  if (!marker) throw new Error('kvr-plugin-desktop: restore marker is invalid')
  return marker
}

export function writeMarker(folder: string, marker: DesktopProfileRestoreMarker): void {
  // There is one marker for each folder, so a new attempt replaces the note of the one before.
  writeCopy(markerPath(folder), `${JSON.stringify(marker)}\n`)
}

function readCopy(folder: string, record: CheckpointedFile['record'], platform: NodeJS.Platform): Buffer | undefined {
  const { name } = record
  const copy = path.join(folder, name)
  if (!record.present) {
    if (!existsSync(copy)) return undefined
    // A copy of a file recorded as absent contradicts the manifest, so neither of them is relied
    // on.
    throw new Error(`kvr-plugin-desktop: checkpoint contains an unexpected backup: ${name}`)
  }
  const found = lstatSync(copy)
  if (!found.isFile() || !hasMode(found, PRIVATE_FILE, platform)) {
    throw new Error(`kvr-plugin-desktop: checkpoint backup is unsafe: ${name}`)
  }
  // The size is compared first, and a copy that differs is not read at all: with 120 bytes
  // recorded and 119 found, this is false and the error below follows. An empty file still passes,
  // since a buffer of length 0 is truthy.
  const bytes = found.size === record.size && readRegularFile(copy, record.size, `checkpoint backup ${name}`)
  if (bytes && hash('sha256', bytes) === record.sha256) return bytes
  throw new Error(`kvr-plugin-desktop: checkpoint backup is incomplete: ${name}`)
}

function readJson(file: string, platform: NodeJS.Platform): unknown {
  // Throws when the file does not exist, and `readMarker` relies on that error to recognise a
  // missing marker.
  const found = lstatSync(file)
  if (!found.isFile() || !hasMode(found, PRIVATE_FILE, platform)) {
    throw new Error(`kvr-plugin-desktop: checkpoint file has unsafe type or mode: ${file}`)
  }
  return parseJson(readRegularFile(file, MAX_JSON_BYTES, `kvr-plugin-desktop: checkpoint file ${file}`).toString())
}
