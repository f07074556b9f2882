type Detail = Record<string, unknown>

/** These come in pieces; everything else of a detail comes once. */
const GROWING = ['text', 'summary']

/** Puts the thoughts together that an endpoint signs or encrypts, and wants back as they were. */
export class ReasoningDetails {
  readonly list: Detail[] = []

  add(pieces: readonly Detail[]): void {
    for (const piece of pieces) {
      const last = this.list.at(-1)
      if (!last || !goesOn(last, piece)) {
        this.list.push({ ...piece })
        continue
      }
      for (const [field, value] of Object.entries(piece)) {
        if (value === null) continue
        last[field] = GROWING.includes(field) ? `${last[field] ?? ''}${value}` : value
      }
    }
  }
}

function goesOn(last: Detail, piece: Detail): boolean {
  if (last.type !== piece.type || last.index !== piece.index || piece.data) return false
  return !piece.id || !last.id || piece.id === last.id
}
