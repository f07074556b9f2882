/*
 * Keeps one snapshot of a profile's package files in the user data and puts it back when a later
 * start fails. Capturing compares the profile with that snapshot and, if they differ, builds a new
 * one in a staging folder that then takes the place of `latest`. Restoring copies the files about
 * to change, writes a marker, and puts the kept files back; the marker says which failure was
 * dealt with and whether the work was finished. The public operations first bring back a snapshot
 * that an interrupted exchange left under its former name, since everything else looks only at
 * `latest`. State passes between processes through the disk alone.
 */
import { hash, randomUUID } from 'node:crypto'
import { existsSync, lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { moveOverSync, syncFolderSync } from 'durable-files'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { messageOf } from '../../common/message-of.ts'
import { inUserData } from '../../common/user-data.ts'
import type { CheckpointedFile } from './checkpoint-files.ts'
import { differingFiles, readProfileFiles } from './checkpoint-files.ts'
import type { DesktopProfileCheckpointManifest, Snapshot, SnapshotOwner } from './checkpoint-snapshot.ts'
import {
  isIdentifier,
  makeCheckpointFolder,
  markerPath,
  readMarker,
  readSnapshot,
  writeCopy,
  writeMarker,
  writeSnapshot,
} from './checkpoint-snapshot.ts'

interface Logger {
  error(text: string): void
}

export interface DesktopProfileCheckpointOptions {
  userDataDir: string
  profileDir: string
  profileName?: string
  /** Who keeps the checkpoint; another one's is not accepted. */
  provider?: string
  logger: { error(text: string): void }
  now?: () => number
  platform?: NodeJS.Platform
}

export interface DesktopProfileCheckpointCaptureResult {
  snapshotExists: true
  /** The profile was as it had been. */
  deduplicated: boolean
  snapshotDirectory: string
  manifest: DesktopProfileCheckpointManifest
}

export interface DesktopProfileCheckpointInspection {
  snapshotExists: boolean
  currentDiffers: boolean
  /**
   * Without a generation in the question, any marker counts; with one, only a marker of that same
   * generation does.
   */
  restoreAttempted: boolean
  /** The last attempt's. */
  failureGeneration?: string
  changedFiles: string[]
  manifest?: DesktopProfileCheckpointManifest
}

export interface DesktopProfileCheckpointRestoreResult {
  status: 'restored' | 'already-attempted'
  /**
   * After `restored` these are the files that differed before the write; after
   * `already-attempted`, those that differ now.
   */
  changedFiles: string[]
  snapshotDirectory: string
  failureGeneration: string
  /** Copies of the files that were replaced, as absolute paths. */
  filesSetAside: string[]
}

const APP = 'kvr-plugin-desktop'
const LATEST = 'latest'
const FORMER = `${LATEST}.old-`
const STAGING = '.staging-'
/**
 * `removeTransient` doesn't look for this prefix, so the copies outlive later captures and the
 * clearing of the checkpoint.
 */
const SET_ASIDE = 'changed-'

/**
 * The files of one profile as they were when it last started well. There is one snapshot, whole or not
 * at all; a restore that was interrupted is finished by the next start.
 */
export class DesktopProfileCheckpoint {
  readonly snapshotDirectory: string
  readonly #folder: string
  readonly #profileDir: string
  readonly #owner: SnapshotOwner
  readonly #logger: { error(text: string): void }
  readonly #now: () => number
  readonly #platform: NodeJS.Platform

  constructor(options: DesktopProfileCheckpointOptions) {
    const { profileName = 'desktop', provider = 'unknown', now = Date.now, platform = process.platform } = options
    const userDataDir = realDirectory(options.userDataDir, 'userDataDir')
    this.#profileDir = realDirectory(options.profileDir, 'profileDir')
    // From 1 to 255 characters without separators, NUL or line breaks. The name is only recorded
    // in the owner; the checkpoint's folder follows from the profile's path.
    if (!/^[^/\\\0\r\n]{1,255}$/.test(profileName)) throw new Error(`${APP}: invalid profile name`)
    assertIdentifier(provider, 'provider')
    // The identity is that of the resolved path, not of the contents, so a profile that is moved
    // has another one.
    this.#owner = { profileIdentity: hash('sha256', this.#profileDir), profileName, provider }
    this.#folder = checkpointFolder(userDataDir, this.#profileDir)
    this.snapshotDirectory = path.join(this.#folder, LATEST)
    this.#logger = options.logger
    this.#now = now
    this.#platform = platform
    // Made last, when all options have been accepted. The profile's own folder waits for the first
    // capture.
    makeCheckpointFolder(path.dirname(this.#folder))
  }

  /** Keeps the profile as it is now. */
  captureHealthy(): DesktopProfileCheckpointCaptureResult {
    // Must come before `removeTransient` below, which would otherwise delete the only snapshot
    // that an interrupted exchange has left.
    this.#recoverOrphanedLatest()
    const files = readProfileFiles(this.#profileDir)
    // Relies on `readProfileFiles` giving package.json first. A profile without it is refused
    // before the kept snapshot is touched.
    if (!files[0]!.record.present) throw new Error(`${APP}: healthy profile package.json is unavailable`)
    const { snapshotDirectory } = this
    const former = this.#readFormer()
    if (former && !differingFiles(files, former.manifest.files).length) {
      // The profile has started well, so `wasRestored` must become false. The snapshot keeps its
      // old id and time of capture.
      rmSync(markerPath(snapshotDirectory), { force: true })
      return { snapshotExists: true, deduplicated: true, snapshotDirectory, manifest: former.manifest }
    }
    const manifest: DesktopProfileCheckpointManifest = {
      version: 1,
      snapshotId: randomUUID(),
      capturedAt: this.#time(),
      ...this.#owner,
      files: files.map(({ record }) => record),
    }
    makeCheckpointFolder(this.#folder)
    // Runs before this capture has a staging folder, so it can only meet what earlier ones left.
    removeTransient(this.#folder)
    // It lies beside `latest`, so the exchange only renames within one folder. The process id and
    // the snapshot id keep two captures apart.
    const staging = path.join(this.#folder, `${STAGING}${process.pid}-${manifest.snapshotId}`)
    try {
      writeSnapshot(staging, { manifest, files })
      this.#replaceLatest(staging)
    } catch (error) {
      // `#replaceLatest` has already tried to put the former snapshot back when its error arrives
      // here, so only the staging folder is left to remove.
      rmSync(staging, { recursive: true, force: true, maxRetries: 5 })
      throw error
    }
    return { snapshotExists: true, deduplicated: false, snapshotDirectory, manifest }
  }

  /** What a restore would do. Changes nothing. */
  inspectRestore(failureGeneration?: string): DesktopProfileCheckpointInspection {
    // This may move a former snapshot back to `latest`; the profile itself is only read.
    this.#recoverOrphanedLatest()
    if (failureGeneration !== undefined) assertIdentifier(failureGeneration, 'failure generation')
    const snapshot = this.#readLatest()
    if (!snapshot) return { snapshotExists: false, currentDiffers: false, restoreAttempted: false, changedFiles: [] }
    const { manifest } = snapshot
    const changedFiles = differingFiles(readProfileFiles(this.#profileDir), manifest.files)
    const marker = readMarker(this.snapshotDirectory, this.#platform)
    // If the marker names generation A, asking about A or about none gives `restoreAttempted:
    // true`. Asking about B gives false, though `failureGeneration` still reports A.
    return {
      snapshotExists: true,
      currentDiffers: changedFiles.length > 0,
      restoreAttempted: marker !== undefined && [undefined, marker.failureGeneration].includes(failureGeneration),
      ...(marker && { failureGeneration: marker.failureGeneration }),
      changedFiles,
      manifest,
    }
  }

  /** Puts the kept files back, once for each failure. What they replace is copied first. */
  restoreLatest(failureGeneration: string): DesktopProfileCheckpointRestoreResult {
    this.#recoverOrphanedLatest()
    assertIdentifier(failureGeneration, 'failure generation')
    const snapshot = this.#readLatest()
    if (!snapshot) throw new Error(`${APP}: no healthy profile checkpoint exists`)
    // Without any bytes a restore could only delete files from the profile.
    if (!snapshot.files.some(({ bytes }) => bytes)) throw new Error(`${APP}: checkpoint contains no restorable files`)
    const { snapshotDirectory } = this
    // Only the generation is compared, so a marker still `unfinished` counts as an attempt too;
    // going on with that one is left to `finishRestore`.
    if (readMarker(snapshotDirectory, this.#platform)?.failureGeneration === failureGeneration) {
      const changedFiles = differingFiles(readProfileFiles(this.#profileDir), snapshot.manifest.files)
      return { status: 'already-attempted', changedFiles, snapshotDirectory, failureGeneration, filesSetAside: [] }
    }
    return { status: 'restored', snapshotDirectory, failureGeneration, ...this.#restore(snapshot, failureGeneration) }
  }

  /** Whether the profile has not started well since its files were put back: its packages may be others than they name. */
  get wasRestored(): boolean {
    this.#recoverOrphanedLatest()
    // The presence of the marker is enough, finished or not. A capture of an unchanged profile
    // removes it.
    return existsSync(markerPath(this.snapshotDirectory))
  }

  /** Goes on with a restore that was interrupted. */
  finishRestore(): void {
    // Asking `wasRestored` also recovers `latest`, which the two reads below depend on.
    if (!this.wasRestored) return
    const marker = readMarker(this.snapshotDirectory, this.#platform)
    const snapshot = marker?.unfinished ? this.#readLatest() : undefined
    // The differences are worked out afresh, so files that the first run already put back are not
    // copied aside again.
    if (marker && snapshot) this.#restore(snapshot, marker.failureGeneration)
  }

  /**
   * The order makes an interruption harmless to the user's files: copies first, then the
   * unfinished marker, then the profile, then the finished marker. A process that dies before the
   * first marker has not touched the profile; one that dies after it is continued by
   * `finishRestore`.
   */
  #restore({ files, manifest }: Snapshot, failureGeneration: string) {
    const current = readProfileFiles(this.#profileDir)
    const changedFiles = differingFiles(current, manifest.files)
    const filesSetAside = this.#setAside(current.filter(({ record }) => changedFiles.includes(record.name)))
    const marker = { version: 1, failureGeneration, attemptedAt: this.#time() } as const
    writeMarker(this.snapshotDirectory, { ...marker, unfinished: true })
    for (const { record, bytes } of files) {
      const file = path.join(this.#profileDir, record.name)
      // Files of the snapshot are written even where they match. One that the snapshot records as
      // absent is deleted only if the profile has it now.
      if (record.present) writeCopy(file, bytes!, record.mode)
      else if (changedFiles.includes(record.name)) {
        rmSync(file, { force: true })
        // Makes the deletion last before the marker says that the restore is finished.
        syncFolderSync(path.dirname(file))
      }
    }
    // The same marker without `unfinished`. It stays, so that the same failure doesn't restore
    // twice.
    writeMarker(this.snapshotDirectory, marker)
    return { changedFiles, filesSetAside }
  }

  /** The profile's patch also holds what the user has set and planned since. */
  #setAside(files: readonly CheckpointedFile[]): string[] {
    // Files that are merely missing leave nothing to copy, and no empty folder is made for them.
    if (!files.some(({ bytes }) => bytes)) return []
    const folder = mkdtempSync(path.join(this.#folder, SET_ASIDE))
    try {
      const copies = files.flatMap(({ record, bytes }) =>
        bytes ? [{ file: path.join(folder, record.name), bytes }] : [],
      )
      for (const { file, bytes } of copies) writeCopy(file, bytes)
      // The new folder's entry must be on disk before the restore begins to overwrite the
      // originals.
      syncFolderSync(this.#folder)
      // The log would take the folder's name between them for a secret.
      const place = path.join(path.dirname(this.#folder), '*', path.basename(folder))
      this.#logger.error(`${APP}: the files that a profile restore replaces were copied to ${place}`)
      return copies.map(({ file }) => file)
    } catch (error) {
      // The error ends the restore before the marker and the profile are written, so the partial
      // copies are of no use.
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
      throw error
    }
  }

  /** A process that died while it exchanged the snapshots has left the former one under another name. */
  #recoverOrphanedLatest(): void {
    // `lstatSync` also sees a link that leads nowhere, so whatever stands at `latest` is never
    // moved over here.
    if (lstatSync(this.snapshotDirectory, { throwIfNoEntry: false }) || !existsSync(this.#folder)) return
    const former = readdirSync(this.#folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && entry.name.startsWith(FORMER))
      .map(({ name }) => name)
      .sort()
      .at(-1)
    if (former !== undefined) moveOverSync(path.join(this.#folder, former), this.snapshotDirectory)
  }

  /**
   * Two moves: `latest` becomes `latest.old-<uuid>`, then staging becomes `latest`. Between them
   * there is no `latest`, which is the gap that `#recoverOrphanedLatest` closes after a crash.
   */
  #replaceLatest(staging: string): void {
    const former = path.join(this.#folder, `${FORMER}${randomUUID()}`)
    const isReplaced = lstatSync(this.snapshotDirectory, { throwIfNoEntry: false }) !== undefined
    if (isReplaced) moveOverSync(this.snapshotDirectory, former)
    try {
      moveOverSync(staging, this.snapshotDirectory)
    } catch (error) {
      // The second move failed, so the former snapshot gets its name back and the caller still has
      // a checkpoint.
      if (isReplaced) moveOverSync(former, this.snapshotDirectory)
      throw error
    }
    // The new name is made durable before the former snapshot, the only other copy, is deleted.
    syncFolderSync(this.#folder)
    rmSync(former, { recursive: true, force: true, maxRetries: 5 })
  }

  /** A damaged snapshot can't be restored, so a good one takes its place. */
  #readFormer(): Snapshot | undefined {
    // Only a capture goes on past a damaged snapshot, as if there were none. Inspecting and
    // restoring call `#readLatest` directly and pass the error on.
    try {
      return this.#readLatest()
    } catch (error) {
      this.#logger.error(`${APP}: a damaged profile checkpoint is replaced: ${messageOf(error)}`)
      return undefined
    }
  }

  #readLatest(): Snapshot | undefined {
    return readSnapshot(this.snapshotDirectory, this.#owner, this.#platform)
  }

  #time(): string {
    // Throws a RangeError if the given clock returns something that is no valid time, such as NaN.
    return new Date(this.#now()).toISOString()
  }
}

/** Forgets the snapshot of a profile that is going away. Copies of what a restore has replaced stay. */
export function clearDesktopProfileCheckpoint(userDataDir: string, profileDir: string): void {
  // The profile's path need only be absolute, since its folder may be gone already; the user data
  // must exist.
  const folder = checkpointFolder(realDirectory(userDataDir, 'userDataDir'), absolute(profileDir, 'profileDir'))
  const latest = path.join(folder, LATEST)
  const found = lstatSync(latest, { throwIfNoEntry: false })
  // A link or a file in that place is refused before anything is removed.
  if (found && !found.isDirectory()) {
    throw new Error(`${APP}: profile checkpoint latest directory has unsafe type`)
  }
  // A former snapshot would come back with a new profile of that name.
  if (existsSync(folder)) removeTransient(folder)
  rmSync(latest, { recursive: true, force: true, maxRetries: 5 })
}

/** Removes what processes that died have left. */
function removeTransient(folder: string): void {
  for (const name of readdirSync(folder)) {
    // `latest.old-…` and `.staging-…` go, while `latest` itself and `changed-…` stay.
    if (![FORMER, STAGING].some((start) => name.startsWith(start))) continue
    rmSync(path.join(folder, name), { recursive: true, force: true, maxRetries: 5 })
  }
}

/**
 * The folder's name is the hash of the profile identity, 64 hex digits, so the same resolved path
 * leads to the same folder in every process.
 */
function checkpointFolder(userDataDir: string, profileDir: string): string {
  return path.join(inUserData(userDataDir, 'healthSnapshots'), hash('sha256', hash('sha256', profileDir)))
}

function realDirectory(value: string, label: string): string {
  const directory = absolute(value, label)
  let isReal: boolean
  try {
    // `lstatSync` doesn't follow links, so a link to a folder is refused as well.
    isReal = lstatSync(directory).isDirectory()
  } catch (error) {
    throw new Error(`${APP}: ${label} is unavailable: ${messageOf(error)}`, { cause: error })
  }
  if (!isReal) throw new Error(`${APP}: ${label} must be a real directory`)
  return directory
}

function absolute(value: string, label: string): string {
  if (!isAbsolutePath(value)) throw new Error(`${APP}: ${label} must be an absolute path without NUL`)
  // Resolving drops `.` parts and a trailing slash, so `/p/work/` and `/p/work` give one hash and
  // one checkpoint.
  return path.resolve(value)
}

function assertIdentifier(value: string, label: string): void {
  if (!isIdentifier(value)) throw new Error(`${APP}: invalid ${label}`)
}

/** The checkpoint that the desktop keeps of a profile. */
export function profileCheckpoint(profile: {
  userData: string
  home: string
  profileName: string
  logger: Logger
}): DesktopProfileCheckpoint {
  const { userData: userDataDir, home, profileName, logger } = profile
  const profileDir = resolveProfileDir(profileName, home)
  // Captures and restores must both come through this provider name, as a snapshot of another
  // provider is not accepted.
  return new DesktopProfileCheckpoint({ userDataDir, profileDir, profileName, provider: 'desktop-profile', logger })
}
