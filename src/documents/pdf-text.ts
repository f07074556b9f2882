import type { EngineMetadata, EnginePage, EngineResult, EngineTable } from './office/engine-result.ts'
import { readDrawnTables } from './pdf-drawn-tables.ts'
import type { Field } from './pdf-fields.ts'
import { openFields, openPage, writeFields } from './pdf-fields.ts'
import { isJumbled, layOut, piecesOf } from './pdf-lines.ts'
import { raisedOnPage } from './pdf-raised-digits.ts'
import { signsOnPage } from './pdf-signs.ts'
import { readTables } from './pdf-tables.ts'
import { wrongSpaces } from './pdf-torn-words.ts'
import type { Handle, Pdfium } from './pdfium.ts'
import { memoryOf, openDocument, readText, startPdfium, utf16, withRoom } from './pdfium.ts'
import { inOrderOf, inReadingOrder, RIGHT } from './reading-order.ts'

const MAX_PAGES = 10_000
/** Marks are found among those of all pages, and columns by the place of every letter: both take long. */
const MAX_PAGES_WITH_TABLES = 1_000
/** A picture that covers more of the page than this is the page. */
const SCAN_SHARE = 0.8
/** Frames and rules are lines too; a drawing has more of them. */
const DRAWING_PATHS = 30
/** Characters that no reader has use for, where fonts do not say what their signs mean. */
const UNREADABLE = /[\0-\x08\x0e-\x1f\ufffd\ue000-\uf8ff]/g

/** No word has letters of two of them. */
const LATIN = /\p{Script=Latin}/u
const FOREIGN = ['Cyrillic', 'Arabic', 'Hebrew', 'Devanagari', 'Gujarati', 'Oriya', 'Tamil', 'Thai', 'Myanmar'].map(
  (name) => new RegExp(`\\p{Script=${name}}`, 'u'),
)

const PATH = 2
const IMAGE = 3
const FORM = 5
const INVISIBLE = 3
const PASSWORD = 4

/** The text, the tables that are marked or drawn, and what else can be seen on each page. */
export async function readPdf(bytes: Uint8Array): Promise<EngineResult> {
  const pdfium = await startPdfium()
  try {
    return readPages(pdfium, bytes)
  } catch (error) {
    if (!(error instanceof WebAssembly.RuntimeError)) throw error
    throw new Error('The document is damaged, or reading it takes too much memory.')
  }
}

function readPages(pdfium: Pdfium, bytes: Uint8Array): EngineResult {
  const document = openDocument(pdfium, bytes)
  if (!document) {
    throw new Error(
      pdfium.FPDF_GetLastError() === PASSWORD
        ? 'The document is protected by a password.'
        : 'The document is damaged or not a PDF.',
    )
  }
  const count = pdfium.FPDF_GetPageCount(document)
  if (count > MAX_PAGES) throw new Error(`The document has more than ${MAX_PAGES} pages.`)

  const format = { formatType: 'pdf', scannedPages: [] as number[], implausibleTextPages: [] as number[] }
  const looks: { number: number; hasVectorGraphics: boolean; imageCount: number }[] = []
  const pages: EnginePage[] = []
  const tables: EngineTable[] = []
  const processingWarnings: unknown[] = []
  const form = openFields(pdfium, document)
  const isTagged = Boolean(pdfium.FPDFCatalog_IsTagged(document))
  const hasTables = count <= MAX_PAGES_WITH_TABLES
  const pagesWithColumns: number[] = []
  const unreadPages: number[] = []
  if (!hasTables) {
    processingWarnings.push({ source: 'pdf', message: 'The document is too long for its tables to be listed.' })
  }
  for (let pageNumber = 1; pageNumber <= count; pageNumber += 1) {
    const { page, fields } = openPage(pdfium, form, { document, index: pageNumber - 1 })
    if (!page) {
      unreadPages.push(pageNumber)
      pages.push({ pageNumber, content: '' })
      continue
    }
    const { imageCount, paths, isScan } = lookAt(pdfium, page)
    // On a page that is shown turned, lines do stand upright.
    const isTurned = pdfium.FPDFPage_GetRotation(page) % 2 === 1
    const read = readWords(pdfium, { document, page, fields, isScan, isTurned, hasOrder: isTagged || !hasTables })
    const { pageText, pieces, content, isLaidOut, isReliable, asOnPage } = read
    pages.push({ pageNumber, content })
    if (hasTables) {
      const drawn = isTagged ? undefined : readDrawnTables(pdfium, { page, pageText, pieces })
      const found = drawn?.tables ?? readTables(pdfium, page, pageText)
      tables.push(...found.map((cells) => ({ cells: cells.map((row) => row.map(asOnPage)), pageNumber })))
      if (drawn?.areMissing && !isLaidOut) pagesWithColumns.push(pageNumber)
    }
    const hasVectorGraphics = paths >= DRAWING_PATHS
    if (imageCount || hasVectorGraphics) looks.push({ number: pageNumber, hasVectorGraphics, imageCount })
    if (isScan) format.scannedPages.push(pageNumber)
    if (!isReliable) format.implausibleTextPages.push(pageNumber)
    pdfium.FPDFText_ClosePage(pageText)
    pdfium.FPDF_ClosePage(page)
  }
  // Its list of pages may lead in a circle.
  if (count && unreadPages.length === count) throw new Error('The document is damaged: none of its pages can be read.')
  if (unreadPages.length) {
    processingWarnings.push({ source: 'pdf', message: `Pages that could not be read: ${ranges(unreadPages)}.` })
  }
  if (pagesWithColumns.length) {
    const message = `Texts in columns, as of a table without lines, are listed as running text: page ${ranges(pagesWithColumns)}. Use view=visual to see which belong together.`
    processingWarnings.push({ source: 'pdf', message })
  }
  const metadata = { ...describe(pdfium, document), pageCount: count, format, pages: { pages: looks } }
  return { content: pages.map((page) => page.content).join('\n\n'), pages, tables, processingWarnings, metadata }
}

