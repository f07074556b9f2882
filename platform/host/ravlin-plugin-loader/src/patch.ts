import type { JsExpr } from './expression.ts'
import type { LoaderRow } from './loader.ts'

/** One step of a composition: new rows, or a change to the rows of one id. */
export type LoaderPatch =
  { insert: LoaderRow[] } | { id: string; name?: string; disabled?: boolean | JsExpr; config?: Record<string, unknown> }
