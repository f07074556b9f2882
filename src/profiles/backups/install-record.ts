import { chmod, lstat } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '../../common/message-of.ts'
import { makePrivateFolder, PRIVATE_FILE, replacePrivateFile } from '../../common/private-file.ts'
import { hasExactKeys, isRecord } from '../../common/records.ts'
import { isMissing, readRegularFile } from '../../common/regular-file.ts'
import { PACKAGE_FILES } from '../packages/package-files.ts'
import { assertDesktopProfileName } from '../profile-name.ts'
import type { DesktopInstallFileRecord, ProtectedFileName } from './protected-files.ts'
import { backupName } from './protected-files.ts'

const PHASES = [
  /** The install runs, or was interrupted. */
  'prepared',
  /** The install is complete; the next start verifies it. */
  'awaiting-restart',
  'verifying',
  /** The user has to choose: start once more, or roll back. */
  'recovery-pending',
  'retry-requested',
  'verified',
  'rolled-back',
  /** Left by earlier versions, which did not know what to do about files that someone else had changed. */
  'manual-recovery-required',
] as const

const FAILURE_REASONS = [
  'install-failed',
  'interrupted-install',
  'startup-failed',
  'renderer-failed',
  'renderer-timeout',
  'startup-unconfirmed',
  'recovery-failed',
] as const

type DesktopInstallRecoveryPhase = (typeof PHASES)[number]
export type DesktopInstallFailureReason = (typeof FAILURE_REASONS)[number]

/** One protected plugin install. Times are ISO texts. */
export interface DesktopInstallRecoveryTransaction {
  version: 1
  transactionId: string
  profileName: string
  /** Digest of the profile directory's path. */
  profileIdentity: string
  packageName: string
  packageVersion: string
  receiptId: string
  createdByGeneration: string
  createdAt: string
  phase: DesktopInstallRecoveryPhase
  files: DesktopInstallFileRecord[]
  sealedAt?: string
  verificationStartedAt?: string
  verifiedAt?: string
  restoredAt?: string
  rollbackNotifiedAt?: string
  verifyingGeneration?: string
  failureReason?: DesktopInstallFailureReason
  /** What the start said that failed with it. */
  failureDetail?: string
  /** Another plugin has gone since the failure: the next start may well succeed. */
  isChanged?: boolean
  mismatchedFiles?: ProtectedFileName[]
  /** There from the first file that is restored until the last. */
  rollbackStartedAt?: string
  /** The known files that the application itself is about to change. */
  rewriting?: ProtectedFileName[]
}

/** What a start has to do about the log. */
export type DesktopInstallRecoveryClaim =
  | { action: 'none' }
  | {
      action: 'deferred'
      reason: 'profile-mismatch' | 'origin-generation'
      transaction: DesktopInstallRecoveryTransaction
    }
  | { action: 'terminal'; transaction: DesktopInstallRecoveryTransaction }
  | { action: 'verify'; transaction: DesktopInstallRecoveryTransaction }
  | {
      action: 'prompt'
      reason: 'interrupted-install' | 'startup-unconfirmed'
      transaction: DesktopInstallRecoveryTransaction
    }

export interface DesktopInstallRestoreResult {
  status: 'restored' | 'already-restored'
  transaction: DesktopInstallRecoveryTransaction
}

const MAX_STATE_BYTES = 64 * 1024
const STATE = 'kvr-plugin-desktop: plugin install recovery state'
const PACKAGE_NAME = /^(?:@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/
const TIMES = [
  'sealedAt',
  'verificationStartedAt',
  'verifiedAt',
  'restoredAt',
  'rollbackNotifiedAt',
  'rollbackStartedAt',
]
const FILE_LISTS = ['mismatchedFiles', 'rewriting']

export function isOpaqueId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9._:-]{8,160}$/.test(value)
}

export function isPackageName(value: unknown): value is string {
  return typeof value === 'string' && PACKAGE_NAME.test(value)
}

export function isPackageVersion(value: unknown): value is string {
  return typeof value === 'string' && value.length >= 1 && value.length <= 128 && !/[\0\r\n]/.test(value)
}

