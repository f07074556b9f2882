/*
 * Loads patch files and turns a vague loader failure into a message that names the file and the
 * wrong word. The text goes through the loader first; if that throws, a plain YAML parse of the
 * same text is searched for the mistake. Patches that the loader accepts pass the same search.
 */
import { existsSync, readFileSync } from 'node:fs'
import { type LoaderPatch, loadOverlayPatches } from '@kestrove-ai/kvr-app-boot'
import { parse } from 'yaml'
import { isRecord } from '../../common/records.ts'
import { DESKTOP_PACKAGE_NAME } from '../product-bundles.ts'

/** The loader patches of one file. People leave files behind that hold only comments. */
export function loadDesktopOverlayPatches(file: string): LoaderPatch[] {
  const text = readFileSync(file, 'utf8')
  // An empty file splits into one empty line, so it counts as having no patches too.
  if (text.split(/\r?\n/).every((line) => /^\s*(#|$)/.test(line))) return []
  let patches: LoaderPatch[]
  try {
    patches = loadOverlayPatches(DESKTOP_PACKAGE_NAME, file)
  } catch (error) {
    // It says only that something is wrong.
    const mistake = mistakeIn(withoutTags(text))
    throw mistake ? new Error(`${DESKTOP_PACKAGE_NAME}: ${file}: ${mistake}`, { cause: error }) : error
  }
  // The loader can accept a patch that would do nothing, so its result is searched as well.
  const mistake = mistakeIn(patches)
  if (mistake) throw new Error(`${DESKTOP_PACKAGE_NAME}: ${file}: ${mistake}`)
  return patches
}

export function loadPatchesIfPresent(file: string): LoaderPatch[] {
  return existsSync(file) ? loadDesktopOverlayPatches(file) : []
}

const KEYS = ['insert', 'id', 'name', 'config', 'disabled', 'group']

/** What keeps a patch from meaning anything, with the word that is wrong. */
function mistakeIn(patches: unknown): string | undefined {
  for (const patch of Array.isArray(patches) ? patches.filter(isRecord) : []) {
    const unknown = unknownKeys(patch)
    if (!KEYS.some((key) => key in patch)) return `a patch has "insert" or "id", and ${unknown} means nothing`
    for (const row of Array.isArray(patch.insert) ? patch.insert.filter(isRecord) : []) {
      // A group needs no module, and a row that is switched off loads none.
      if (row.name || row.group || row.disabled) continue
      const which = row.id === undefined ? 'a row' : `the row ${JSON.stringify(row.id)}`
      return `${which} has no "name" of a module to load${unknownKeys(row) && `, and ${unknownKeys(row)} means nothing`}`
    }
  }
  return undefined
}

function unknownKeys(entry: Record<string, unknown>): string {
  const unknown = Object.keys(entry).filter((key) => !KEYS.includes(key))
  return unknown.map((key) => JSON.stringify(key)).join(', ')
}

function withoutTags(text: string): unknown {
  try {
    return parse(text, { logLevel: 'silent' })
  } catch {
    // Without a parsed value mistakeIn finds nothing, and the caller throws the loader's error
    // unchanged.
    return undefined
  }
}
