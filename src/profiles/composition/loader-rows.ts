import { composeEntries, type LoaderPatch, type LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { evaluate, isJsExpr } from '@kestrove-ai/ravlin-plugin-loader'
import { isRecord } from '../../common/records.ts'

export function isInsert(patch: LoaderPatch): patch is { insert: LoaderRow[] } {
  return 'insert' in patch
}

/** What the patches give on their own: the top-level rows, the children of groups in their `config`. */
export function composeRows(...patches: (readonly LoaderPatch[])[]): LoaderRow[] {
  return composeEntries(patches)
}

/** The configuration of a row, or an empty one for whatever else stands there. */
export function rowConfig(row: { config?: unknown } | undefined): Record<string, unknown> {
  return isRecord(row?.config) ? row.config : {}
}

export function groupRows(row: LoaderRow): LoaderRow[] | undefined {
  return row.group === true && Array.isArray(row.config) ? (row.config as LoaderRow[]) : undefined
}

/** Every row, also those inside groups. */
export function* allRows(rows: readonly LoaderRow[]): Generator<LoaderRow> {
  for (const row of rows) {
    yield row
    yield* allRows(groupRows(row) ?? [])
  }
}

/** Whether a row is switched off on a platform, which need not be the one that this process runs on. */
export function rowDisabledOnPlatform(row: { disabled?: unknown }, platform: NodeJS.Platform): boolean {
  if (!isJsExpr(row.disabled)) return row.disabled === true
  // A stand-in for `process` itself can't answer another platform: that property is fixed there.
  const view = new Proxy({} as NodeJS.Process, {
    get: (_target, key) => (key === 'platform' ? platform : Reflect.get(process, key)),
    has: (_target, key) => key in process,
  })
  return Boolean(evaluate(row.disabled.__jsExpr, { process: view }))
}

/** An id stands for one row of its list; a group is a list of its own. */
export function assertUniqueEntryIds(rows: readonly LoaderRow[]): void {
  const seen = new Set<string>()
  for (const row of rows) {
    if (typeof row.id === 'string') {
      if (seen.has(row.id)) {
        throw new Error(`kvr-plugin-desktop: duplicate loader entry id "${row.id}" in the composed profile`)
      }
      seen.add(row.id)
    }
    assertUniqueEntryIds(groupRows(row) ?? [])
  }
}
