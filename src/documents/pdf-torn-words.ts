import type { Handle, Pdfium } from './pdfium.ts'
import { memoryOf, withRoom } from './pdfium.ts'

const SPACE = 32
/** Of the size of the letters. No space between two words is less wide. */
const LEAST_SPACE = 0.18
/** How wide letters are in most fonts, of their size. All others have half of it. */
const WIDTHS: readonly [letters: RegExp, width: number][] = [
  [/[.,:;'|!()[\]ijltI]/, 0.3],
  [/[mwMW@%]/, 0.85],
  [/\p{Lu}/u, 0.67],
  [/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u, 1],
]

/**
 * The places of spaces that nobody has written: text behind a scan often has a font with wrong widths, and its letters
 * one by one where the picture shows them, so that the engine takes them for words.
 */
export function wrongSpaces(pdfium: Pdfium, pageText: Handle): number[] {
  const found: number[] = []
  const count = pdfium.FPDFText_CountChars(pageText)
  for (let index = 1; index + 1 < count; index += 1) {
    if (pdfium.FPDFText_GetUnicode(pageText, index) !== SPACE || pdfium.FPDFText_IsGenerated(pageText, index) !== 1)
      continue
    const [before, after] = [placeOf(pdfium, pageText, index - 1), placeOf(pdfium, pageText, index + 1)]
    const letter = String.fromCharCode(pdfium.FPDFText_GetUnicode(pageText, index - 1))
    const width = WIDTHS.find(([letters]) => letters.test(letter))?.[1] ?? 0.5
    const way = Math.hypot(after.x - before.x, after.y - before.y)
    if (way < (width + LEAST_SPACE) * before.size) found.push(index)
  }
  return found
}

function placeOf(pdfium: Pdfium, pageText: Handle, index: number): { x: number; y: number; size: number } {
  return withRoom(pdfium, 24, (room) => {
    pdfium.FPDFText_GetMatrix(pageText, index, room)
    const [, , c = 0, d = 0] = new Float32Array(memoryOf(pdfium).buffer, room, 6)
    const size = pdfium.FPDFText_GetFontSize(pageText, index) * Math.hypot(c, d)
    pdfium.FPDFText_GetCharOrigin(pageText, index, room, room + 8)
    const [x = 0, y = 0] = new Float64Array(memoryOf(pdfium).buffer, room, 2)
    return { x, y, size }
  })
}
