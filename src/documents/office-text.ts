import { checkUnpackedSize, openArchive } from './office/archive.ts'
import { CompoundFile } from './office/compound-file.ts'
import type { EngineMetadata, EngineResult } from './office/engine-result.ts'
import { openLockedArchive } from './office/excel-password.ts'
import { readLetter } from './office/letter.ts'
import { readOldLetter } from './office/old-letter.ts'
import { readOldSlides } from './office/old-slides.ts'
import { readOldWorkbook } from './office/old-workbook.ts'
import type { Parts } from './office/parts.ts'
import { readSlides } from './office/slides.ts'
import type { Summary } from './office/summary.ts'
import { oldSummaryOf, summaryOf } from './office/summary.ts'
import type { Sheet } from './office/workbook.ts'
import { readWorkbook } from './office/workbook.ts'

/** What is inside counts: many files are older or newer than their names. */
export function readOffice(bytes: Uint8Array, extension: string): EngineResult {
  const kind = extension.slice(0, 3)
  if (looksPacked(bytes)) {
    const parts = openArchive(bytes)
    return readPacked(parts, kind, summaryOf(parts))
  }
  if (!CompoundFile.is(bytes)) return readBare(bytes, kind)
  const file = new CompoundFile(bytes)
  // An archive lies under this name in the container that hides it.
  if (file.stream('EncryptedPackage')) {
    const archive = kind === 'xls' && openLockedArchive(file)
    if (!archive) throw new Error('The document is protected by a password.')
    return readOffice(archive, extension)
  }
  return readOld(file, kind, oldSummaryOf(file))
}

/** Fails for a document that an office program should not unpack either. */
export function checkOfficeSize(bytes: Uint8Array): void {
  if (looksPacked(bytes)) checkUnpackedSize(bytes)
}

function looksPacked(bytes: Uint8Array): boolean {
  return bytes[0] === 0x50 && bytes[1] === 0x4b
}

function readPacked(parts: Parts, kind: string, metadata: Summary): EngineResult {
  if (kind === 'xls') return ofSheets(readWorkbook(parts), metadata)
  return found(kind === 'ppt' ? readSlides(parts) : readLetter(parts), metadata)
}

function readOld(file: CompoundFile, kind: string, metadata: Summary): EngineResult {
  if (kind === 'xls') return ofSheets(readOldWorkbook(file), metadata)
  return found(kind === 'ppt' ? { pages: readOldSlides(file) } : readOldLetter(file), metadata)
}

/** The oldest workbooks have no container. */
function readBare(bytes: Uint8Array, kind: string): EngineResult {
  const isWorkbook = bytes[0] === 0x09 && [0x00, 0x02, 0x04, 0x08].includes(bytes[1]!)
  if (kind === 'xls' && isWorkbook) return ofSheets(readOldWorkbook(bytes), {})
  const failed = { doc: 'Failed to parse DOC', xls: 'Failed to parse XLS', ppt: 'Failed to open PPT' }[kind]
  throw new Error(`${failed}: this is no document of that kind.`)
}

function ofSheets(sheets: Sheet[], metadata: EngineMetadata): EngineResult {
  const formulas = sheets
    .filter((sheet) => sheet.formulas)
    .map((sheet) => [`formulas_${sheet.sheetName}`, sheet.formulas])
  const tables = sheets.filter(({ cells }) => cells.length).map(({ cells, pageNumber }) => ({ cells, pageNumber }))
  return found({ pages: sheets, tables }, { ...metadata, additional: Object.fromEntries(formulas) })
}

function found(parts: Partial<EngineResult>, metadata: EngineMetadata): EngineResult {
  return { content: '', tables: [], processingWarnings: [], ...parts, metadata }
}