interface PageToRead {
  document: Handle
  page: Handle
  fields: readonly Field[]
  isScan: boolean
  isTurned: boolean
  /** Whether its words are taken to stand in their order. */
  hasOrder: boolean
}

/** What a page says, and what makes the engine's words in its tables the same. */
function readWords(pdfium: Pdfium, { document, page, fields, isScan, isTurned, hasOrder }: PageToRead) {
  const filledIn = writeFields(pdfium, { document, page, fields })
  const wideLetter = isTurned ? undefined : addWideLetter(pdfium, document, page)
  const pageText = pdfium.FPDFText_LoadPage(page)
  const torn = isScan ? wrongSpaces(pdfium, pageText) : []
  const text = textOfPage(pdfium, pageText, { wideLetter, torn })
  const spelled = arabicSpelling(pdfium, pageText, text)
  const signed = signsOnPage(pdfium, pageText, text)
  const raised = raisedOnPage(pdfium, pageText, text)
  const show = (words: string) => signed(raised(spelled(words)))
  const pieces = fields.length || !hasOrder ? piecesOf(pdfium, pageText, torn) : []
  // One that was printed has its values as words like all others, but behind them.
  const isForm = fields.length > 0 || (!isScan && !RIGHT.test(text) && isJumbled(pieces))
  const asForm = isForm ? layOut(pieces, (words) => filledIn(show(inReadingOrder(words)))) : undefined
  const shown = show(text)
  const content = asForm || filledIn(shown)
  const asOnPage = (cell: string) => filledIn(inOrderOf(content, show(cell)))
  return { pageText, pieces, content, isLaidOut: Boolean(asForm), isReliable: !isImplausible(shown), asOnPage }
}

/** Numbers that follow each other are told by the first and the last. */
function ranges(numbers: readonly number[]): string {
  const all = new Set(numbers)
  const firsts = numbers.filter((number) => !all.has(number - 1))
  const lasts = numbers.filter((number) => !all.has(number + 1))
  return firsts.map((first, index) => (first === lasts[index] ? first : `${first}–${lasts[index]}`)).join(', ')
}

/** Whether a font seems to say something else than its signs show. */
export function isImplausible(text: string): boolean {
  if ((text.match(UNREADABLE)?.length ?? 0) > text.length / 20) return true
  // Other letters stand beside Latin ones in formulas, too.
  if (!FOREIGN.some((script) => script.test(text))) return false
  const words = text.match(/\p{L}{2,}/gu) ?? []
  const mixed = words.filter((word) => [LATIN, ...FOREIGN].filter((script) => script.test(word)).length > 1)
  return mixed.length > words.length / 5
}

/**
 * On a page of narrow columns, the engine takes every letter that was placed alone for an upright line, and the numbers
 * of tables fall apart. It does not when something is as wide as the page: here, one letter before all others.
 */
function addWideLetter(pdfium: Pdfium, document: Handle, page: Handle): Handle {
  const letter = pdfium.FPDFPageObj_NewTextObj(document, 'Helvetica', 4)
  withRoom(pdfium, 4, (room) => {
    pdfium.pdfium.setValue(room, 'M'.charCodeAt(0), 'i32')
    pdfium.FPDFText_SetCharcodes(letter, room, 1)
  })
  pdfium.FPDFPageObj_Transform(letter, 10_000, 0, 0, 1, -20_000, 0)
  pdfium.FPDFPage_InsertObjectAtIndex(page, letter, 0)
  return letter
}

