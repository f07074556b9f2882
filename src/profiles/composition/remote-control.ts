/*
 * Replaces the old bridge with the shipped remote control in a bundle list, and reduces user
 * patches for it to plain configuration. Both jobs treat the old and the current row id as one
 * row. The migration reads the marker of an already migrated profile but does not set it.
 */
import type { LoaderPatch, LoaderRow, ProfileManifest } from '@kestrove-ai/kvr-app-boot'
import {
  LEGACY_REMOTE_CONTROL_PACKAGE_NAME,
  LEGACY_REMOTE_CONTROL_ROW_ID,
  REMOTE_CONTROL_PACKAGE_NAME,
} from '../product-bundles.ts'
import { profileSection } from '../profile-manifest.ts'
import { composeRows, isInsert, rowConfig, rowDisabledOnPlatform } from './loader-rows.ts'

/** The row of the shipped plugin has the name of its package. */
const REMOTE_CONTROL_ROW_ID = REMOTE_CONTROL_PACKAGE_NAME

/**
 * The bundle list with the shipped remote control in place of the old bridge: on exactly when
 * either was on before. A migrated profile's list is the user's own choice.
 */
export function migrateRemoteControlSelection(
  manifest: ProfileManifest,
  bundles: readonly string[],
  disabledBundles: ReadonlySet<string>,
  userPatches: readonly LoaderPatch[],
  platform: NodeJS.Platform,
): string[] {
  // The old bridge leaves the list in either case, even where the profile is already migrated.
  const current = bundles.filter((name) => name !== LEGACY_REMOTE_CONTROL_PACKAGE_NAME)
  if (profileSection(manifest).desktopRemoteControlMigrated === true) return current

  const listed = bundles.filter(isRemoteControlPackage)
  // Ids are unified first, so that a patch for the old id reaches the row under the current one.
  const row = decidingRow(listed, userPatches.map(withCurrentId))
  // A row that only the user's patches insert is enough when nothing is listed. With packages
  // listed, at least one of them must also not be switched off.
  const enabled =
    row !== undefined &&
    !rowDisabledOnPlatform(row, platform) &&
    !disabledBundles.has(row.name ?? '') &&
    (!listed.length || listed.some((name) => !disabledBundles.has(name)))
  const others = current.filter((name) => name !== REMOTE_CONTROL_PACKAGE_NAME)
  // The plugin goes to the end once: `[REMOTE, 'x', 'x']` becomes `['x', REMOTE]`.
  return [...new Set(others), ...(enabled ? [REMOTE_CONTROL_PACKAGE_NAME] : [])]
}

/** User patches may configure remote control; only the bundle list switches it on or off. */
export function remoteControlUserPatches(patches: readonly LoaderPatch[], selected: boolean): LoaderPatch[] {
  const configure = (config: Record<string, unknown>): LoaderPatch => ({ id: REMOTE_CONTROL_ROW_ID, config })
  return patches.flatMap((patch): LoaderPatch[] => {
    if (isInsert(patch)) {
      // Id and package must both match; a foreign module under one of the ids stays untouched.
      const rows = patch.insert.filter((row) => isRemoteControlId(row.id) && isRemoteControlRow(row))
      if (!rows.length) return [patch]
      // The insert is kept even if its list is now empty. The removed rows' settings return as
      // patches for the shipped row.
      const rest = { ...patch, insert: patch.insert.filter((row) => !rows.includes(row)) }
      return selected ? [rest, ...rows.map((row) => configure(rowConfig(row)))] : [rest]
    }
    // A patch without a name is judged by its id alone.
    if (!isRemoteControlId(patch.id) || !(patch.name === undefined || isRemoteControlRow(patch))) return [patch]
    // Dropping `disabled` leaves the switch to the bundle list; dropping `name` keeps the old
    // package from replacing the shipped one.
    const { disabled: _disabled, name: _name, ...rest } = patch
    return selected ? [{ ...rest, id: REMOTE_CONTROL_ROW_ID }] : []
  })
}

function decidingRow(listed: readonly string[], userPatches: readonly LoaderPatch[]): LoaderRow | undefined {
  const byId = (rows: readonly LoaderRow[]) => rows.find((row) => row.id === REMOTE_CONTROL_ROW_ID)
  const row = byId(composeRows(userPatches))
  if (row && isRemoteControlRow(row)) return row
  if (!listed.length) return undefined
  const name = listed.find((each) => each === REMOTE_CONTROL_PACKAGE_NAME) ?? LEGACY_REMOTE_CONTROL_PACKAGE_NAME
  return byId(composeRows([{ insert: [{ id: REMOTE_CONTROL_ROW_ID, name }] }], userPatches))
}

function withCurrentId(patch: LoaderPatch): LoaderPatch {
  if (!isInsert(patch)) {
    // The name is not looked at here, whereas an inserted row must also name one of the two
    // packages.
    return patch.id === LEGACY_REMOTE_CONTROL_ROW_ID ? { ...patch, id: REMOTE_CONTROL_ROW_ID } : patch
  }
  return {
    ...patch,
    insert: patch.insert.map((row) =>
      row.id === LEGACY_REMOTE_CONTROL_ROW_ID && isRemoteControlRow(row) ? { ...row, id: REMOTE_CONTROL_ROW_ID } : row,
    ),
  }
}

function isRemoteControlId(id: unknown): boolean {
  return id === REMOTE_CONTROL_ROW_ID || id === LEGACY_REMOTE_CONTROL_ROW_ID
}

function isRemoteControlRow(row: { name?: string }): boolean {
  return isRemoteControlPackage(row.name)
}

function isRemoteControlPackage(name: unknown): boolean {
  return name === REMOTE_CONTROL_PACKAGE_NAME || name === LEGACY_REMOTE_CONTROL_PACKAGE_NAME
}
