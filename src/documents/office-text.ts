import { checkUnpackedSize, openArchive } from './office/archive.ts'
import { CompoundFile } from './office/compound-file.ts'
import type { EngineMetadata, EngineResult } from './office/engine-result.ts'
import { openLockedArchive } from './office/excel-password.ts'
import { readLetter } from './office/letter.ts'
import { readOldLetter } from './office/old-letter.ts'
import { readOldSlides } from './office/old-slides.ts'
import { readOldWorkbook } from './office/old-workbook.ts'
import type { Parts } from './office/parts.ts'
import { mainPart } from './office/parts.ts'
import { readSlides } from './office/slides.ts'
import type { Summary } from './office/summary.ts'
import { oldSummaryOf, summaryOf } from './office/summary.ts'
import type { Sheet } from './office/workbook.ts'
import { readWorkbook } from './office/workbook.ts'

type Kind = 'doc' | 'xls' | 'ppt'

/** Its kind is that of what is inside. */
export interface OfficeContent extends EngineResult {
  kind: Kind
}

/** What is inside counts: many files are older, newer or of another kind than their names say. */
export function readOffice(bytes: Uint8Array, extension: string): OfficeContent {
  return openOffice(bytes, extension)()
}

/** Fails for what is no document, or a locked one, and for what would fill the memory of an office program, too. */
export function checkOffice(bytes: Uint8Array, extension: string): void {
  if (looksPacked(bytes)) checkUnpackedSize(bytes)
  const read = openOffice(bytes, extension)
  // Of the old ones, an office program knows more than can be read here.
  if (looksPacked(bytes)) read()
}

/** Answers what reads it. */
function openOffice(bytes: Uint8Array, extension: string): () => OfficeContent {
  const named = extension.slice(0, 3) as Kind
  if (looksPacked(bytes)) {
    const parts = openArchive(bytes)
    const kind = kindOfParts(parts, named)
    return () => readPacked(parts, kind, summaryOf(parts))
  }
  if (!CompoundFile.is(bytes)) return openBare(bytes, named)
  const file = new CompoundFile(bytes)
  // An archive lies under this name in the container that hides it.
  if (file.stream('EncryptedPackage')) {
    const archive = openLockedArchive(file)
    if (!archive) throw new Error('The document is protected by a password.')
    return openOffice(archive, extension)
  }
  const kind = kindOfStreams(file, named)
  return () => readOld(file, kind, oldSummaryOf(file))
}

function looksPacked(bytes: Uint8Array): boolean {
  return bytes[0] === 0x50 && bytes[1] === 0x4b
}

const FOLDERS: Record<Kind, string> = { doc: 'word', xls: 'xl', ppt: 'ppt' }

function kindOfParts(parts: Parts, named: Kind): Kind {
  const folders = new Set(Object.keys(parts).map((name) => name.split(/[\\/]/)[0]!.toLowerCase()))
  const kinds = (Object.keys(FOLDERS) as Kind[]).filter((kind) => folders.has(FOLDERS[kind]))
  // Few programs call the folder by another name than all others do.
  const kind = kinds.includes(named) || (!kinds.length && mainPart(parts, '')) ? named : kinds[0]
  if (!kind) throw new Error('The file is an archive of another kind, without a Word, Excel or PowerPoint document.')
  return kind
}

function readPacked(parts: Parts, kind: Kind, metadata: Summary): OfficeContent {
  if (kind === 'xls') return ofSheets(readWorkbook(parts), metadata)
  return found(kind, kind === 'ppt' ? readSlides(parts) : readLetter(parts), metadata)
}

const STREAMS: Record<Kind, string[]> = {
  doc: ['WordDocument'],
  xls: ['Workbook', 'Book', 'WORKBOOK', 'BOOK'],
  ppt: ['PowerPoint Document', 'PP40'],
}

function kindOfStreams(file: CompoundFile, named: Kind): Kind {
  const kinds = (Object.keys(STREAMS) as Kind[]).filter((kind) => file.stream(...STREAMS[kind]))
  const kind = kinds.includes(named) ? named : kinds[0]
  if (!kind) throw new Error(`${FAILED[named]}: this is no document of that kind.`)
  return kind
}

function readOld(file: CompoundFile, kind: Kind, metadata: Summary): OfficeContent {
  if (kind === 'xls') return ofSheets(readOldWorkbook(file), metadata)
  return found(kind, kind === 'ppt' ? { pages: readOldSlides(file) } : readOldLetter(file), metadata)
}

const FAILED: Record<Kind, string> = {
  doc: 'Failed to parse DOC',
  xls: 'Failed to parse XLS',
  ppt: 'Failed to open PPT',
}

/** The oldest workbooks have no container. */
function openBare(bytes: Uint8Array, named: Kind): () => OfficeContent {
  const isWorkbook = bytes[0] === 0x09 && [0x00, 0x02, 0x04, 0x08].includes(bytes[1]!)
  if (isWorkbook) return () => ofSheets(readOldWorkbook(bytes), {})
  throw new Error(`${FAILED[named]}: ${whatElse(bytes)}`)
}

function whatElse(bytes: Uint8Array): string {
  if (!bytes.length) return 'the file is empty.'
  // Many programs export lists and letters as web pages or plain text under these names.
  const isText = !bytes.subarray(0, 4096).includes(0) || (bytes[0] === 0xff && bytes[1] === 0xfe)
  return isText
    ? 'the file holds text, such as a web page or a list, whatever its name says. Read it as a text file.'
    : 'this is no document of that kind.'
}

function ofSheets(sheets: Sheet[], metadata: EngineMetadata): OfficeContent {
  const formulas = sheets
    .filter((sheet) => sheet.formulas)
    .map((sheet) => [`formulas_${sheet.sheetName}`, sheet.formulas])
  const tables = sheets.filter(({ cells }) => cells.length).map(({ cells, pageNumber }) => ({ cells, pageNumber }))
  return found('xls', { pages: sheets, tables }, { ...metadata, additional: Object.fromEntries(formulas) })
}

function found(kind: Kind, parts: Partial<EngineResult>, metadata: EngineMetadata): OfficeContent {
  return { kind, content: '', tables: [], processingWarnings: [], ...parts, metadata }
}
