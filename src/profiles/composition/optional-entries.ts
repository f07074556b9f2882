import type { LoaderPatch, LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { DESKTOP_PACKAGE_URL, findOverlayPackage, packageNameFromSpecifier } from '../packages/package-overlay.ts'
import { groupRows, isInsert } from './loader-rows.ts'

/** A client UI row that nothing provides and that the start goes on without. */
export interface DesktopSkippedOptionalEntry {
  id?: string
  name: string
}

/**
 * Leaves out inserted client UI packages that neither the installation nor the profile has: a patch
 * for the whole machine names them although each profile has its own packages.
 */
export function omitUnresolvedOptionalEntries(
  patches: readonly LoaderPatch[],
  profilePackageUrl: string,
): { patches: LoaderPatch[]; skipped: DesktopSkippedOptionalEntry[] } {
  const sides = { installPackageUrl: DESKTOP_PACKAGE_URL, profilePackageUrl }
  const skipped: DesktopSkippedOptionalEntry[] = []

  const keep = (rows: readonly LoaderRow[]): LoaderRow[] =>
    rows.flatMap((row) => {
      const { id, name } = row
      if (typeof name === 'string' && isOptionalClientPackage(name) && !findOverlayPackage(name, sides)) {
        skipped.push({ ...(typeof id === 'string' && { id }), name })
        return []
      }
      const children = groupRows(row)
      return [children ? { ...row, config: keep(children) } : row]
    })

  return {
    patches: patches.map((patch) => (isInsert(patch) ? { ...patch, insert: keep(patch.insert) } : patch)),
    skipped,
  }
}

function isOptionalClientPackage(specifier: string): boolean {
  return /^(@[^/]+\/)?kvr-client-ui-/.test(packageNameFromSpecifier(specifier) ?? '')
}
