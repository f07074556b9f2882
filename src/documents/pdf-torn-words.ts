import { letterAt } from './pdf-lines.ts'
import type { Handle, Pdfium } from './pdfium.ts'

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
  let guessed = 0
  const count = pdfium.FPDFText_CountChars(pageText)
  for (let index = 1; index + 1 < count; index += 1) {
    if (pdfium.FPDFText_GetUnicode(pageText, index) !== SPACE || pdfium.FPDFText_IsGenerated(pageText, index) !== 1)
      continue
    guessed += 1
    const [before, after] = [letterAt(pdfium, pageText, index - 1), letterAt(pdfium, pageText, index + 1)]
    const letter = String.fromCharCode(pdfium.FPDFText_GetUnicode(pageText, index - 1))
    const width = WIDTHS.find(([letters]) => letters.test(letter))?.[1] ?? 0.5
    const way = Math.hypot(after.x - before.x, after.y - before.y)
    if (way < (width + LEAST_SPACE) * before.size) found.push(index)
  }
  // Where the font is right, only a few narrow letters before true spaces look the same.
  return found.length > guessed / 2 ? found : []
}