function textOfPage(
  pdfium: Pdfium,
  pageText: Handle,
  { wideLetter, torn }: { wideLetter: Handle | undefined; torn: readonly number[] },
): string {
  const count = pdfium.FPDFText_CountChars(pageText)
  // On a page that stands on its head it is not the first.
  const isWide = (index: number) => pdfium.FPDFText_GetTextObject(pageText, index) === wideLetter
  let extra = wideLetter && count > 0 ? 0 : count
  while (extra < count && !isWide(extra)) extra += 1
  const leftOut = [-1, extra, ...torn, count].sort((one, other) => one - other)
  const text = leftOut
    .slice(1)
    .map((end, index) => textBetween(pdfium, pageText, leftOut[index]! + 1, end))
    .join('')
  // The engine joins a word that a line end divides, and marks where.
  return inReadingOrder(
    text
      .replace(/^\r\n|\r\n$/g, '')
      .replaceAll('\r\n', '\n')
      .replaceAll('\ufffe', '-\n'),
  )
}

function textBetween(pdfium: Pdfium, pageText: Handle, start: number, end: number): string {
  if (end <= start) return ''
  // Some characters take two places.
  return withRoom(pdfium, (end - start) * 4 + 2, (room) => {
    const places = pdfium.FPDFText_GetText(pageText, start, end - start, room)
    return utf16(pdfium, room, Math.max(0, places - 1) * 2)
  })
}

const ALEF_LAM = /([\u0622\u0623\u0625\u0627])(\u0644)/g
const ARABIC = /\p{Script=Arabic}+/gu

/**
 * Arabic has one sign for these two letters, which the engine turns around with the rest of the word. Answers what
 * corrects the words of this page.
 */
function arabicSpelling(pdfium: Pdfium, pageText: Handle, text: string): (text: string) => string {
  if (text.search(ALEF_LAM) < 0) return (text) => text
  const count = pdfium.FPDFText_CountChars(pageText)
  const letters = Array.from({ length: count }, (_, index) => pdfium.FPDFText_GetUnicode(pageText, index))
  const wrong = letters.map((code) => String.fromCharCode(code)).join('')
  const placeOf = (index: number) =>
    withRoom(pdfium, 16, (room) => {
      pdfium.FPDFText_GetCharOrigin(pageText, index, room, room + 8)
      return memoryOf(pdfium)
        .slice(room, room + 16)
        .join()
    })
  const right = wrong.replace(ALEF_LAM, (pair, alef, lam, index) =>
    placeOf(index) === placeOf(index + 1) ? lam + alef : pair,
  )
  const words = new Map(
    Array.from(wrong.matchAll(ARABIC), ({ 0: word, index }) => [word, right.slice(index, index + word.length)]),
  )
  return (text) => text.replace(ARABIC, (word) => words.get(word) ?? word)
}

/** Counts what text alone does not tell. */
function lookAt(pdfium: Pdfium, page: Handle): { imageCount: number; paths: number; isScan: boolean } {
  const area = pdfium.FPDF_GetPageWidthF(page) * pdfium.FPDF_GetPageHeightF(page)
  const found = { imageCount: 0, paths: 0, largest: 0, hasVisibleText: false }
  const count = (object: Handle, isNested: boolean) => {
    const type = pdfium.FPDFPageObj_GetType(object)
    if (type === PATH) found.paths += 1
    else if (type === IMAGE) {
      found.imageCount += 1
      // Inside of a form, sizes are its own.
      if (!isNested) found.largest = Math.max(found.largest, areaOf(pdfium, object))
    } else if (type === FORM && !isNested) {
      for (let index = 0; index < pdfium.FPDFFormObj_CountObjects(object); index += 1)
        count(pdfium.FPDFFormObj_GetObject(object, index), true)
    } else if (pdfium.FPDFTextObj_GetTextRenderMode(object) !== INVISIBLE) found.hasVisibleText = true
  }
  for (let index = 0; index < pdfium.FPDFPage_CountObjects(page); index += 1)
    count(pdfium.FPDFPage_GetObject(page, index), false)
  return { ...found, isScan: found.largest > area * SCAN_SHARE && !found.hasVisibleText }
}

function areaOf(pdfium: Pdfium, object: Handle): number {
  return withRoom(pdfium, 16, (room) => {
    if (!pdfium.FPDFPageObj_GetBounds(object, room, room + 4, room + 8, room + 12)) return 0
    const bounds = new DataView(memoryOf(pdfium).slice(room, room + 16).buffer)
    const [left, bottom, right, top] = [0, 4, 8, 12].map((at) => bounds.getFloat32(at, true))
    return (right! - left!) * (top! - bottom!)
  })
}

function describe(pdfium: Pdfium, document: Handle): EngineMetadata {
  const names = ['Title', 'Author', 'Subject', 'Keywords', 'Creator', 'Producer', 'CreationDate', 'ModDate']
  const entries = names.map((name) => [
    name[0]!.toLowerCase() + name.slice(1),
    readText(pdfium, (room, size) => pdfium.FPDF_GetMetaText(document, name, room, size)),
  ])
  return Object.fromEntries(entries.filter(([, text]) => text))
}
