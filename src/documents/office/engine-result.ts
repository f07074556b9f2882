/** What an engine has found in a document. */
export interface EngineResult {
  /** All of the text. */
  content: string
  pages?: EnginePage[]
  tables: EngineTable[]
  processingWarnings: unknown[]
  metadata: EngineMetadata
}

/** A page, a slide or a sheet. */
export interface EnginePage {
  pageNumber: number
  content: string
  sheetName?: string
  speakerNotes?: string
  imageIndices?: number[]
}

export interface EngineTable {
  cells: string[][]
  pageNumber?: number
}

export interface EngineMetadata {
  [name: string]: unknown
  format?: {
    formatType?: string
    scannedPages?: number[]
    fabricatedTextPages?: number[]
    implausibleTextPages?: number[]
  }
  /** Only of pages that have something to tell. */
  pages?: { pages?: { number: number; hasVectorGraphics?: boolean; imageCount?: number }[] }
  /** The formulas of a sheet stand under "formulas_" and its name. */
  additional?: Record<string, unknown>
}
