/*
 * Turns an engine result into units of text with a location, a list of warnings and a shortened
 * metadata string. Pages or the whole text come first, then tables, then the formulas of a
 * spreadsheet, and all of them go through one Units object, which splits long texts and keeps
 * count of the bytes. Metadata is turned into text last, because the formulas have to be out of it
 * by then.
 */
import type { DocumentContent, DocumentUnit, VisualReason } from './document-content.ts'
import { DOCUMENT_RESULT_BYTES } from './document-content.ts'
import type { EngineMetadata, EnginePage, EngineResult, EngineTable } from './office/engine-result.ts'

const UNIT_CHARACTERS = 12_000
const TABLE_ROWS = 100
const METADATA_CHARACTERS = 8_000
const SPARSE_CHARACTERS = 80
const FORMULAS = 'formulas_'

/** Divides what the engine has found into pieces that can be cited, and says what they leave out. */
export function normalizeDocument(result: EngineResult, extension: string): DocumentContent {
  // A copy, because takeFormulas deletes entries from it and the caller's result should stay
  // whole.
  const metadata = structuredClone(result.metadata)
  const warnings = result.processingWarnings.map((warning) => JSON.stringify(warning))
  const units = new Units()
  const isWord = extension.startsWith('doc')
  const isSheet = extension.startsWith('xls')

  // Word documents are taken as one text even if the engine reports pages, as are results without
  // pages.
  if (result.pages?.length && !isWord) for (const page of result.pages) addPage(units, page, { extension, metadata })
  else units.add('document text', result.content)
  for (const [index, table] of result.tables.entries()) addTable(units, table, { extension, number: index + 1 })

  // Tables count as text here. Formulas don't, since they are added further down: a workbook with
  // nothing but formulas still gets this warning.
  if (!units.all.some(({ text }) => text.trim())) warnings.push(NO_TEXT)
  if (isSheet) {
    warnings.push(SPREADSHEET)
    takeFormulas(units, metadata)
  }
  if (isWord) warnings.push(WORD)
  warnings.push(VISUAL)
  const metadataText = JSON.stringify(metadata)
  if (metadataText.length > METADATA_CHARACTERS) warnings.push(METADATA_TRUNCATED)

  const content = {
    units: units.all,
    warnings,
    metadata: metadataText.slice(0, METADATA_CHARACTERS),
    extractionComplete: !result.processingWarnings.length,
  }
  // Measured again on the finished JSON, which is larger than the texts alone: quotes, escapes,
  // locations and warnings count too.
  if (Buffer.byteLength(JSON.stringify(content)) > DOCUMENT_RESULT_BYTES) {
    throw new Error('DOCUMENT_OUTPUT_LIMIT: extracted result exceeds 32 MiB')
  }
  return content
}

const NO_TEXT = 'NO_EXTRACTABLE_TEXT: scanned/blank content requires visual inspection; OCR is disabled'
const SPREADSHEET =
  'SPREADSHEET_LIMIT: extracted row numbers are not guaranteed cell addresses; formulas are not recalculated and cached values may be stale. Xberg 1.3.10 formula addresses are known to be unreliable and are withheld.'
const WORD = 'WORD_LOCATION: cite text segments/tables; physical page numbers require rendered preview'
const VISUAL =
  'VISUAL_CONTENT_UNREAD: empty text does not prove a blank page; text extraction does not inspect product appearance, scans or charts; use view=visual for model OCR and inspection, including mixed pages with extractable text'
const METADATA_TRUNCATED = 'METADATA_TRUNCATED: only the first 8000 characters of metadata are included'

class Units {
  readonly all: DocumentUnit[] = []
  #bytes = 0

