/** Letters that are read from the right. */
export const RIGHT = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}]+/u
/** The same, letters that are read from the left, numbers and their signs, and the rest. */
const PIECE = new RegExp(`(${RIGHT.source})|(\\p{L}+)|([\\d.,:/%+$#-]+)|[^\\p{L}\\d.,:/%+$#-]+`, 'gu')

interface Piece {
  text: string
  side: 'right' | 'left' | 'number' | undefined
}

/**
 * Puts the lines of a page in the order in which people read them. The engine reads each as a whole from one side,
 * and takes "Windows 11" in an Arabic text for "11 Windows".
 */
export function inReadingOrder(text: string): string {
  return text.replace(/.+/g, (line) => {
    const pieces = piecesOf(line)
    const [right, left] = sidesOf(pieces)
    if (!right || !left) return line
    const seen = right >= left ? pieces.reverse() : pieces
    // An address is one word, however many pieces it has.
    const [rightWords, leftWords] = sidesOf(
      line.split(' ').flatMap((word) => piecesOf(word).find(({ side }) => side === 'right' || side === 'left') ?? []),
    )
    const ordered = rightWords >= leftWords ? turned(seen, 'left').reverse() : turned(seen, 'right')
    return ordered.map((piece) => piece.text).join('')
  })
}

/** A piece of the page's text as the engine reads it, in the order in which it stands in the page's ordered text. */
export function inOrderOf(page: string, text: string): string {
  if (!RIGHT.test(page) || page.includes(text)) return text
  const other = piecesOf(text)
    .reverse()
    .map((piece) => piece.text)
    .join('')
  return page.includes(other) ? other : text
}

/** Turns around each group of pieces that is read from this side. */
function turned(pieces: Piece[], side: 'right' | 'left'): Piece[] {
  const ordered: Piece[] = []
  for (let at = 0; at < pieces.length; ) {
    let end = at + 1
    if (pieces[at]!.side === side)
      for (let next = end; next < pieces.length; next += 1) {
        const other = pieces[next]!.side
        if (other === side || (other === 'number' && side === 'left')) end = next + 1
        else if (other === 'right' || other === 'left') break
      }
    ordered.push(...pieces.slice(at, end).reverse())
    at = end
  }
  return ordered
}

function piecesOf(text: string): Piece[] {
  return Array.from(text.matchAll(PIECE), ([piece, right, left, number]) => ({
    text: piece,
    side: right ? 'right' : left ? 'left' : number ? 'number' : undefined,
  }))
}

function sidesOf(pieces: Piece[]): [right: number, left: number] {
  const count = (side: Piece['side']) => pieces.filter((piece) => piece.side === side).length
  return [count('right'), count('left')]
}
