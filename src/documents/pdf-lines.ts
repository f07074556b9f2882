import type { Handle, Pdfium } from './pdfium.ts'
import { memoryOf, withRoom } from './pdfium.ts'
import { RIGHT } from './reading-order.ts'

/** All other signs below the space mean nothing, such as those of fonts that do not say what their letters are. */
const SPACES = [0x09, 0x0a, 0x0d, 0x20]
/** Where a word goes on in the next line. */
const HYPHENS = [0x02, 0xfffe]

/** Some things lie far beside their page. */
const MOST_COLUMNS = 300

/** Beyond it lies only the wide letter that pages get before they are read. */
const FAR_LEFT = -10_000

/** As "Draft" across a page. */
const ASKEW = 4

/** Measured by the height of its letters. */
const LONG_LINE = 12

/** Headers and footers are often drawn first. */
const MOST_STEPS_BACK = 2
/** A map has thousands of words, and few of them above each other. */
const MOST_ABOVE = 200

export interface Box {
  left: number
  right: number
  bottom: number
  top: number
}

/** Words of one line that stand closer than a letter is high. At the bottom is the line that they stand on. */
export interface Piece extends Box {
  text: string
  /** By how many quarters it is turned to the left, if not askew. Its box is that of upright words. */
  turn: number
}

/**
 * A form as it looks, with each value behind its label and columns below each other: the engine reads a page in the
 * order in which it was drawn. Nothing for running text in columns, on which somebody has typed a remark.
 */
export function layOut(pieces: readonly Piece[], show: (words: string) => string): string | undefined {
  const turn = turnOf(pieces)
  const lines = textLines(pieces.filter((piece) => piece.turn === turn))
  const all = lines.flat()
  if (areColumns(all)) return undefined
  const start = all.reduce((least, { left }) => Math.min(least, left), Number.POSITIVE_INFINITY)
  const letters = all.reduce((sum, { text }) => sum + text.length, 0)
  const letterWidth = all.reduce((sum, { left, right }) => sum + right - left, 0) / letters
  const shown = lines.map((line) => {
    if (line.some(({ text }) => RIGHT.test(text)))
      return line
        .map((piece) => show(piece.text))
        .reverse()
        .join('  ')
    return line.reduce((text, piece) => {
      const column = Math.min(MOST_COLUMNS, Math.round((piece.left - start) / letterWidth) || 0)
      return text.padEnd(Math.max(column, text ? text.length + 2 : 0)) + show(piece.text)
    }, '')
  })
  return [...shown, ...pieces.filter((piece) => piece.turn !== turn).map(({ text }) => show(text))].join('\n')
}

/** Whether much of it is lines of running text beside each other, though often not at the same height. */
function areColumns(texts: readonly Piece[]): boolean {
  const long = texts.filter(isLongLine)
  const areBeside = (one: Piece, other: Piece | undefined) =>
    other && Math.abs(one.bottom - other.bottom) < heightOf(one) && (other.left >= one.right || other.right <= one.left)
  const inColumns = long.filter((text, index) => [-2, -1, 1, 2].some((step) => areBeside(text, long[index + step])))
  return inColumns.length > texts.length / 4
}

/**
 * Whether much was drawn elsewhere than after what is read before it, as are the values of a form that was printed.
 * Running text stands in its order but for what lies beside it, and signs that are written downwards do too.
 */
export function isJumbled(pieces: readonly Piece[]): boolean {
  const areMost = ({ length }: readonly Piece[]) => length > pieces.length / 2
  if (areMost(pieces.filter(isLongLine)) || areMost(pieces.filter(({ text }) => text.length === 1))) return false
  const turn = turnOf(pieces)
  const ranks = new Map(pieces.map((piece, index) => [piece, index]))
  const above: Piece[] = []
  let steps = 0
  for (const line of linesOf(pieces.filter((piece) => piece.turn === turn))) {
    for (const [index, piece] of line.entries()) {
      const isBelow = ({ left, right }: Piece) => left < piece.right && right > piece.left
      const before = [line[index - 1], above.slice(-MOST_ABOVE).findLast(isBelow)]
      if (before.some((one) => one && ranks.get(one)! > ranks.get(piece)!)) steps += 1
    }
    above.push(...line)
  }
  return steps > MOST_STEPS_BACK
}

/** The lines of a page from the top down, each with its pieces from left to right, whichever was drawn first. */
export function textLines(pieces: readonly Piece[]): Piece[][] {
  return linesOf(pieces).map((line) => {
    const joined: Piece[] = []
    for (const piece of line) {
      const last = joined.at(-1)
      if (last && piece.left - last.right < heightOf(piece)) add(last, piece, ' ')
      else joined.push({ ...piece })
    }
    return joined
  })
}

function linesOf(pieces: readonly Piece[]): Piece[][] {
  const lines: Piece[][] = []
  for (const piece of [...pieces].sort((one, other) => other.bottom - one.bottom)) {
    const line = lines.at(-1)
    if (line && isBeside(line[0]!, piece)) line.push(piece)
    else lines.push([piece])
  }
  return lines.map((line) => line.sort((one, other) => one.left - other.left))
}

