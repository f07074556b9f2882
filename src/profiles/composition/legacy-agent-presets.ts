/*
 * Brings old preset directories into the profile as loader patches. The first run converts the
 * directories into a single patch file in the home, and that file's existence is the record that
 * the import took place. Later runs load the file and drop the presets that the current patches
 * declare. A preset that cannot be converted throws before anything is written, so the import
 * happens as a whole or not at all.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { entryListProblem } from '@kestrove-ai/kvr-agent-preset-registry'
import { type LoaderPatch, type LoaderRow, loadOverlayPatches } from '@kestrove-ai/kvr-app-boot'
import { parse, stringify } from 'yaml'
import { replacePrivateFileSync } from '../../common/private-file.ts'
import { isRecord } from '../../common/records.ts'
import { DESKTOP_PACKAGE_NAME } from '../product-bundles.ts'
import { allRows, groupRows, isInsert, rowConfig } from './loader-rows.ts'

const PRESET_ENTRY = '@kestrove-ai/kvr-agent-preset'
const IMPORT_FILE = 'legacy-agent-presets.patch.yml'
/**
 * Lowercase letters, digits and hyphens, with no hyphen in front: 'research' fits, 'Alpha' and
 * '-x' do not.
 */
const PRESET_ID = /^[a-z0-9][a-z0-9-]*$/

/**
 * Agent presets that once were directories of the home. They are imported a single time, without a
 * touch to the old files; a preset that the patches define themselves wins over its import.
 */
export function legacyAgentPresetPatches(home: string, currentPatches: readonly LoaderPatch[]): LoaderPatch[] {
  const importFile = path.join(home, IMPORT_FILE)
  const declared = declaredIds(currentPatches)
  if (!existsSync(importFile)) importPresets(path.join(home, '.agent-presets'), importFile, declared)
  // Still absent when there was nothing to import. No marker is written in that case, so
  // directories added later are found on a following start.
  if (!existsSync(importFile)) return []
  const isDeclared = (row: LoaderRow) => declared.has(rowConfig(row).id as string)
  // Declarations are checked again here because the profile may have gained one since the import.
  // Dropping the whole patch removes one preset, as the import writes a separate insert for each.
  return loadOverlayPatches(DESKTOP_PACKAGE_NAME, importFile).filter(
    (patch) => !(isInsert(patch) && patch.insert.some(isDeclared)),
  )
}

/** The presets that the patches declare, in rows of any depth and in overrides. */
export function declaredIds(patches: readonly LoaderPatch[]): Set<string> {
  // An override stands for itself, so it counts only if it names the preset package as well as the
  // id.
  const entries = patches.flatMap((patch) => (isInsert(patch) ? [...allRows(patch.insert)] : [patch]))
  const ids = entries.filter((entry) => entry.name === PRESET_ENTRY).map((entry) => rowConfig(entry).id)
  return new Set(ids.filter((id) => typeof id === 'string'))
}

function importPresets(directory: string, importFile: string, declared: ReadonlySet<string>): void {
  if (!existsSync(directory)) return
  // The conversion of all directories finishes before the write below, which is what keeps a
  // failure from leaving a partial file that would pass for a finished import.
  const patches = readdirSync(directory, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && PRESET_ID.test(entry.name) && !declared.has(entry.name))
    .map((entry) => importPreset(entry.name, path.join(directory, entry.name)))
  if (patches.length) replacePrivateFileSync(importFile, stringify(patches))
}

function importPreset(id: string, directory: string): LoaderPatch {
  const pluginFile = path.join(directory, 'agent.ravlin.yml')
  if (!existsSync(pluginFile)) {
    throw new Error(`Cannot migrate legacy preset ${id}: missing ${pluginFile}; original files remain unchanged`)
  }
  try {
    // The overlay loader serves here to read a plain plugin list; the cast rests on the problem
    // check that follows.
    const plugins = loadOverlayPatches(DESKTOP_PACKAGE_NAME, pluginFile) as LoaderRow[]
    const problem = entryListProblem(plugins)
    if (problem) throw new Error(problem)
    // The description can add no more than name, description and order, so it cannot replace the
    // id or the plugins.
    const config = {
      id,
      ...readDescription(path.join(directory, 'preset.yml')),
      plugins: plugins.map((row) => withAbsoluteNames(row, directory)),
    }
    return { insert: [{ id: `desktop-legacy-preset-${id}`, name: PRESET_ENTRY, config }] }
  } catch (error) {
    throw new Error(`Cannot migrate legacy preset ${id} at ${directory}: ${error}; original files remain unchanged`, {
      cause: error,
    })
  }
}

function readDescription(file: string): Record<string, unknown> {
  // The description is optional, but an empty file is not the same as none: it parses to null and
  // is refused as not being a map.
  if (!existsSync(file)) return {}
  const preset: unknown = parse(readFileSync(file, 'utf8'))
  if (!isRecord(preset)) throw new Error('preset.yml must be a map')
  const { name, description, order } = preset
  for (const [field, value] of Object.entries({ name, description })) {
    if (value !== undefined && typeof value !== 'string') throw new Error(`preset.yml ${field} must be a string`)
  }
  // Number.isFinite converts nothing, so the text '2' is refused as well as .inf.
  if (order !== undefined && !Number.isFinite(order)) throw new Error('preset.yml order must be a finite number')
  // Fields that were not given are left out instead of being passed on as undefined.
  return Object.fromEntries(Object.entries({ name, description, order }).filter(([, value]) => value !== undefined))
}

/** The imported list lies elsewhere, so names relative to the preset's directory become addresses. */
function withAbsoluteNames(row: LoaderRow, directory: string): LoaderRow {
  // Groups hold rows of their own, so the rewrite descends into them with the same base directory.
  // In a preset folder `research`, './tool.js' becomes the file address of research/tool.js and
  // '../inner.js' that of inner.js beside the folder; a package name stays untouched.
  const children = groupRows(row)
  return {
    ...row,
    ...(row.name?.startsWith('.') && { name: pathToFileURL(path.resolve(directory, row.name)).href }),
    ...(children && { config: children.map((child) => withAbsoluteNames(child, directory)) }),
  }
}
