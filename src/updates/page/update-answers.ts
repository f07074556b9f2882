/*
 * Turns unknown values into frozen, typed update answers, or throws. A value that is no record is
 * read as an empty object, so the checks of the fields reject it like a record with wrong fields.
 * The install parser passes its nested view to the view parser, which passes any progress on to
 * the progress parser.
 */
import { hasExactKeys, isRecord } from '../../common/records.ts'
import {
  DESKTOP_UPDATE_PHASES,
  type DesktopUpdateProgress,
  type DesktopUpdatesView,
  PLUGIN_UPDATE_STATUSES,
} from '../updates-contract.ts'

const MAX_VERSION_LENGTH = 255

export function parseDesktopUpdatesView(value: unknown): DesktopUpdatesView {
  const { currentVersion, phase, canDownload, pluginUpdate, latestVersion, progress, failure } = isRecord(value)
    ? value
    : {}
  if (
    !isVersion(currentVersion) ||
    currentVersion === '' ||
    !isOneOf(DESKTOP_UPDATE_PHASES, phase) ||
    typeof canDownload !== 'boolean' ||
    !(pluginUpdate === undefined || isOneOf(PLUGIN_UPDATE_STATUSES, pluginUpdate)) ||
    !(latestVersion === undefined || isVersion(latestVersion))
  ) {
    throw new Error(INVALID)
  }
  // Absent optional keys are left out instead of being set to undefined, and unknown keys don't
  // get through. An unknown failure is dropped without an error, whereas an unknown plugin status
  // has thrown above.
  return Object.freeze({
    currentVersion,
    phase,
    canDownload,
    ...(pluginUpdate !== undefined && { pluginUpdate }),
    ...(latestVersion !== undefined && { latestVersion }),
    ...(progress !== undefined && { progress: parseDesktopUpdateProgress(progress) }),
    ...((failure === 'check' || failure === 'download') && { failure }),
  })
}

export function parseDesktopUpdateProgress(value: unknown): DesktopUpdateProgress {
  const { percent, transferred, total, bytesPerSecond } = isRecord(value) ? value : {}
  if (!isNumber(percent) || !isNumber(transferred) || !isNumber(total) || !isNumber(bytesPerSecond)) {
    throw new Error(INVALID)
  }
  return Object.freeze({ percent, transferred, total, bytesPerSecond })
}

/** What there is to do first, when the install isn't accepted. */
export function parseDesktopUpdatesInstall(value: unknown): DesktopUpdatesView | undefined {
  if (hasExactKeys(value, ['accepted']) && value.accepted === true) return undefined
  if (hasExactKeys(value, ['accepted', 'view']) && value.accepted === false) return parseDesktopUpdatesView(value.view)
  throw new Error('kvr-plugin-desktop: invalid update install response')
}

/**
 * Read only when a parser throws, after the module has been evaluated, so it may stand below them.
 */
const INVALID = 'kvr-plugin-desktop: invalid update response'

function isVersion(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_VERSION_LENGTH
}

function isNumber(value: unknown): value is number {
  // Converts nothing: '5', NaN and Infinity fail, while negative numbers pass.
  return Number.isFinite(value)
}

function isOneOf<T extends string>(values: readonly T[], value: unknown): value is T {
  return values.includes(value as T)
}
