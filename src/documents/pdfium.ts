import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { setFlagsFromString } from 'node:v8'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { init } from '@embedpdf/pdfium'

export type Pdfium = WrappedPdfiumModule

/** In pieces of 64 KiB, 512 MiB: maps need hundreds, and a drawing that contains itself takes all that it can get. */
const MOST_MEMORY = 8192

/** Handles of the engine: addresses in its memory, 0 for nothing. */
export type Handle = number

export async function startPdfium(): Promise<Pdfium> {
  setFlagsFromString(`--wasm-max-mem-pages=${MOST_MEMORY}`)
  const program = createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm')
  // Its own guess is the path of the script, and it aborts over letters there that Latin-1 lacks.
  const pdfium = await init({ wasmBinary: await readFile(program), thisProgram: 'pdfium' })
  pdfium.PDFiumExt_Init()
  // For each letter there are several calls, and the package's own checks of them take longer than the engine.
  const ofLetters = Object.entries(pdfium.pdfium.wasmExports).filter(([name]) => name.startsWith('FPDFText_'))
  Object.assign(pdfium, Object.fromEntries(ofLetters))
  return pdfium
}

/** The engine's memory as it is now: it moves when it grows. */
export function memoryOf({ pdfium }: Pdfium): Uint8Array {
  return (pdfium as unknown as { HEAPU8: Uint8Array }).HEAPU8
}

/** Runs `work` with room in the engine's memory. */
export function withRoom<T>({ pdfium }: Pdfium, size: number, work: (room: Handle) => T): T {
  const room = pdfium.wasmExports.malloc(size)
  try {
    return work(room)
  } finally {
    pdfium.wasmExports.free(room)
  }
}

/** What one of the engine's functions writes as UTF-16. Each answers how many bytes it needs, with a zero at the end. */
export function readText(pdfium: Pdfium, write: (room: Handle, size: number) => number): string {
  const size = write(0, 0)
  if (size <= 2) return ''
  return withRoom(pdfium, size, (room) => {
    write(room, size)
    return utf16(pdfium, room, size - 2)
  })
}

export function utf16(pdfium: Pdfium, room: Handle, bytes: number): string {
  return Buffer.from(memoryOf(pdfium).subarray(room, room + bytes)).toString('utf16le')
}

/** Lets the engine read a document where it lies, instead of copying it into its own memory. */
export function openDocument(pdfium: Pdfium, bytes: Uint8Array): Handle {
  const { addFunction, setValue, wasmExports } = pdfium.pdfium
  const readBlock = (_source: Handle, position: number, room: Handle, size: number) => {
    const from = position >>> 0
    const to = from + (size >>> 0)
    if (to > bytes.length) return 0
    memoryOf(pdfium).set(bytes.subarray(from, to), room >>> 0)
    return 1
  }
  // The engine keeps the address of this record for as long as the document is open.
  const access = wasmExports.malloc(12)
  setValue(access, bytes.length, 'i32')
  setValue(access + 4, addFunction(readBlock, 'iiiii'), 'i32')
  setValue(access + 8, 0, 'i32')
  return pdfium.FPDF_LoadCustomDocument(access, '')
}
