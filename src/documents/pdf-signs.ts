import { isSignFont, signOf } from './office/sign-fonts.ts'
import type { Handle, Pdfium } from './pdfium.ts'
import { memoryOf, withRoom } from './pdfium.ts'

const SIGNS = /[\uf020-\uf0ff]/g
const LONGEST_NAME = 200

/** Puts into words of the page what its signs show, where their font has them in the places of letters. */
export function signsOnPage(pdfium: Pdfium, pageText: Handle, text: string): (words: string) => string {
  const shown = new Map<string, string>()
  const count = text.search(SIGNS) < 0 ? 0 : pdfium.FPDFText_CountChars(pageText)
  for (let index = 0; index < count; index += 1) {
    const sign = String.fromCharCode(pdfium.FPDFText_GetUnicode(pageText, index))
    if (sign.search(SIGNS) < 0) continue
    const font = fontAt(pdfium, pageText, index)
    const meant = isSignFont(font) ? signOf(font, sign.charCodeAt(0)) : sign
    // Words alone don't tell which of two fonts they have.
    shown.set(sign, [meant, undefined].includes(shown.get(sign)) ? meant : sign)
  }
  return (words) => (shown.size ? words.replace(SIGNS, (sign) => shown.get(sign) ?? sign) : words)
}

function fontAt(pdfium: Pdfium, pageText: Handle, index: number): string {
  return withRoom(pdfium, LONGEST_NAME, (room) => {
    const size = pdfium.FPDFText_GetFontInfo(pageText, index, room, LONGEST_NAME, 0)
    const name = Buffer.from(memoryOf(pdfium).subarray(room, room + Math.min(size, LONGEST_NAME))).toString()
    // Before the name stands which of its letters the document has.
    return size > LONGEST_NAME ? '' : name.replace(/\0.*$/s, '').replace(/^[A-Z]{6}\+/, '')
  })
}
