/*
 * Remembers the user's Market choice in a small JSON file under the user-data directory and hands
 * it out as a frozen snapshot. Reading goes through the path guard, a bounded read and a strict
 * shape check, and ends in the stored choice or the default. Writing checks path and provider
 * before it touches the disk, then prepares the folder and replaces the file under a lock. Both
 * directions depend on the same three-key record, so a change of its shape has to be made on both
 * sides.
 */
import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { makePrivateFolder, replacePrivateFile } from '../../common/private-file.ts'
import { hasExactKeys } from '../../common/records.ts'
import { readRegularFile } from '../../common/regular-file.ts'
import { inUserData, userDataOf } from '../../common/user-data.ts'
import { type DesktopMarketProvider, type DesktopMarketSnapshot, isMarketProvider } from './market-provider-contract.ts'

/** The loader identities that the choice of a Market switches. */
export const DESKTOP_MARKET_IDENTITIES = {
  community: { provider: 'community-market', rowId: 'community-market', packageName: 'kvr-community-market' },
  kvrMarket: { provider: 'kvr-market', rowId: 'kvr-market', packageName: 'kvrmarket' },
} as const

/**
 * Frozen because callers receive this very object. The true flag marks that no choice was stored,
 * which a stored 'disabled' would not.
 */
export const DEFAULT_DESKTOP_MARKET_SNAPSHOT: DesktopMarketSnapshot = Object.freeze({
  requested: 'disabled',
  effective: 'disabled',
  legacyDefaulted: true,
})

const STATE_VERSION = 1
const MAX_STATE_BYTES = 4096

export function desktopMarketStatePath(userDataDir: string): string {
  if (!isAbsolutePath(userDataDir)) {
    throw new TypeError('kvr-plugin-desktop: Desktop Market user-data directory must be an absolute path without NUL')
  }
  return inUserData(userDataDir, 'marketChoice')
}

/** The user's choice; a file that is missing or makes no sense means that there is none. */
export function readDesktopMarketStateForUserData(userDataDir: string): DesktopMarketSnapshot {
  return readDesktopMarketState(desktopMarketStatePath(userDataDir))
}

export function readDesktopMarketState(statePath: string): DesktopMarketSnapshot {
  // Outside the try on purpose: a wrong path is a caller's error and throws, while bad file
  // content falls back to the default.
  assertStatePath(statePath)
  try {
    const state: unknown = JSON.parse(readRegularFile(statePath, MAX_STATE_BYTES, 'Desktop Market state').toString())
    // The keys must match exactly, so a record with an extra key or with version 2 counts as no
    // choice.
    if (
      hasExactKeys(state, ['version', 'requested', 'legacyDefaulted']) &&
      state.version === STATE_VERSION &&
      isMarketProvider(state.requested) &&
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
  if (!isMarketProvider(provider)) throw new TypeError('kvr-plugin-desktop: invalid Desktop Market provider')
  const refusal = 'kvr-plugin-desktop: Desktop Market state directory must be a real directory'
  makePrivateFolder(path.dirname(statePath), refusal)
  const text = JSON.stringify({ version: STATE_VERSION, requested: provider, legacyDefaulted: false })
  // The snapshot is returned after the replacement is done; if the write rejects, so does the
  // selection, and no unsaved choice is reported.
  await withFileLock(statePath, () => replacePrivateFile(statePath, `${text}\n`))
  return chosen(provider)
}

/** The stored choice together with the provider that really runs. */
export function desktopMarketSnapshotWithEffective(
  current: DesktopMarketSnapshot,
  effective: DesktopMarketProvider,
): DesktopMarketSnapshot {
  const { requested, legacyDefaulted } = current
  // The old effective value is checked although the result drops it. With a requested and
  // effective 'kvr-market' and a new effective 'disabled', the result still requests 'kvr-market'
  // but reports 'disabled' as running.
  if (![requested, current.effective, effective].every(isMarketProvider) || typeof legacyDefaulted !== 'boolean') {
    throw new TypeError('kvr-plugin-desktop: invalid Desktop Market snapshot')
  }
  return Object.freeze({ requested, effective, legacyDefaulted })
}

function chosen(provider: DesktopMarketProvider): DesktopMarketSnapshot {
  return Object.freeze({ requested: provider, effective: provider, legacyDefaulted: false })
}

function assertStatePath(statePath: string): void {
  // The path has to lead back to a user-data directory, so an absolute path to some other file is
  // refused too.
  if (!isAbsolutePath(statePath) || userDataOf(statePath, 'marketChoice') === undefined) {
    throw new TypeError('kvr-plugin-desktop: Desktop Market state path must be <userData>/desktop-market/state.json')
  }
}