/** The record, or nothing when no install is under way. A damaged file is an error until someone repairs it. */
export async function readInstallRecord(statePath: string): Promise<DesktopInstallRecoveryTransaction | undefined> {
  ensureInstallLogFolder(statePath)
  let text: string
  try {
    // Comes first, for a mode that forbids reading. A link is refused below and must not lead the change astray.
    if ((await lstat(statePath)).isFile()) await chmod(statePath, PRIVATE_FILE)
    text = readRegularFile(statePath, MAX_STATE_BYTES, STATE).toString()
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
  try {
    return checkedRecord(JSON.parse(text))
  } catch (error) {
    throw new Error(`kvr-plugin-desktop: invalid plugin install recovery state: ${messageOf(error)}`, { cause: error })
  }
}

/** Replaces the record and answers it as it now stands in the file. */
export async function writeInstallRecord(
  statePath: string,
  record: DesktopInstallRecoveryTransaction,
): Promise<DesktopInstallRecoveryTransaction> {
  const text = `${JSON.stringify(record, null, 2)}\n`
  const written = checkedRecord(JSON.parse(text))
  if (Buffer.byteLength(text) > MAX_STATE_BYTES) throw new Error(`${STATE} is too large`)
  ensureInstallLogFolder(statePath)
  await replacePrivateFile(statePath, text)
  return written
}

export function ensureInstallLogFolder(statePath: string): void {
  const refusal = 'kvr-plugin-desktop: plugin install recovery directory must be a real directory'
  makePrivateFolder(path.dirname(statePath), refusal)
}

function checkedRecord(value: unknown): DesktopInstallRecoveryTransaction {
  if (!isRecord(value)) throw new Error('state must be an object')
  const { files } = value
  const isValid =
    value.version === 1 &&
    isOpaqueId(value.transactionId) &&
    typeof value.profileName === 'string' &&
    isDigest(value.profileIdentity) &&
    isPackageName(value.packageName) &&
    isPackageVersion(value.packageVersion) &&
    isOpaqueId(value.receiptId) &&
    isOpaqueId(value.createdByGeneration) &&
    isTime(value.createdAt) &&
    isOneOf(PHASES, value.phase) &&
    Array.isArray(files) &&
    files.length === PACKAGE_FILES.length &&
    PACKAGE_FILES.every((file, index) => isFileRecord(files[index], file))
  if (!isValid) throw new Error('state fields are invalid')
  assertDesktopProfileName(value.profileName)
  for (const field of TIMES) {
    if (value[field] !== undefined && !isTime(value[field])) throw new Error(`state ${field} is invalid`)
  }
  if (value.verifyingGeneration !== undefined && !isOpaqueId(value.verifyingGeneration)) {
    throw new Error('state verifyingGeneration is invalid')
  }
  if (value.failureReason !== undefined && !isOneOf(FAILURE_REASONS, value.failureReason)) {
    throw new Error('state failureReason is invalid')
  }
  for (const field of FILE_LISTS) {
    if (value[field] !== undefined && !isFileList(value[field])) throw new Error(`state ${field} are invalid`)
  }
  return value as unknown as DesktopInstallRecoveryTransaction
}

function isFileRecord(value: unknown, { name, limit }: (typeof PACKAGE_FILES)[number]): boolean {
  if (!isRecord(value)) return false
  const { name: given, before, after, ...others } = value
  return (
    given === name &&
    isImage(before, limit, backupName(name)) &&
    (after === undefined || isImage(after, limit)) &&
    Object.keys(others).length === 0
  )
}

function isImage(value: unknown, limit: number, backupFile?: string): boolean {
  if (hasExactKeys(value, ['present'])) return value.present === false
  return (
    hasExactKeys(value, ['present', 'sha256', 'size', 'mode', ...(backupFile ? ['backupFile'] : [])]) &&
    value.present === true &&
    isDigest(value.sha256) &&
    isCount(value.size, limit) &&
    isCount(value.mode, 0o777) &&
    value.backupFile === backupFile
  )
}

function isFileList(value: unknown): boolean {
  const names = PACKAGE_FILES.map((file) => file.name)
  return Array.isArray(value) && new Set(value).size === value.length && value.every((name) => isOneOf(names, name))
}

function isDigest(value: unknown): boolean {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

function isTime(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

function isCount(value: unknown, most: number): boolean {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= most
}

function isOneOf(values: readonly string[], value: unknown): boolean {
  return values.includes(value as string)
}
