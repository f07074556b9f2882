import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { constants, type Stats } from 'node:fs'
import { lstat, open, rm } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { isMissing } from '../common/regular-file.ts'
import { PRIVATE_DIRECTORY_MODE } from './private-directory.ts'

const MIB = 1024 * 1024

/** The files that say what a profile consists of, in the order in which everything handles them. */
export const PROTECTED_FILES = [
  { name: 'package.json', limit: MIB },
  { name: 'pnpm-lock.yaml', limit: 32 * MIB },
  { name: 'pnpm-workspace.yaml', limit: MIB },
] as const

export type ProtectedFileName = (typeof PROTECTED_FILES)[number]['name']

/** A file at one moment. `backupFile` holds its bytes when it is an image from before the install. */
export type DesktopInstallFileImage =
  { present: false } | { present: true; sha256: string; size: number; mode: number; backupFile?: string }

export interface DesktopInstallFileRecord {
  name: ProtectedFileName
  before: DesktopInstallFileImage
  after?: DesktopInstallFileImage
}

/** Whether the file is as it was before or after the install, so that nobody else has changed it. */
export function isKnownImage({ before, after }: DesktopInstallFileRecord, image: DesktopInstallFileImage): boolean {
  return isSameImage(before, image) || (after !== undefined && isSameImage(after, image))
}

export function readImages(profileDir: string): Promise<DesktopInstallFileImage[]> {
  return Promise.all(PROTECTED_FILES.map(({ name }) => readImage(profileDir, name)))
}

export async function knownFiles(
  profileDir: string,
  files: readonly DesktopInstallFileRecord[],
): Promise<ProtectedFileName[]> {
  const images = await readableImages(profileDir)
  return files.filter((file, index) => images[index] && isKnownImage(file, images[index])).map(({ name }) => name)
}

/** Takes what the named files hold now for what the install has left. */
export async function adoptImages(
  profileDir: string,
  files: readonly DesktopInstallFileRecord[],
  names: readonly ProtectedFileName[],
): Promise<DesktopInstallFileRecord[]> {
  const images = await readableImages(profileDir)
  return files.map((file, index) => {
    const image = images[index]
    return names.includes(file.name) && image && !isKnownImage(file, image) ? { ...file, after: image } : file
  })
}

/** Copies what is there into the backup directory. */
export async function backUpProfile(profileDir: string, backupDir: string): Promise<DesktopInstallFileRecord[]> {
  const records: DesktopInstallFileRecord[] = []
  for (const { name, limit } of PROTECTED_FILES) {
    const found = await readIfPresent(path.join(profileDir, name), limit)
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
    await writeFileAtomic(path.join(backupDir, backupFile), found.bytes.toString(), {
      mode: 0o600,
      dirMode: PRIVATE_DIRECTORY_MODE,
    })
    records.push({ name, before: { ...found.image, backupFile } })
  }
  return records
}

/** The bytes of every backed-up file, each proved to be what the record says. */
export async function readBackups(
  backupDir: string,
  files: readonly DesktopInstallFileRecord[],
): Promise<Map<ProtectedFileName, string>> {
  const backups = new Map<ProtectedFileName, string>()
  for (const { name, before } of files) {
    if (!before.present) continue
    if (before.backupFile !== backupName(name)) {
      throw new Error('kvr-plugin-desktop: plugin install recovery backup metadata is invalid')
    }
    const { image, bytes } = await readRegular(path.join(backupDir, before.backupFile), limitOf(name))
    if (image.sha256 !== before.sha256 || image.size !== before.size) {
      throw new Error(`kvr-plugin-desktop: plugin install recovery backup for ${name} is invalid`)
    }
    backups.set(name, bytes.toString())
  }
  return backups
}

/** Brings every file back to how it was before the install. Can be run again after a failure. */
export async function restoreProfile(
  profileDir: string,
  files: readonly DesktopInstallFileRecord[],
  images: readonly DesktopInstallFileImage[],
  backups: ReadonlyMap<ProtectedFileName, string>,
): Promise<void> {
  for (const [index, { name, before }] of files.entries()) {
    if (isSameImage(before, images[index]!)) continue
    const file = path.join(profileDir, name)
    if (before.present) await writeFileAtomic(file, backups.get(name)!, { mode: before.mode })
    else await rm(file)
  }
  for (const { name, before } of files) {
    if (!isSameImage(before, await readImage(profileDir, name))) {
      throw new Error(`kvr-plugin-desktop: plugin install recovery did not restore ${name}`)
    }
  }
}

export function backupName(name: ProtectedFileName): string {
  return `${name}.before`
}

function limitOf(name: ProtectedFileName): number {
  return PROTECTED_FILES.find((file) => file.name === name)!.limit
}

function isSameImage(one: DesktopInstallFileImage, other: DesktopInstallFileImage): boolean {
  if (!one.present || !other.present) return one.present === other.present
  return one.sha256 === other.sha256 && one.size === other.size && one.mode === other.mode
}

async function readImage(profileDir: string, name: ProtectedFileName): Promise<DesktopInstallFileImage> {
  return (await readIfPresent(path.join(profileDir, name), limitOf(name)))?.image ?? { present: false }
}

/** A file that can't be read is not known. Only a rollback has to say why. */
function readableImages(profileDir: string): Promise<(DesktopInstallFileImage | undefined)[]> {
  return Promise.all(PROTECTED_FILES.map(({ name }) => readImage(profileDir, name).catch(() => undefined)))
}

async function readIfPresent(file: string, limit: number) {
  try {
    return await readRegular(file, limit)
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

async function readRegular(file: string, limit: number) {
  assertRegular(await lstat(file))
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const stats = await handle.stat()
    assertRegular(stats)
    assertSize(stats.size, limit)
    const bytes = await handle.readFile()
    assertSize(bytes.length, limit)
    const sha256 = createHash('sha256').update(bytes).digest('hex')
    return { image: { present: true, sha256, size: bytes.length, mode: stats.mode & 0o777 } as const, bytes }
  } finally {
    await handle.close()
  }
}

function assertRegular(stats: Stats): void {
  if (!stats.isFile()) throw new Error('kvr-plugin-desktop: plugin install recovery only accepts regular files')
}

function assertSize(size: number, limit: number): void {
  if (size > limit) throw new Error('kvr-plugin-desktop: plugin install recovery file is too large')
}
