import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { LoaderPatch, LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'
import { parseDocument } from 'yaml'

/** Reads one patch file. `!!js` marks an expression that is evaluated when its row loads. */
export function loadOverlayPatches(app: string, file: string): LoaderPatch[] {
  const patches = readList(app, file)
  if (!patches.every(isPatch)) throw new Error(`${app}: ${file} must hold a list of patches`)
  return patches
}

/** The rows that a root configuration file holds itself. */
export function readRootRows(app: string, file: string): LoaderRow[] {
  return readList(app, file) as LoaderRow[]
}

/** Absolute paths of the patch files that a bundle's manifest declares. */
export function bundlePatchPaths(packageDir: string, bundle: { patch: string | readonly string[] }): string[] {
  return [bundle.patch].flat().map((file) => path.resolve(packageDir, file))
}

function readList(app: string, file: string): unknown[] {
  const document = parseDocument(readFileSync(file, 'utf8'), {
    customTags: [{ tag: 'tag:yaml.org,2002:js', resolve: (text: string) => ({ __jsExpr: text }) }],
  })
  if (document.errors.length)
    throw new Error(`${app}: cannot read ${file}: ${document.errors.map((error) => error.message).join('; ')}`)
  const list = document.toJS() as unknown
  if (!Array.isArray(list)) throw new Error(`${app}: ${file} must hold a list`)
  return list
}

function isPatch(value: unknown): value is LoaderPatch {
  if (typeof value !== 'object' || value === null) return false
  return 'insert' in value ? Array.isArray(value.insert) : 'id' in value && typeof value.id === 'string'
}
