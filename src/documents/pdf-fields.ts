import type { Box, Piece } from './pdf-lines.ts'
import { piecesOf, turnOf, upright } from './pdf-lines.ts'
import type { Handle, Pdfium } from './pdfium.ts'
import { memoryOf, readText, withRoom } from './pdfium.ts'

const TYPED_ON = 3
const STAMP = 13
const WIDGET = 20
const HIDDEN = 2

const CHECK_BOX = 2
const RADIO = 3
const COMBO_BOX = 4
const LIST_BOX = 5
const TEXT_FIELD = 6
const IS_PASSWORD = 0x2000
const HAS_LINES = 0x1000

/** A word that no document has, in the place of what somebody has filled in. */
const STAND_IN = /QZ([A-P]+)ZQ/g

export interface Field {
  text: string
  box: Box
  /** Its text begins at its top. */
  hasLines: boolean
}

/** How the fields of a document's forms are read, whether or not a program has drawn what stands in them. */
export function openFields(pdfium: Pdfium, document: Handle): Handle {
  return pdfium.PDFiumExt_InitFormFillEnvironment(document, pdfium.PDFiumExt_OpenFormFillInfo())
}

/**
 * Puts what people have filled in, or typed onto the page, among its words. Answers what brings the true words into the
 * page's text.
 */
export function writeFields(
  pdfium: Pdfium,
  { document, page, fields }: { document: Handle; page: Handle; fields: readonly Field[] },
) {
  if (!fields.length) return (text: string) => text
  const pageText = pdfium.FPDFText_LoadPage(page)
  const pieces = piecesOf(pdfium, pageText)
  pdfium.FPDFText_ClosePage(pageText)
  const turn = turnOf(pieces)
  const words = pieces.filter((piece) => piece.turn === turn)
  const lines = fields.flatMap((field) => linesIn(field, { turn, words }))
  for (const [index, line] of lines.entries())
    pdfium.FPDFPage_InsertObject(page, standIn(pdfium, document, { index, line, turn }))
  return (text: string) =>
    text.replace(STAND_IN, (word, name, at, whole) => {
      const line = lines[indexOf(name)]
      if (!line) return word
      const isFree = (sign: string | undefined) => !sign || /\s/.test(sign)
      const before = isFree(whole[at - 1]) ? '' : ' '
      return before + line.text + (isFree(whole[at + word.length]) ? '' : ' ')
    })
}

/** Opens a page with what people have added to it: its fields apart, and all else, such as a signature, as part of it. */
export function openPage(pdfium: Pdfium, form: Handle, { document, index }: { document: Handle; index: number }) {
  const page = pdfium.FPDF_LoadPage(document, index)
  const { fields, hasOthers } = page ? fieldsOf(pdfium, form, page) : { fields: [], hasOthers: false }
  if (!hasOthers) return { page, fields }
  pdfium.FPDFPage_Flatten(page, 0)
  pdfium.FPDF_ClosePage(page)
  return { page: pdfium.FPDF_LoadPage(document, index), fields }
}

function fieldsOf(pdfium: Pdfium, form: Handle, page: Handle): { fields: Field[]; hasOthers: boolean } {
  const fields: Field[] = []
  let hasOthers = false
  let isShown = false
  for (let index = 0; index < pdfium.FPDFPage_GetAnnotCount(page); index += 1) {
    const annotation = pdfium.FPDFPage_GetAnnot(page, index)
    const subtype = pdfium.FPDFAnnot_GetSubtype(annotation)
    // Or no box would be ticked, and fields that the form doesn't list would be unknown.
    if (subtype === WIDGET && !isShown) pdfium.FORM_OnAfterLoadPage(page, form)
    isShown ||= subtype === WIDGET
    const type = subtype === WIDGET ? pdfium.FPDFAnnot_GetFormFieldType(form, annotation) : 0
    const flags = type === TEXT_FIELD ? pdfium.FPDFAnnot_GetFormFieldFlags(form, annotation) : 0
    const hasLines = subtype === TYPED_ON || Boolean(flags & HAS_LINES)
    const text = subtype === TYPED_ON ? typedOn(pdfium, annotation) : filledIn(pdfium, form, { annotation, type })
    if (text.trim()) {
      fields.push({ text: text.trim(), box: boxOf(pdfium, annotation), hasLines })
      // Or it would be there twice.
      pdfium.FPDFAnnot_SetFlags(annotation, HIDDEN)
    } else hasOthers ||= subtype === WIDGET || subtype === STAMP
    pdfium.FPDFPage_CloseAnnot(annotation)
  }
  if (isShown) pdfium.FORM_OnBeforeClosePage(page, form)
  return { fields, hasOthers }
}

