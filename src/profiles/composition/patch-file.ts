import { existsSync, readFileSync } from 'node:fs'
import { type LoaderPatch, loadOverlayPatches } from '@kestrove-ai/kvr-app-boot'
import { DESKTOP_PACKAGE_NAME } from '../product-bundles.ts'

/** The loader patches of one file. People leave files behind that hold only comments. */
export function loadDesktopOverlayPatches(file: string): LoaderPatch[] {
  const lines = readFileSync(file, 'utf8').split(/\r?\n/)
  if (lines.every((line) => /^\s*(#|$)/.test(line))) return []
  return loadOverlayPatches(DESKTOP_PACKAGE_NAME, file)
}

export function loadPatchesIfPresent(file: string): LoaderPatch[] {
  return existsSync(file) ? loadDesktopOverlayPatches(file) : []
}
