import { isUtf8 } from 'node:buffer'
import { cpSync, lstatSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { syncFolderSync } from 'durable-files'
import { replacePrivateFile, replacePrivateFileSync } from '../../common/private-file.ts'
import { PACKAGE_FILES } from '../packages/package-files.ts'
import type { FileImage, PresentFile } from './file-image.ts'
import { isSameImage, lookAt } from './file-image.ts'

export type ProtectedFileName = (typeof PACKAGE_FILES)[number]['name']

/** `backupFile` holds the bytes of an image from before the install. */
export type DesktopInstallFileImage = { present: false } | (PresentFile & { backupFile?: string })

export interface DesktopInstallFileRecord {
  name: ProtectedFileName
  before: DesktopInstallFileImage
  after?: DesktopInstallFileImage
}

/** Whether the file is as it was before or after the install, so that nobody else has changed it. */
function isKnownImage({ before, after }: DesktopInstallFileRecord, image: FileImage): boolean {
  return isSameImage(before, image) || (after !== undefined && isSameImage(after, image))
}

export function readImages(profileDir: string): FileImage[] {
  return PACKAGE_FILES.map(({ name }) => lookAtProtected(profileDir, name).image)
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
  for (const { name } of PACKAGE_FILES) {
    const { image, bytes } = lookAtProtected(profileDir, name)
    if (!bytes) {
      if (name === 'package.json') throw new Error('kvr-plugin-desktop: active profile package.json is unavailable')
      records.push({ name, before: image })
      continue
    }
    // The copies pass through text, which must give back the same bytes.
    if (!isUtf8(bytes)) {
      throw new Error('kvr-plugin-desktop: plugin install recovery only accepts UTF-8 profile files')
    }
    const backupFile = backupName(name)
    await replacePrivateFile(path.join(backupDir, backupFile), bytes.toString())
    records.push({ name, before: { ...image, backupFile } })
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
    const { image, bytes } = lookAtProtected(backupDir, name, before.backupFile)
    if (!bytes || image.sha256 !== before.sha256 || image.size !== before.size) {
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
    if (!isSameImage(before, lookAtProtected(profileDir, name).image)) {
      throw new Error(`kvr-plugin-desktop: plugin install recovery did not restore ${name}`)
    }
  }
}

export function backupName(name: ProtectedFileName): string {
  return `${name}.before`
}

/** Whatever it is: a person may have put a link or a folder there. */
function copyAside(file: string, target: string): void {
  if (lstatSync(file).isFile()) replacePrivateFileSync(target, readFileSync(file))
  else cpSync(file, target, { recursive: true, verbatimSymlinks: true })
}

/** What is no file that an install writes is not known. */
function readableImages(profileDir: string): (FileImage | undefined)[] {
  return PACKAGE_FILES.map(({ name }) => {
    try {
      return lookAtProtected(profileDir, name).image
    } catch {
      return undefined
    }
  })
}

function lookAtProtected(folder: string, name: ProtectedFileName, fileName: string = name) {
  return lookAt(path.join(folder, fileName), PACKAGE_FILES.find((file) => file.name === name)!.limit, {
    notRegular: 'kvr-plugin-desktop: plugin install recovery only accepts regular files',
    tooLarge: 'kvr-plugin-desktop: plugin install recovery file is too large',
  })
}