  /** One unit, or as many as a long text needs. */
  add(location: string, text: string, page: Pick<DocumentUnit, 'pageNumber' | 'visualReasons'> = {}): void {
    // Counts UTF-8 bytes over all calls, while the split below goes by string length. The total is
    // checked before anything of this text is stored.
    this.#bytes += Buffer.byteLength(text)
    if (this.#bytes > DOCUMENT_RESULT_BYTES) {
      throw new Error('DOCUMENT_OUTPUT_LIMIT: extracted content exceeds 32 MiB')
    }
    if (text.length <= UNIT_CHARACTERS) {
      this.all.push({ location, text, ...page })
      return
    }
    // Ranges count from 1 and include both ends: the slice that starts at 12000 is called
    // 12001–24000. The page hints are repeated on every slice.
    for (let start = 0; start < text.length; start += UNIT_CHARACTERS) {
      const slice = text.slice(start, start + UNIT_CHARACTERS)
      const range = `characters ${start + 1}–${start + slice.length}`
      this.all.push({ location: `${location}, ${range}`, text: slice, ...page })
    }
  }
}

function addPage(
  units: Units,
  page: EnginePage,
  { extension, metadata }: { extension: string; metadata: EngineMetadata },
): void {
  const { pageNumber, content, sheetName, speakerNotes } = page
  const kind = extension === 'pdf' ? 'page' : extension.startsWith('ppt') ? 'slide' : 'sheet'
  // A sheet without a name goes by its page number.
  const location = `${kind} ${(kind === 'sheet' && sheetName) || pageNumber}`
  // Only PDF pages carry a page number and visual reasons; slides and sheets are known by their
  // location.
  const hints = kind === 'page' ? { pageNumber, visualReasons: visualReasons(page, metadata) } : {}
  units.add(location, content, hints)
  if (speakerNotes) units.add(`${location}, speaker notes`, speakerNotes)
}

function visualReasons({ pageNumber, content, imageIndices }: EnginePage, metadata: EngineMetadata): VisualReason[] {
  const { scannedPages, fabricatedTextPages, implausibleTextPages } = metadata.format ?? {}
  // Looked up by page number, not by position in the list, so a list with gaps still gives the
  // right page.
  const looks = metadata.pages?.pages?.find(({ number }) => number === pageNumber)
  const characters = content.replace(/\s/g, '').length
  // The Record type makes the compiler ask for an answer to each VisualReason. White space doesn't
  // count: a page with none but that is no_text, one with 1 to 79 other characters is sparse_text.
  const found: Record<VisualReason, boolean | undefined> = {
    no_text: !characters,
    sparse_text: characters > 0 && characters < SPARSE_CHARACTERS,
    scan: scannedPages?.includes(pageNumber),
    unreliable_text: fabricatedTextPages?.includes(pageNumber) || implausibleTextPages?.includes(pageNumber),
    vector_graphics: looks?.hasVectorGraphics,
    images: Boolean(looks?.imageCount || imageIndices?.length),
  }
  return (Object.keys(found) as VisualReason[]).filter((reason) => found[reason])
}

function addTable(
  units: Units,
  { cells, pageNumber }: EngineTable,
  { extension, number }: { extension: string; number: number },
): void {
  const place = extension === 'pdf' && pageNumber ? `table ${number}, page ${pageNumber}` : `table ${number}`
  // One JSON array per line, so a line break inside a cell can't be taken for a new row. If 100
  // rows exceed 12,000 characters, Units splits them again and adds a character range to the row
  // range. A table without rows adds nothing.
  for (let start = 0; start < cells.length; start += TABLE_ROWS) {
    const rows = cells.slice(start, start + TABLE_ROWS)
    const text = rows.map((row) => JSON.stringify(row)).join('\n')
    units.add(`${place}, extracted rows ${start + 1}–${start + rows.length}`, text)
  }
}

/** Takes them out of the metadata, and their cell addresses out of them. */
function takeFormulas(units: Units, { additional = {} }: EngineMetadata): void {
  // Object.entries has made its list before the loop starts, so deleting on the way skips nothing.
  for (const [name, formulas] of Object.entries(additional)) {
    if (!name.startsWith(FORMULAS)) continue
    delete additional[name]
    const place = `sheet ${name.slice(FORMULAS.length)}, formula expressions (cell addresses unavailable)`
    // With the m flag, ^ matches at each line: "A1=SUM(B1:B2)" becomes "SUM(B1:B2)", and
    // references inside a formula stay.
    units.add(place, String(formulas).replace(/^[A-Z]+\d+=/gm, ''))
  }
}
