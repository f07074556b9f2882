import type { Parts } from './office-markup.ts'
import { readPart } from './office-markup.ts'

/** Tables have no more empty rows than this between what belongs together. */
const MAX_GAP = 100

/**
 * The engine says nothing of a sheet where one cell lies far below the others, and fills smaller gaps with thousands
 * of empty lines. Here one of them is left.
 */
export function closeGaps(parts: Parts): Parts {
  const sheets = Object.keys(parts).filter((name) => /^xl\/worksheets\/[^/]+\.xml$/.test(name))
  const closed = sheets.map((name) => [name, Buffer.from(withoutGaps(readPart(parts, name)))])
  return { ...parts, ...Object.fromEntries(closed) }
}

function withoutGaps(sheet: string): string {
  let last = 0
  let removed = 0
  // A cell that ends where it begins is empty.
  return sheet.replace(/(<(?:\w+:)?c\b[^>]*?\br="[A-Z]+)(\d+)(?="[^>]*(?<!\/)>)/g, (_, start, row) => {
    if (row - last > MAX_GAP) removed += row - last - 2
    last = Number(row)
    return start + Math.max(1, last - removed)
  })
}
