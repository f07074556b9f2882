import type { SessionNode } from './session-model.ts'

/** How many conversations each group shows, without those that are about to be written. */
export type Watermarks = ReadonlyMap<string, number>

/** Shown of a group at first, and added to it each time. */
export const SESSION_WATERMARK_BASE = 5
/** Whatever goes on further down stays out of sight. */
const SESSION_WATERMARK_AUTO_MAX = 50

/** How far down a group must be open for everything that the user wants to see. */
export function requiredWatermark(rows: readonly SessionNode[], currentId?: string, revealId?: string): number {
  let required = 0
  let position = 0
  for (const row of rows) {
    if (row.blank) continue
    position += 1
    const isWanted = () =>
      row.running || row.runningSubagentCount > 0 || row.pendingInteraction || row.completed || row.id === currentId
    if (row.id === revealId || (position <= SESSION_WATERMARK_AUTO_MAX && isWanted())) required = position
  }
  return required
}

export function watermarkRows(
  rows: readonly SessionNode[],
  watermark: number,
): { shown: SessionNode[]; hidden: number } {
  let left = watermark
  const shown = rows.filter(({ blank }) => blank || left-- > 0)
  return { shown, hidden: rows.length - shown.length }
}

/** Watermarks only rise by themselves: what has been seen stays where it is. */
export function raiseWatermarks(stored: Watermarks, required: Watermarks): Watermarks {
  const higher = [...required].filter(([key, mark]) => mark > (stored.get(key) ?? SESSION_WATERMARK_BASE))
  return higher.length ? new Map([...stored, ...higher]) : stored
}
