const MAX_CELLS = 1_000_000
/** Thousands of cells can share one long text. */
const MAX_CHARACTERS = 32 * 1024 * 1024
/** Tables have no more empty rows or columns than this between what belongs together. */
const MAX_GAP = 100

/** The cells of a sheet as rows. Where one lies far from the others, one empty row or column tells of the gap. */
export class Grid {
  readonly #rows = new Map<number, Map<number, string>>()
  #cells = 0
  #characters = 0

  /** Counted from 0. */
  add(row: number, column: number, text: string): void {
    if (!text) return
    this.#cells += 1
    if (this.#cells > MAX_CELLS) throw new Error(`The tables of the document have more than ${MAX_CELLS} cells.`)
    this.#characters += text.length
    if (this.#characters > MAX_CHARACTERS) throw new Error('The sheet has more than 32 MiB of text.')
    const cells = this.#rows.get(row) ?? new Map<number, string>()
    cells.set(column, text)
    this.#rows.set(row, cells)
  }

  rows(): string[][] {
    const columns = new Set<number>()
    for (const cells of this.#rows.values()) for (const column of cells.keys()) columns.add(column)
    const { places, size: width } = closeGaps(columns)
    const rowPlaces = closeGaps(this.#rows.keys())
    // Many sheets have a long heading above thousands of short rows.
    const isWide = rowPlaces.size * width > 2 * MAX_CELLS
    const rows = Array.from({ length: rowPlaces.size }, () => (isWide ? [] : Array<string>(width).fill('')))
    for (const [row, cells] of this.#rows) {
      const line = rows[rowPlaces.places.get(row)!]!
      for (const [column, text] of cells) line[places.get(column)!] = text
    }
    return isWide ? rows.map((row) => Array.from(row, (text = '') => text)) : rows
  }
}

/** Where each of these numbers comes to stand when the others between them are left out. */
function closeGaps(numbers: Iterable<number>): { places: Map<number, number>; size: number } {
  const places = new Map<number, number>()
  let last: number | undefined
  let size = 0
  for (const number of [...numbers].sort((one, other) => one - other)) {
    const between = last === undefined ? 0 : number - last - 1
    size += between > MAX_GAP ? 1 : between
    places.set(number, size)
    size += 1
    last = number
  }
  return { places, size }
}