function typedOn(pdfium: Pdfium, annotation: Handle): string {
  const text = readText(pdfium, (room, size) => pdfium.FPDFAnnot_GetStringValue(annotation, 'Contents', room, size))
  return text.replaceAll('\r', '\n')
}

function filledIn(pdfium: Pdfium, form: Handle, { annotation, type }: { annotation: Handle; type: number }): string {
  if (type === CHECK_BOX || type === RADIO) return pdfium.FPDFAnnot_IsChecked(form, annotation) ? '☒' : '☐'
  const isText = type === TEXT_FIELD || type === COMBO_BOX || type === LIST_BOX
  if (!isText || pdfium.FPDFAnnot_GetFormFieldFlags(form, annotation) & IS_PASSWORD) return ''
  const value = readText(pdfium, (room, size) => pdfium.FPDFAnnot_GetFormFieldValue(form, annotation, room, size))
  return value.replace(/\r\n?/g, '\n')
}

function boxOf(pdfium: Pdfium, annotation: Handle): Box {
  return withRoom(pdfium, 16, (room) => {
    pdfium.FPDFAnnot_GetRect(annotation, room)
    const [left = 0, top = 0, right = 0, bottom = 0] = floatsAt(pdfium, room)
    return { left, top: Math.max(top, bottom), right, bottom: Math.min(top, bottom) }
  })
}

interface Line {
  text: string
  left: number
  /** On which its letters stand. */
  base: number
  width: number
  size: number
}

/** Where the lines of a field stand for a reader of its page: the first beside its label. */
function linesIn({ text, box, hasLines }: Field, { turn, words }: { turn: number; words: readonly Piece[] }): Line[] {
  const { left, right, top, bottom } = upright(box, turn)
  const texts = text.split('\n')
  const size = Math.min(10, Math.max(4, ((top - bottom) / texts.length) * 0.7))
  const isAtTop = texts.length > 1 || (hasLines && top - bottom > 2 * size)
  const usual = isAtTop ? top - size : (top + bottom - size * 0.7) / 2
  const [label] = words
    .filter((word) => Math.abs(word.bottom - usual) < Math.max(size, word.top - word.bottom))
    .map((word) => ({ base: word.bottom, gap: Math.max(left - word.right, word.left - right) }))
    .filter(({ gap }) => gap > -2)
    .sort((one, other) => one.gap - other.gap)
  const first = label?.base ?? usual
  return texts
    .map((line, index) => ({ text: line.trim(), left, base: first - index * size * 1.2, width: right - left, size }))
    .filter((line) => line.text)
}

function standIn(
  pdfium: Pdfium,
  document: Handle,
  { index, line, turn }: { index: number; line: Line; turn: number },
): Handle {
  const { left, base, width, size } = line
  const word = `QZ${nameOf(index)}ZQ`
  const object = pdfium.FPDFPageObj_NewTextObj(document, 'Helvetica', size)
  withRoom(pdfium, word.length * 4, (room) => {
    for (const [at, sign] of [...word].entries()) pdfium.pdfium.setValue(room + at * 4, sign.charCodeAt(0), 'i32')
    pdfium.FPDFText_SetCharcodes(object, room, word.length)
  })
  const share = Math.min(1, Math.max(0.05, width / (word.length * size * 0.75)))
  const [cos, sin] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1],
  ][turn] as [number, number]
  const place = [left * cos - base * sin, left * sin + base * cos] as const
  pdfium.FPDFPageObj_Transform(object, share * cos, share * sin, -sin, cos, ...place)
  return object
}

/** In letters: an engine takes digits apart from words. */
function nameOf(index: number): string {
  return [...index.toString(16)].map((digit) => String.fromCharCode(65 + Number.parseInt(digit, 16))).join('')
}

function indexOf(name: string): number {
  return Number.parseInt([...name].map((letter) => (letter.charCodeAt(0) - 65).toString(16)).join(''), 16)
}

function floatsAt(pdfium: Pdfium, room: Handle): number[] {
  return [...new Float32Array(memoryOf(pdfium).slice(room, room + 16).buffer)]
}
