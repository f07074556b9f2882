import type { LoaderPatch, LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'

/**
 * Folds patches into rows: lists in order, each in order, and a later patch wins. An override reaches
 * every row of its id, inside groups too; with a `name` only those that load that module.
 */
export function composeEntries(lists: readonly (readonly LoaderPatch[])[]): LoaderRow[] {
  const rows: LoaderRow[] = []
  for (const patch of lists.flat()) {
    if ('insert' in patch) rows.push(...copied(patch.insert))
    else override(rows, patch)
  }
  return rows
}

/** Rows of their own, with the same values: there may be hundreds of tasks in them. */
function copied(rows: readonly LoaderRow[]): LoaderRow[] {
  return rows.map((row) =>
    row.group && Array.isArray(row.config) ? { ...row, config: copied(row.config) } : { ...row },
  )
}

function override(rows: LoaderRow[], patch: Exclude<LoaderPatch, { insert: unknown }>): void {
  for (const row of rows) {
    if (row.group && Array.isArray(row.config)) override(row.config, patch)
    // A row without an id goes by its module's name, as in the loader.
    if ((row.id ?? row.name) !== patch.id || (patch.name !== undefined && patch.name !== row.name)) continue
    // A key that a patch file leaves empty reads as null and changes nothing.
    if (patch.disabled !== undefined && patch.disabled !== null) row.disabled = patch.disabled
    if (patch.config && !row.group) row.config = { ...(row.config as object), ...patch.config }
  }
}
