/*
 * Reads, checks and rewrites the file that lists the switched-off bundles of each profile. A
 * reader gets a checked and sorted state, replaces the list of one profile in a copy, and hands
 * that copy back for writing. Nothing here takes a lock: whoever reads, changes and writes must
 * hold the file's lock across all three steps, or a change made in between is lost. The limits on
 * size and number hold in both directions, so a state that could be written can be read again.
 */
import { lstatSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '../../common/message-of.ts'
import { makePrivateFolder, replacePrivateFile } from '../../common/private-file.ts'
import { isRecord } from '../../common/records.ts'
import { isMissing, readRegularFile } from '../../common/regular-file.ts'
import { isSafePackageName } from '../profile-bundles.ts'
import { assertDesktopProfileName } from '../profile-name.ts'

/** Which bundles of which profiles are switched off for the next start. */
interface DisabledBundleState {
  version: 1
  profiles: { profileName: string; disabledBundles: string[] }[]
}

export const MAX_STATE_BYTES = 64 * 1024
const STATE_VERSION = 1
const MAX_PROFILES = 64
const MAX_DISABLED_BUNDLES = 512
const STATE = 'plugin-management state'
const NOT_PRIVATE = `kvr-plugin-desktop: ${STATE} directory is not private`

/** A file that was never written switches nothing off; a damaged one is an error, never a default. */
export function readState(statePath: string): DisabledBundleState {
  let bytes: Buffer
  try {
    // lstat doesn't follow links, so a folder that is itself a link is refused here.
    if (!lstatSync(path.dirname(statePath)).isDirectory()) throw new Error(NOT_PRIVATE)
    bytes = readRegularFile(statePath, MAX_STATE_BYTES, `kvr-plugin-desktop: ${STATE}`)
  } catch (error) {
    // A missing folder ends up here too, since lstat fails before the file is tried.
    if (isMissing(error)) return { version: STATE_VERSION, profiles: [] }
    // The system's own refusals don't say what the file is for.
    throw (error as NodeJS.ErrnoException).code ? invalid(statePath, error) : error
  }
  try {
    return parseState(JSON.parse(bytes.toString()))
  } catch (error) {
    throw invalid(statePath, error)
  }
}

/** The state in its normal form: known fields only, each name once, everything sorted. */
export function parseState(value: unknown): DisabledBundleState {
  if (!isRecord(value)) throw new Error('state root must be an object')
  if (value.version !== STATE_VERSION || !Array.isArray(value.profiles)) {
    throw new Error('state version or profiles list is invalid')
  }
  // Counted before the entries are looked at, so a list that is too long is refused for its length
  // even if it also holds duplicates.
  if (value.profiles.length > MAX_PROFILES) throw new Error('state contains too many profiles')
  const profiles = new Map<string, string[]>()
  for (const entry of value.profiles as unknown[]) {
    if (!isRecord(entry)) throw new Error('profile state must be an object')
    const { profileName, disabledBundles } = entry
    if (typeof profileName !== 'string') throw new Error('profile state name is invalid')
    assertDesktopProfileName(profileName)
    const name = JSON.stringify(profileName)
    // A profile that is listed twice is an error, while a bundle that is named twice within one
    // profile is merged below.
    if (profiles.has(profileName)) throw new Error(`duplicate profile state ${name}`)
    // The length is taken before duplicates are merged, so 513 entries are refused even if they
    // all name one bundle.
    if (
      !Array.isArray(disabledBundles) ||
      disabledBundles.length > MAX_DISABLED_BUNDLES ||
      !disabledBundles.every(isSafePackageName)
    ) {
      throw new Error(`disabledBundles for profile ${name} is invalid`)
    }
    profiles.set(profileName, [...new Set(disabledBundles)].sort())
  }
  return stateOf(profiles)
}

/**
 * Undefined means that the file has no entry for the profile. An entry without bundles gives an
 * empty list, which is truthy, so clearing a profile removes that entry too.
 */
export function markersOf(state: DisabledBundleState, profileName: string): string[] | undefined {
  return state.profiles.find((entry) => entry.profileName === profileName)?.disabledBundles
}

/** The state with other markers for one profile; without any, the profile leaves the file. */
export function withMarkers(
  state: DisabledBundleState,
  profileName: string,
  markers: readonly string[],
): DisabledBundleState {
  const profiles = new Map(state.profiles.map((entry) => [entry.profileName, entry.disabledBundles]))
  // Deleting first takes the profile out when no markers are left. With 64 profiles on file,
  // changing one of them stays at 64, while a new one makes 65 and throws below.
  profiles.delete(profileName)
  if (markers.length) profiles.set(profileName, [...markers].sort())
  if (profiles.size > MAX_PROFILES) throw new Error(`${STATE} contains too many profiles`)
  if (markers.length > MAX_DISABLED_BUNDLES) throw new Error(`${STATE} contains too many disabled bundles`)
  return stateOf(profiles)
}

export async function writeState(statePath: string, state: DisabledBundleState): Promise<void> {
  const text = `${JSON.stringify(state, null, 2)}\n`
  // Counts bytes and not characters, as the limit for reading does.
  if (Buffer.byteLength(text) > MAX_STATE_BYTES) throw new Error(`${STATE} is too large`)
  await replacePrivateFile(statePath, text)
}

/**
 * Callers that may be the first to write run this before they take the lock. takeBackMarks does
 * without it, since it only touches files in which it has found marks.
 */
export function ensurePrivateStateDirectory(statePath: string): void {
  makePrivateFolder(path.dirname(statePath), NOT_PRIVATE)
}

function stateOf(profiles: ReadonlyMap<string, string[]>): DisabledBundleState {
  const names = [...profiles.keys()].sort()
  return {
    version: STATE_VERSION,
    profiles: names.map((profileName) => ({ profileName, disabledBundles: profiles.get(profileName)! })),
  }
}

/**
 * The message holds the path, so a change passes this error on only as the cause of a
 * DesktopPluginsError.
 */
function invalid(statePath: string, cause: unknown): Error {
  return new Error(`kvr-plugin-desktop: invalid ${STATE} at ${statePath}: ${messageOf(cause)}`, { cause })
}
