import type { Handle, Pdfium } from './pdfium.ts'
import { memoryOf, readText, withRoom } from './pdfium.ts'

const TEXT = 1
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

/** A word that no document has, in the place of what somebody has filled in. */
const STAND_IN = /QZ([A-P]+)ZQ/g

export interface Field {
  text: string
  box: Box
  /** What it means stands behind it. */
  isTicked: boolean
}

interface Box {
  left: number
  bottom: number
  right: number
  top: number
}

/** How the fields of a document's forms are read, whether or not a program has drawn what stands in them. */
export function openFields(pdfium: Pdfium, document: Handle): Handle {
  return pdfium.PDFiumExt_InitFormFillEnvironment(document, pdfium.PDFiumExt_OpenFormFillInfo())
}

/**
 * Puts what people have filled in, or typed onto the page, among its words, each beside its label: the engine reads the
 * page in the order in which it was drawn. Answers what brings the true words into the page's text.
 */
export function writeFields(
  pdfium: Pdfium,
  { document, page, fields }: { document: Handle; page: Handle; fields: readonly Field[] },
) {
  if (!fields.length) return (text: string) => text
  const words = wordsOf(pdfium, page)
  const placed = fields.map((field, index) => ({ field, index, at: placeOf(field, words) }))
  // From the last to the first, so that no place moves. On one line, what stands farther right comes in first.
  placed.sort((one, other) => other.at - one.at || other.field.box.left - one.field.box.left)
  for (const { field, index, at } of placed)
    pdfium.FPDFPage_InsertObjectAtIndex(page, standIn(pdfium, document, { index, box: field.box }), at)
  return (text: string) =>
    text.replace(STAND_IN, (word, name, at, whole) => {
      const field = fields[indexOf(name)]
      if (!field) return word
      const isFree = (sign: string | undefined) => !sign || /\s/.test(sign)
      const before = isFree(whole[at - 1]) ? '' : ' '
      return before + field.text + (isFree(whole[at + word.length]) ? '' : ' ')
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
  for (let index = 0; index < pdfium.FPDFPage_GetAnnotCount(page); index += 1) {
    const annotation = pdfium.FPDFPage_GetAnnot(page, index)
    const subtype = pdfium.FPDFAnnot_GetSubtype(annotation)
    const type = subtype === WIDGET ? pdfium.FPDFAnnot_GetFormFieldType(form, annotation) : 0
    const isTicked = type === CHECK_BOX || type === RADIO
    const text = subtype === TYPED_ON ? typedOn(pdfium, annotation) : filledIn(pdfium, form, { annotation, type })
    if (text.trim()) {
      fields.push({ text: text.trim(), box: boxOf(pdfium, annotation), isTicked })
      // Or it would be there twice.
      pdfium.FPDFAnnot_SetFlags(annotation, HIDDEN)
    } else hasOthers ||= subtype === WIDGET || subtype === STAMP
    pdfium.FPDFPage_CloseAnnot(annotation)
  }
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

interface Word {
  index: number
  box: Box
}

/** What the page says itself, in the order in which it was drawn. */
function wordsOf(pdfium: Pdfium, page: Handle): Word[] {
  const words: Word[] = []
  withRoom(pdfium, 16, (room) => {
    for (let index = 0; index < pdfium.FPDFPage_CountObjects(page); index += 1) {
      const object = pdfium.FPDFPage_GetObject(page, index)
      if (pdfium.FPDFPageObj_GetType(object) !== TEXT) continue
      if (!pdfium.FPDFPageObj_GetBounds(object, room, room + 4, room + 8, room + 12)) continue
      const [left = 0, bottom = 0, right = 0, top = 0] = floatsAt(pdfium, room)
      words.push({ index, box: { left, bottom, right, top } })
    }
  })
  return words
}

/** Behind the nearest word on its left, else above it; before the one on its right where it is to be ticked. */
function placeOf({ box, isTicked }: Field, words: readonly Word[]): number {
  const middle = (box.top + box.bottom) / 2
  const beside = words.filter((word) => word.box.bottom <= middle && word.box.top >= middle)
  const right = nearest(beside, ({ box: other }) => other.left - box.right)
  if (isTicked && right) return right.index
  const left = nearest(beside, ({ box: other }) => box.left - other.right)
  if (left) return left.index + 1
  const above = nearest(
    words.filter(({ box: other }) => other.left < box.right && other.right > box.left),
    ({ box: other }) => other.bottom - middle,
  )
  return (above ?? words.at(-1) ?? { index: -1 }).index + 1
}

function nearest(words: readonly Word[], distanceTo: (word: Word) => number): Word | undefined {
  const near = words.map((word) => ({ word, distance: distanceTo(word) })).filter(({ distance }) => distance > -2)
  return near.sort((one, other) => one.distance - other.distance)[0]?.word
}

/** As high as a line and as wide as the field. */
function standIn(pdfium: Pdfium, document: Handle, { index, box }: { index: number; box: Box }): Handle {
  const size = Math.min(10, Math.max(4, (box.top - box.bottom) * 0.7))
  const word = `QZ${nameOf(index)}ZQ`
  const object = pdfium.FPDFPageObj_NewTextObj(document, 'Helvetica', size)
  withRoom(pdfium, word.length * 4, (room) => {
    for (const [at, sign] of [...word].entries()) pdfium.pdfium.setValue(room + at * 4, sign.charCodeAt(0), 'i32')
    pdfium.FPDFText_SetCharcodes(object, room, word.length)
  })
  const width = Math.min(1, (box.right - box.left) / (word.length * size * 0.75))
  const line = box.top - box.bottom > 2 * size ? box.top - size : (box.top + box.bottom - size * 0.7) / 2
  pdfium.FPDFPageObj_Transform(object, Math.max(0.05, width), 0, 0, 1, box.left, line)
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
