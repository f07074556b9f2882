import { readFile } from 'node:fs/promises'
import type { EngineMetadata, EnginePage, EngineResult } from './engine-result.ts'
import { restoreSigns, spellOut } from './letter-markup.ts'
import { checkUnpackedSize, closeArchive, openArchive } from './office-archive.ts'
import type { Parts } from './office-markup.ts'
import { closeGaps } from './sheet-gaps.ts'
import { nameSlidesInOrder } from './slide-order.ts'
import { readFormulas } from './workbook-formulas.ts'

const MAX_TABLE_CELLS = 1_000_000

type Kind = 'doc' | 'xls' | 'ppt'

/** How the engine calls each kind of document: as an archive, and as it was before there were archives. */
const MEDIA_TYPES: Readonly<Record<Kind, readonly [archive: string, binary: string]>> = {
  doc: ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'application/msword'],
  xls: ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'application/vnd.ms-excel'],
  ppt: ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'application/vnd.ms-powerpoint'],
}

/** What the engine misreads in each kind of document is written in another way. */
const PREPARE: Readonly<Record<Kind, (parts: Parts) => Parts>> = {
  doc: spellOut,
  xls: closeGaps,
  ppt: nameSlidesInOrder,
}

/** Without pictures, without documents inside of documents, and without leaving anything behind. */
const OPTIONS = {
  use_cache: false,
  disable_ocr: true,
  enable_quality_processing: false,
  pages: { extract_pages: true, insert_page_markers: false },
  images: { extract_images: false },
}

/** The parts of the engine's answer that are used here. */
interface Answer {
  content: string
  pages?: { pageNumber: number; content: string }[]
  tables?: { cells: string[][]; pageNumber?: number }[]
  processingWarnings?: unknown[]
  metadata: { [name: string]: unknown; sheetNames?: string[]; pages?: { boundaries?: Boundary[] } }
}

interface Boundary {
  pageNumber: number
  byteStart: number
  byteEnd: number
}

export async function readOffice(bytes: Uint8Array, extension: string): Promise<EngineResult> {
  const kind = extension.slice(0, 3) as Kind
  // What is inside counts: many files are older or newer than their names.
  const isArchive = looksPacked(bytes)
  if (!isArchive && isProtected(bytes, extension)) throw new Error('The document is protected by a password.')
  const parts = isArchive ? openArchive(bytes) : undefined
  const engine = await startEngine()
  const mediaType = MEDIA_TYPES[kind][isArchive ? 0 : 1]
  const answer: Answer = await engine.extractBytes(
    parts ? closeArchive(PREPARE[kind](parts)) : bytes,
    mediaType,
    OPTIONS,
  )

  const { tables = [], processingWarnings = [] } = answer
  const cells = tables.reduce((sum, table) => sum + table.cells.reduce((all, row) => all + row.length, 0), 0)
  if (cells > MAX_TABLE_CELLS) throw new Error(`The tables of the document have more than ${MAX_TABLE_CELLS} cells.`)
  const metadata = describe(answer)
  if (kind === 'xls' && parts) {
    const formulas = Object.entries(readFormulas(parts))
    metadata.additional = Object.fromEntries(formulas.map(([sheet, text]) => [`formulas_${sheet}`, text]))
  }
  const pages = kind === 'xls' ? sheetsOf(answer) : slidesOf(answer)
  return {
    content: restoreSigns(answer.content),
    pages,
    tables: tables.map((table) => ({ ...table, cells: table.cells.map((row) => row.map(restoreSigns)) })),
    processingWarnings,
    metadata,
  }
}

/** Fails for a document that an office program should not unpack either. */
export function checkOfficeSize(bytes: Uint8Array): void {
  if (looksPacked(bytes)) checkUnpackedSize(bytes)
}

function looksPacked(bytes: Uint8Array): boolean {
  return bytes[0] === 0x50 && bytes[1] === 0x4b
}

/** The engine knows it only of old workbooks, and takes the others for damaged. */
function isProtected(bytes: Uint8Array, extension: string): boolean {
  // An archive lies under this name in the container that hides it.
  if (extension.endsWith('x'))
    return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).includes('EncryptedPackage', 0, 'utf16le')
  for (let sector = 0; extension === 'doc' && sector < bytes.length; sector += 512) {
    if (bytes[sector] === 0xec && bytes[sector + 1] === 0xa5) return Boolean(bytes[sector + 11]! & 1)
  }
  return false
}

/** The engine's module fetches its own program, which Node does with no file. */
async function startEngine(): Promise<{
  extractBytes(bytes: Uint8Array, type: string, options: object): Promise<any>
}> {
  const { fetch } = globalThis
  globalThis.fetch = async (address) =>
    new Response(await readFile(address as URL), { headers: { 'content-type': 'application/wasm' } })
  try {
    return await import('@kreuzberg/wasm/dist/pkg/kreuzberg_wasm.js')
  } finally {
    globalThis.fetch = fetch
  }
}

/** A sheet is its table. One without cells has none. */
function sheetsOf({ tables = [], metadata: { sheetNames = [] } }: Answer): EnginePage[] {
  return sheetNames.map((sheetName, index) => {
    const rows = tables.find(({ pageNumber }) => pageNumber === index + 1)?.cells ?? []
    return { pageNumber: index + 1, sheetName, content: rows.map((row) => row.join('\t')).join('\n') }
  })
}

/** What the speaker says follows each slide in the whole text alone. */
function slidesOf({ content, pages = [], metadata }: Answer): EnginePage[] {
  const whole = Buffer.from(content)
  return pages.map((page) => {
    const place = metadata.pages?.boundaries?.find(({ pageNumber }) => pageNumber === page.pageNumber)
    const slide = place ? whole.subarray(place.byteStart, place.byteEnd).toString() : ''
    const [, speakerNotes] = /^\s*Notes:\n(.*\S)/s.exec(slide.slice(page.content.length)) ?? []
    return { pageNumber: page.pageNumber, content: page.content, speakerNotes }
  })
}

/** What is known of the document, without places in the whole text, of which the agent only ever sees a piece. */
function describe({ metadata: { pages: _, ...metadata } }: Answer): EngineMetadata {
  return JSON.parse(JSON.stringify(metadata, (_name, value) => value ?? undefined))
}
