import { withPlace } from './office/word-looks.ts'
import { letterAt } from './pdf-lines.ts'
import type { Handle, Pdfium } from './pdfium.ts'

const SPACE = 32
/** The engine takes a raised digit for the end of its line. */
const LINE_GOES_ON = /(?<=[⁰¹²³⁴-⁹])\n(?=[ ,.;:)])/g

/**
 * Puts into words of the page which of their digits stand above the line: a price with a remark, 450¹, would be another
 * price.
 */
export function raisedOnPage(pdfium: Pdfium, pageText: Handle, text: string): (words: string) => string {
  if (!/\S\d/.test(text)) return (words) => words
  const raised = new Map<string, string>()
  const plain = new Set<string>()
  let word = ''
  let shown = ''
  let isRaised = false
  const count = pdfium.FPDFText_CountChars(pageText)
  for (let index = 0; index <= count; index += 1) {
    const code = index < count ? pdfium.FPDFText_GetUnicode(pageText, index) : SPACE
    if (code <= SPACE) {
      if (shown !== word) raised.set(word, shown)
      else plain.add(word)
      word = ''
      shown = ''
      isRaised = false
      continue
    }
    const sign = String.fromCharCode(code)
    const isDigit = sign >= '0' && sign <= '9'
    isRaised = isDigit && word !== '' && (isRaised || standsAbove(pdfium, pageText, index))
    word += sign
    shown += isRaised ? withPlace(sign, 'above') : sign
  }
  // Words alone don't tell which of two that are written alike is meant.
  for (const both of plain) raised.delete(both)
  if (!raised.size) return (words) => words
  return (words) => words.replace(/\S+/g, (one) => raised.get(one) ?? one).replace(LINE_GOES_ON, '')
}

function standsAbove(pdfium: Pdfium, pageText: Handle, index: number): boolean {
  const [before, digit] = [letterAt(pdfium, pageText, index - 1), letterAt(pdfium, pageText, index)]
  return digit.size < before.size * 0.8 && digit.y > before.y + before.size * 0.15
}
