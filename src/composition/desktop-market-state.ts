/*
 * Keeps the user's choice of Market provider in a small JSON file under the user-data directory
 * and hands it out as frozen snapshots. Reading is strict about the shape of the file and falls
 * back to one shared default; writing checks the path and the provider first, then replaces the
 * file under a lock. A choice just read or written names the same provider as requested and
 * effective. Once a composition knows what really runs, desktopMarketSnapshotWithEffective makes a
 * new snapshot with that value.
 */
import { chmod, lstat, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { hasExactKeys } from '../common/records.ts'
import { isMissing, readRegularFile } from '../common/regular-file.ts'

export type DesktopMarketProvider = 'disabled' | 'community-market' | 'kvr-market'

/** The loader identities that the choice of a Market switches. */
export const DESKTOP_MARKET_IDENTITIES = {
  community: { provider: 'community-market', rowId: 'community-market', packageName: 'kvr-community-market' },
  kvrMarket: { provider: 'kvr-market', rowId: 'kvr-market', packageName: 'kvrmarket' },
} as const

export interface DesktopMarketSnapshot {
  readonly requested: DesktopMarketProvider
  /** The provider that the running host has; it can lack the requested one. */
  readonly effective: DesktopMarketProvider
  /** Nobody has chosen yet. */
  readonly legacyDefaulted: boolean
}

/**
 * Frozen, since a read without a usable file hands out this very object and not a copy.
 */
export const DEFAULT_DESKTOP_MARKET_SNAPSHOT: DesktopMarketSnapshot = Object.freeze({
  requested: 'disabled',
  effective: 'disabled',
  legacyDefaulted: true,
})

const STATE_VERSION = 1
const STATE_DIRECTORY_NAME = 'desktop-market'
const STATE_FILENAME = 'state.json'
const STATE_DIRECTORY_MODE = 0o700
const STATE_FILE_MODE = 0o600
const MAX_STATE_BYTES = 4096

export function desktopMarketStatePath(userDataDir: string): string {
  if (!isAbsolutePath(userDataDir)) {
    throw new TypeError('kvr-plugin-desktop: Desktop Market user-data directory must be an absolute path without NUL')
  }
  return path.join(userDataDir, STATE_DIRECTORY_NAME, STATE_FILENAME)
}

/** The user's choice; a file that is missing or makes no sense means that nobody has chosen. */
export function readDesktopMarketStateForUserData(userDataDir: string): DesktopMarketSnapshot {
  return readDesktopMarketState(desktopMarketStatePath(userDataDir))
}

export function readDesktopMarketState(statePath: string): DesktopMarketSnapshot {
  // Stays outside the try, so that a wrong path throws instead of passing for a choice not yet
  // made.
  assertStatePath(statePath)
  try {
    const state: unknown = JSON.parse(readRegularFile(statePath, MAX_STATE_BYTES, 'Desktop Market state').toString())
    // The writer below stores only false for legacyDefaulted, so a file that says true counts as
    // no choice, just like one with another version or an unknown provider.
    if (
      hasExactKeys(state, ['version', 'requested', 'legacyDefaulted']) &&
      state.version === STATE_VERSION &&
      isProvider(state.requested) &&
      state.legacyDefaulted === false
    ) {
      return chosen(state.requested)
    }
  } catch {
    // An unreadable choice is no choice; the next one replaces the file.
  }
  return DEFAULT_DESKTOP_MARKET_SNAPSHOT
}

/** Keeps the choice for the next start. */
export function selectDesktopMarketProvider(
  userDataDir: string,
  provider: DesktopMarketProvider,
): Promise<DesktopMarketSnapshot> {
  return writeDesktopMarketSelection(desktopMarketStatePath(userDataDir), provider)
}

async function writeDesktopMarketSelection(
  statePath: string,
  provider: DesktopMarketProvider,
): Promise<DesktopMarketSnapshot> {
  assertStatePath(statePath)
  if (!isProvider(provider)) throw new TypeError('kvr-plugin-desktop: invalid Desktop Market provider')
  const directory = path.dirname(statePath)
  await ensureRealDirectory(directory)
  const text = JSON.stringify({ version: STATE_VERSION, requested: provider, legacyDefaulted: false })
  await withFileLock(statePath, async () => {
    // The directory may have been removed or replaced while the lock was awaited, so it is checked
    // again right before the write.
    await ensureRealDirectory(directory)
    await writeFileAtomic(statePath, `${text}\n`, { mode: STATE_FILE_MODE, dirMode: STATE_DIRECTORY_MODE })
  })
  return chosen(provider)
}

/** The stored choice together with the provider that really runs. */
export function desktopMarketSnapshotWithEffective(
  current: DesktopMarketSnapshot,
  effective: DesktopMarketProvider,
): DesktopMarketSnapshot {
  const { requested, legacyDefaulted } = current
  if (![requested, current.effective, effective].every(isProvider) || typeof legacyDefaulted !== 'boolean') {
    throw new TypeError('kvr-plugin-desktop: invalid Desktop Market snapshot')
  }
  return Object.freeze({ requested, effective, legacyDefaulted })
}

function chosen(provider: DesktopMarketProvider): DesktopMarketSnapshot {
  return Object.freeze({ requested: provider, effective: provider, legacyDefaulted: false })
}

function isProvider(value: unknown): value is DesktopMarketProvider {
  return value === 'disabled' || value === 'community-market' || value === 'kvr-market'
}

/**
 * Ties the path to the fixed layout, because writing changes the mode of the file's parent
 * directory: /data/state.json fails here, before ensureRealDirectory could restrict /data itself.
 */
function assertStatePath(statePath: string): void {
  if (
    !isAbsolutePath(statePath) ||
    path.basename(statePath) !== STATE_FILENAME ||
    path.basename(path.dirname(statePath)) !== STATE_DIRECTORY_NAME
  ) {
    throw new TypeError('kvr-plugin-desktop: Desktop Market state path must be <userData>/desktop-market/state.json')
  }
}

async function ensureRealDirectory(directory: string): Promise<void> {
  // lstat does not follow links, so a symbolic link to a directory fails the isDirectory check
  // below. Only a missing entry is created; other errors go to the caller.
  const found = await lstat(directory).catch(async (error) => {
    if (!isMissing(error)) throw error
    await mkdir(directory, { recursive: true, mode: STATE_DIRECTORY_MODE })
    return lstat(directory)
  })
  if (!found.isDirectory()) {
    throw new Error('kvr-plugin-desktop: Desktop Market state directory must be a real directory')
  }
  // The mode given to mkdir is narrowed by the umask and does not touch a directory that already
  // existed, so it is set here for both cases.
  await chmod(directory, STATE_DIRECTORY_MODE)
}
