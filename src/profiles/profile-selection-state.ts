import path from 'node:path'
import { makePrivateFolder, replacePrivateFileSync } from '../common/private-file.ts'
import { isRecord } from '../common/records.ts'
import { readRegularFile } from '../common/regular-file.ts'
import { inUserData } from '../common/user-data.ts'
import { isSelectable, selectableProfile } from './profile-manager.ts'
import { assertDesktopProfileName } from './profile-name.ts'

/** Which profile starts. A choice counts as good only after a start with it was healthy. */
export interface DesktopProfileSelectionState {
  version: 1
  /** The profile of the current or latest start. */
  active: string
  /** Chosen for the next start. */
  pending?: string
  lastKnownGood: string
}

const FALLBACK_PROFILE = 'desktop'
const MAX_STATE_BYTES = 4096

/** A file that can't be used counts as none: whatever happens to it, "desktop" starts. */
export function readDesktopProfileState(userData: string): DesktopProfileSelectionState {
  return parseState(readText(userData)) ?? stateOf(FALLBACK_PROFILE, FALLBACK_PROFILE)
}

/** Records the choice for the next start. */
export function selectDesktopProfile(userData: string, home: string, name: string): DesktopProfileSelectionState {
  selectableProfile(home, name)
  const { active, lastKnownGood } = readDesktopProfileState(userData)
  const isConfirmed = name === active && name === lastKnownGood
  return writeState(userData, stateOf(active, lastKnownGood, isConfirmed ? undefined : name))
}

/** Decides which profile this start runs; `rolledBackFrom` is the one that should have, but can't. */
export function beginDesktopProfileStartup(
  userData: string,
  home: string,
): { profileName: string; state: DesktopProfileSelectionState; rolledBackFrom?: string } {
  const { active, pending, lastKnownGood } = readDesktopProfileState(userData)
  const good = isSelectable(home, lastKnownGood) ? lastKnownGood : FALLBACK_PROFILE
  const wanted = pending ?? active
  if (isSelectable(home, wanted)) {
    return { profileName: wanted, state: writeState(userData, stateOf(wanted, good)) }
  }
  const profileName = pending === undefined ? FALLBACK_PROFILE : good
  return { profileName, state: writeState(userData, stateOf(profileName, good)), rolledBackFrom: wanted }
}

/** Confirms the running profile after a healthy start. */
export function markDesktopProfileHealthy(userData: string, name: string): DesktopProfileSelectionState {
  assertDesktopProfileName(name)
  const { active, pending } = readDesktopProfileState(userData)
  if (active !== name || pending !== undefined) {
    throw new Error(`kvr-plugin-desktop: cannot confirm inactive profile ${JSON.stringify(name)}`)
  }
  return writeState(userData, stateOf(name, name))
}

/** Returns to the profile that was healthy last. */
export function markDesktopProfileFailed(userData: string, name: string): DesktopProfileSelectionState {
  assertDesktopProfileName(name)
  const { active, lastKnownGood } = readDesktopProfileState(userData)
  if (active !== name) throw new Error(`kvr-plugin-desktop: cannot fail inactive profile ${JSON.stringify(name)}`)
  return writeState(userData, stateOf(lastKnownGood, lastKnownGood))
}

function stateOf(active: string, lastKnownGood: string, pending?: string): DesktopProfileSelectionState {
  return { version: 1, active, ...(pending !== undefined && { pending }), lastKnownGood }
}

/** Empty when there is no file that may be used. */
function readText(userData: string): string {
  try {
    return readRegularFile(
      inUserData(userData, 'profileSelection'),
      MAX_STATE_BYTES,
      'profile selection state',
    ).toString()
  } catch (error) {
    // Refusals have no code, and neither a link nor a book was written here.
    const { code = 'ENOENT' } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') return ''
    throw error
  }
}

function parseState(text: string): DesktopProfileSelectionState | undefined {
  try {
    const value: unknown = JSON.parse(text)
    if (!isRecord(value) || value.version !== 1) return undefined
    const { active, pending, lastKnownGood } = value
    assertDesktopProfileName(active)
    assertDesktopProfileName(lastKnownGood)
    if (pending !== undefined) assertDesktopProfileName(pending)
    return stateOf(active, lastKnownGood, pending)
  } catch {
    return undefined
  }
}

function writeState(userData: string, state: DesktopProfileSelectionState): DesktopProfileSelectionState {
  const statePath = inUserData(userData, 'profileSelection')
  const directory = path.dirname(statePath)
  makePrivateFolder(directory, `kvr-plugin-desktop: profile selection state directory is not private: ${directory}`)
  replacePrivateFileSync(statePath, `${JSON.stringify(state, null, 2)}\n`)
  return state
}
