import type { Handle, Pdfium } from './pdfium.ts'
import { readText } from './pdfium.ts'

/** For documents that are made to be deep. */
const MAX_DEPTH = 60

/** Which marked pieces of the page each cell holds, row by row. */
type MarkedTable = number[][][]

/** The tables of a page, as far as the program that made the document has marked them. */
export function readTables(pdfium: Pdfium, page: Handle, pageText: Handle): string[][][] {
  const tree = pdfium.FPDF_StructTree_GetForPage(page)
  if (!tree) return []
  try {
    const tables: MarkedTable[] = []
    for (let index = 0; index < pdfium.FPDF_StructTree_CountChildren(tree); index += 1) {
      const element = pdfium.FPDF_StructTree_GetChildAtIndex(tree, index)
      if (element) tables.push(...tablesIn(pdfium, element))
    }
    if (!tables.length) return []
    const texts = markedTexts(pdfium, pageText)
    const textOf = (marks: number[]) => marks.map((mark) => texts.get(mark) ?? '').join('')
    return tables
      .map((rows) => rows.map((cells) => cells.map((marks) => textOf(marks).replace(/\s+/g, ' ').trim())))
      .filter((rows) => rows.some((cells) => cells.some(Boolean)))
  } finally {
    pdfium.FPDF_StructTree_Close(tree)
  }
}

function tablesIn(pdfium: Pdfium, element: Handle, depth = 0): MarkedTable[] {
  if (depth > MAX_DEPTH) return []
  if (typeOf(pdfium, element) === 'Table') {
    // What lies on another page has no marks on this one.
    return [rowsOf(pdfium, element, depth).filter((cells) => cells.some((marks) => marks.length))]
  }
  return childrenOf(pdfium, element).flatMap((child) => tablesIn(pdfium, child, depth + 1))
}

/** Rows may lie in a head, a body and a foot. */
function rowsOf(pdfium: Pdfium, element: Handle, depth: number): MarkedTable {
  if (depth > MAX_DEPTH) return []
  return childrenOf(pdfium, element).flatMap((child) =>
    typeOf(pdfium, child) === 'TR'
      ? [childrenOf(pdfium, child).map((cell) => marksOf(pdfium, cell, depth + 1))]
      : rowsOf(pdfium, child, depth + 1),
  )
}

function marksOf(pdfium: Pdfium, element: Handle, depth: number): number[] {
  if (depth > MAX_DEPTH) return []
  const marks: number[] = []
  for (let index = 0; index < pdfium.FPDF_StructElement_CountChildren(element); index += 1) {
    const child = pdfium.FPDF_StructElement_GetChildAtIndex(element, index)
    if (child) marks.push(...marksOf(pdfium, child, depth + 1))
    else marks.push(pdfium.FPDF_StructElement_GetChildMarkedContentID(element, index))
  }
  return marks.filter((mark) => mark >= 0)
}

function childrenOf(pdfium: Pdfium, element: Handle): Handle[] {
  const count = pdfium.FPDF_StructElement_CountChildren(element)
  return Array.from({ length: count }, (_, index) => pdfium.FPDF_StructElement_GetChildAtIndex(element, index)).filter(
    Boolean,
  )
}

function typeOf(pdfium: Pdfium, element: Handle): string {
  return readText(pdfium, (room, size) => pdfium.FPDF_StructElement_GetType(element, room, size))
}

/** The text under each mark. Spaces and line ends that no mark covers belong to what stands before them. */
function markedTexts(pdfium: Pdfium, pageText: Handle): Map<number, string> {
  const texts = new Map<number, string>()
  const marks = new Map<Handle, number>()
  let mark = -1
  for (let index = 0; index < pdfium.FPDFText_CountChars(pageText); index += 1) {
    const object = pdfium.FPDFText_GetTextObject(pageText, index)
    if (object) {
      mark = marks.get(object) ?? pdfium.FPDFPageObj_GetMarkedContentID(object)
      marks.set(object, mark)
    }
    const code = pdfium.FPDFText_GetUnicode(pageText, index) >>> 0
    if (code <= 0x10ffff) texts.set(mark, (texts.get(mark) ?? '') + String.fromCodePoint(code))
  }
  return texts
}