/** Columns of running text fill the page; cells and fields leave much of it free. */
export function isSpread(line: readonly Box[]): boolean {
  const width = line.at(-1)!.right - line[0]!.left
  const used = line.reduce((sum, { left, right }) => sum + right - left, 0)
  return line.length > 1 && used < width * 0.75
}

/** What is written on a page, in the order of its drawing. Some spaces may be known to be wrong, by their places. */
export function piecesOf(pdfium: Pdfium, pageText: Handle, wrongSpaces: readonly number[] = []): Piece[] {
  const pieces: Piece[] = []
  let space = ''
  let object: Handle = 0
  let letter = { turn: 0, size: 0 }
  withRoom(pdfium, 16, (room) => {
    for (let index = 0; index < pdfium.FPDFText_CountChars(pageText); index += 1) {
      const code = pdfium.FPDFText_GetUnicode(pageText, index) >>> 0
      if (SPACES.includes(code) && !wrongSpaces.includes(index)) space = ' '
      if (code <= 0x20 && !HYPHENS.includes(code)) continue
      pdfium.FPDFText_GetLooseCharBox(pageText, index, room)
      const [left = 0, top = 0, right = 0, bottom = 0] = new Float32Array(memoryOf(pdfium).buffer, room, 4)
      if (left < FAR_LEFT) continue
      pdfium.FPDFText_GetCharOrigin(pageText, index, room, room + 8)
      const [x = 0, y = 0] = new Float64Array(memoryOf(pdfium).buffer, room, 2)
      // All letters that are drawn together look alike.
      const drawn = pdfium.FPDFText_GetTextObject(pageText, index)
      if (drawn !== object) letter = letterAt(pdfium, pageText, index)
      object = drawn
      const { turn, size } = letter
      const text = HYPHENS.includes(code) ? '-' : String.fromCodePoint(Math.min(code, 0x10ffff))
      const base = upright({ left: x, right: x, bottom: y, top: y }, turn).bottom
      const piece = { text, turn, ...upright({ left, right, bottom, top }, turn), bottom: base, top: base + size }
      const last = pieces.at(-1)
      if (last && goesOn(last, piece)) add(last, piece, space)
      else pieces.push(piece)
      space = ''
    }
  })
  return pieces
}

/**
 * How most words of a page are turned, which says from where it is read: some pages lie on their side. What is written
 * across a page may be longer than the page.
 */
export function turnOf(pieces: readonly Piece[]): number {
  const letters = [0, 0, 0, 0]
  for (const { turn, text } of pieces) if (turn !== ASKEW) letters[turn]! += text.length
  return letters.indexOf(Math.max(...letters))
}

/** Where a box lies for a reader of words that are turned so. */
export function upright({ left, right, bottom, top }: Box, turn: number): Box {
  if (turn === 1) return { left: bottom, right: top, bottom: -right, top: -left }
  if (turn === 2) return { left: -right, right: -left, bottom: -top, top: -bottom }
  if (turn === 3) return { left: -top, right: -bottom, bottom: left, top: right }
  return { left, right, bottom, top }
}

/** What is read from the right goes on there, but for the numbers in it. */
function goesOn(last: Piece, next: Piece): boolean {
  if (last.turn === ASKEW && next.turn === ASKEW) return true
  if (last.turn !== next.turn || !isBeside(last, next)) return false
  const gap = Math.max(next.left - last.right, last.left - next.right)
  if (gap < heightOf(next) && next.left > last.right - heightOf(next)) return true
  return gap < 8 * heightOf(next) && RIGHT.test(last.text.slice(-20))
}

function isBeside(one: Box, other: Box): boolean {
  return Math.abs(one.bottom - other.bottom) < heightOf(other) / 2
}

function isLongLine(piece: Piece): boolean {
  return piece.right - piece.left > LONG_LINE * heightOf(piece)
}

function heightOf({ top, bottom }: Box): number {
  return top - bottom
}

function add(piece: Piece, { text, left, right }: Piece, space: string): void {
  piece.text += space + text
  piece.left = Math.min(piece.left, left)
  piece.right = Math.max(piece.right, right)
}

/** Where a letter stands, how large it is, and how it is turned. */
export function letterAt(pdfium: Pdfium, pageText: Handle, index: number) {
  return withRoom(pdfium, 24, (room) => {
    pdfium.FPDFText_GetMatrix(pageText, index, room)
    const [a = 0, b = 0, c = 0, d = 0] = new Float32Array(memoryOf(pdfium).buffer, room, 6)
    // Below nothing, it turns them around.
    const scale = pdfium.FPDFText_GetFontSize(pageText, index)
    const quarters = Math.atan2(b * scale, a * scale) / (Math.PI / 2)
    const turn = Math.abs(quarters - Math.round(quarters)) < 0.1 ? (4 + Math.round(quarters)) % 4 : ASKEW
    pdfium.FPDFText_GetCharOrigin(pageText, index, room, room + 8)
    const [x = 0, y = 0] = new Float64Array(memoryOf(pdfium).buffer, room, 2)
    return { x, y, size: Math.max(1, Math.abs(scale) * Math.hypot(c, d)), turn }
  })
}
