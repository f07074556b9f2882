import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { cpSync, lstatSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { syncFolderSync } from 'durable-files'
import { replacePrivateFile, replacePrivateFileSync } from '../../common/private-file.ts'
import { isMissing, readRegularFile } from '../../common/regular-file.ts'
import { PACKAGE_FILES } from '../packages/package-files.ts'

export type ProtectedFileName = (typeof PACKAGE_FILES)[number]['name']

/** A file at one moment. `backupFile` holds its bytes when it is an image from before the install. */
export type DesktopInstallFileImage =
  { present: false } | { present: true; sha256: string; size: number; mode: number; backupFile?: string }

export interface DesktopInstallFileRecord {
  name: ProtectedFileName
  before: DesktopInstallFileImage
  after?: DesktopInstallFileImage
}

/** Whether the file is as it was before or after the install, so that nobody else has changed it. */
function isKnownImage({ before, after }: DesktopInstallFileRecord, image: DesktopInstallFileImage): boolean {
  return isSameImage(before, image) || (after !== undefined && isSameImage(after, image))
}

export function readImages(profileDir: string): DesktopInstallFileImage[] {
  return PACKAGE_FILES.map(({ name }) => readImage(profileDir, name))
}

export function knownFiles(profileDir: string, files: readonly DesktopInstallFileRecord[]): ProtectedFileName[] {
  const images = readableImages(profileDir)
  return files.filter((file, index) => images[index] && isKnownImage(file, images[index])).map(({ name }) => name)
}

/** Takes what the named files hold now for what the install has left. */
export function adoptImages(
  profileDir: string,
  files: readonly DesktopInstallFileRecord[],
  names: readonly ProtectedFileName[],
): DesktopInstallFileRecord[] {
  const images = readableImages(profileDir)
  return files.map((file, index) => {
    const image = images[index]
    return names.includes(file.name) && image && !isKnownImage(file, image) ? { ...file, after: image } : file
  })
}

/** Copies what is there into the backup directory. */
export async function backUpProfile(profileDir: string, backupDir: string): Promise<DesktopInstallFileRecord[]> {
  const records: DesktopInstallFileRecord[] = []
  for (const { name, limit } of PACKAGE_FILES) {
    const found = readIfPresent(path.join(profileDir, name), limit)
    if (!found && name === 'package.json') {
      throw new Error('kvr-plugin-desktop: active profile package.json is unavailable')
    }
    if (!found) {
      records.push({ name, before: { present: false } })
      continue
    }
    // The copies pass through text, which must give back the same bytes.
    if (!isUtf8(found.bytes)) {
      throw new Error('kvr-plugin-desktop: plugin install recovery only accepts UTF-8 profile files')
    }
    const backupFile = backupName(name)
    await replacePrivateFile(path.join(backupDir, backupFile), found.bytes.toString())
    records.push({ name, before: { ...found.image, backupFile } })
  }
  return records
}

/** The bytes of every backed-up file, each proved to be what the record says. */
export function readBackups(
  backupDir: string,
  files: readonly DesktopInstallFileRecord[],
): Map<ProtectedFileName, string> {
  const backups = new Map<ProtectedFileName, string>()
  for (const { name, before } of files) {
    if (!before.present) continue
    if (before.backupFile !== backupName(name)) {
      throw new Error('kvr-plugin-desktop: plugin install recovery backup metadata is invalid')
    }
    const { image, bytes } = readRegular(path.join(backupDir, before.backupFile), limitOf(name))
    if (image.sha256 !== before.sha256 || image.size !== before.size) {
      throw new Error(`kvr-plugin-desktop: plugin install recovery backup for ${name} is invalid`)
    }
    backups.set(name, bytes.toString())
  }
  return backups
}

/**
 * Brings every file back to how it was before the install. What neither the install nor the application
 * has written is copied to `changedDir` first. Can be run again after a failure.
 */
export async function restoreProfile(
  profileDir: string,
  files: readonly DesktopInstallFileRecord[],
  backups: ReadonlyMap<ProtectedFileName, string>,
  changedDir: () => string,
): Promise<void> {
  const images = readableImages(profileDir)
  for (const [index, record] of files.entries()) {
    const { name, before } = record
    const image = images[index]
    if (image && isSameImage(before, image)) continue
    const file = path.join(profileDir, name)
    if (!image || (image.present && !isKnownImage(record, image))) copyAside(file, path.join(changedDir(), name))
    // A folder can't be replaced by a file.
    if (!image || !before.present) await rm(file, { recursive: true, force: true })
    if (before.present) await replacePrivateFile(file, backups.get(name)!, before.mode)
  }
  syncFolderSync(profileDir)
  for (const { name, before } of files) {
    if (!isSameImage(before, readImage(profileDir, name))) {
      throw new Error(`kvr-plugin-desktop: plugin install recovery did not restore ${name}`)
    }
  }
}

export function backupName(name: ProtectedFileName): string {
  return `${name}.before`
}

function limitOf(name: ProtectedFileName): number {
  return PACKAGE_FILES.find((file) => file.name === name)!.limit
}

function isSameImage(one: DesktopInstallFileImage, other: DesktopInstallFileImage): boolean {
  if (!one.present || !other.present) return one.present === other.present
  return one.sha256 === other.sha256 && one.size === other.size && one.mode === other.mode
}

/** Whatever it is: a person may have put a link or a folder there. */
function copyAside(file: string, target: string): void {
  if (lstatSync(file).isFile()) replacePrivateFileSync(target, readFileSync(file))
  else cpSync(file, target, { recursive: true, verbatimSymlinks: true })
}

function readImage(profileDir: string, name: ProtectedFileName): DesktopInstallFileImage {
  return readIfPresent(path.join(profileDir, name), limitOf(name))?.image ?? { present: false }
}

/** What is no file that an install writes is not known. */
function readableImages(profileDir: string): (DesktopInstallFileImage | undefined)[] {
  return PACKAGE_FILES.map(({ name }) => {
    try {
      return readImage(profileDir, name)
    } catch {
      return undefined
    }
  })
}

function readIfPresent(file: string, limit: number) {
  try {
    return readRegular(file, limit)
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

function readRegular(file: string, limit: number) {
  const what = 'kvr-plugin-desktop: plugin install recovery'
  const bytes = readRegularFile(file, limit, `${what} file`, `${what} only accepts regular files`)
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  return { image: { present: true, sha256, size: bytes.length, mode: lstatSync(file).mode & 0o777 } as const, bytes }
}
