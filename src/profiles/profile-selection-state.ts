import { chmodSync, closeSync, fstatSync, lstatSync, mkdirSync, openSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { replacePrivateFile } from '../common/private-file.ts'
import { isRecord } from '../common/records.ts'
import { isMissing } from '../common/regular-file.ts'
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
const STATE_DIRECTORY_MODE = 0o700
const STATE_FILE_MODE = 0o600

/** A file that can't be used counts as none: whatever happens to it, "desktop" starts. */
export function readDesktopProfileState(statePath: string): DesktopProfileSelectionState {
  return parseState(readText(statePath)) ?? stateOf(FALLBACK_PROFILE, FALLBACK_PROFILE)
}

/** Records the choice for the next start. */
export function selectDesktopProfile(statePath: string, home: string, name: string): DesktopProfileSelectionState {
  selectableProfile(home, name)
  const { active, lastKnownGood } = readDesktopProfileState(statePath)
  const isConfirmed = name === active && name === lastKnownGood
  return writeState(statePath, stateOf(active, lastKnownGood, isConfirmed ? undefined : name))
}

/** Decides which profile this start runs; `rolledBackFrom` is the one that should have, but can't. */
export function beginDesktopProfileStartup(
  statePath: string,
  home: string,
): { profileName: string; state: DesktopProfileSelectionState; rolledBackFrom?: string } {
  const { active, pending, lastKnownGood } = readDesktopProfileState(statePath)
  const good = isSelectable(home, lastKnownGood) ? lastKnownGood : FALLBACK_PROFILE
  const wanted = pending ?? active
  if (isSelectable(home, wanted)) {
    return { profileName: wanted, state: writeState(statePath, stateOf(wanted, good)) }
  }
  const profileName = pending === undefined ? FALLBACK_PROFILE : good
  return { profileName, state: writeState(statePath, stateOf(profileName, good)), rolledBackFrom: wanted }
}

/** Confirms the running profile after a healthy start. */
export function markDesktopProfileHealthy(statePath: string, name: string): DesktopProfileSelectionState {
  assertDesktopProfileName(name)
  const { active, pending } = readDesktopProfileState(statePath)
  if (active !== name || pending !== undefined) {
    throw new Error(`kvr-plugin-desktop: cannot confirm inactive profile ${JSON.stringify(name)}`)
  }
  return writeState(statePath, stateOf(name, name))
}

/** Returns to the profile that was healthy last. */
export function markDesktopProfileFailed(statePath: string, name: string): DesktopProfileSelectionState {
  assertDesktopProfileName(name)
  const { active, lastKnownGood } = readDesktopProfileState(statePath)
  if (active !== name) throw new Error(`kvr-plugin-desktop: cannot fail inactive profile ${JSON.stringify(name)}`)
  return writeState(statePath, stateOf(lastKnownGood, lastKnownGood))
}

function stateOf(active: string, lastKnownGood: string, pending?: string): DesktopProfileSelectionState {
  return { version: 1, active, ...(pending !== undefined && { pending }), lastKnownGood }
}

/** Empty when there is no file that may be used. */
function readText(statePath: string): string {
  try {
    if (lstatSync(statePath).isSymbolicLink()) return ''
    const file = openSync(statePath, 'r')
    try {
      return fstatSync(file).size > MAX_STATE_BYTES ? '' : readFileSync(file, 'utf8')
    } finally {
      closeSync(file)
    }
  } catch (error) {
    if (isMissing(error)) return ''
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

function writeState(statePath: string, state: DesktopProfileSelectionState): DesktopProfileSelectionState {
  const directory = path.dirname(statePath)
  mkdirSync(directory, { recursive: true, mode: STATE_DIRECTORY_MODE })
  if (!lstatSync(directory).isDirectory()) {
    throw new Error(`kvr-plugin-desktop: profile selection state directory is not private: ${directory}`)
  }
  chmodSync(directory, STATE_DIRECTORY_MODE)
  replacePrivateFile(statePath, `${JSON.stringify(state, null, 2)}\n`, STATE_FILE_MODE)
  return state
}
