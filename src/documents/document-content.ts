/** What becomes of a document on its way to an agent, and how large it may be. */
export const DOCUMENT_EXTENSIONS: readonly string[] = ['pdf', 'doc', 'docx', 'xls', 'xlsx', 'ppt', 'pptx']
export const DOCUMENT_MAX_BYTES = 500 * 1024 * 1024
/** For the extracted text, and for everything that is told of it. */
export const DOCUMENT_RESULT_BYTES = 32 * 1024 * 1024
export const DOCUMENT_TIMEOUT_MS = 60_000

/** A piece of the text, with a place that can be cited. */
export interface DocumentUnit {
  location: string
  text: string
  /** These two only of a page of a PDF. */
  pageNumber?: number
  visualReasons?: VisualReason[]
}

/** Why a page should be looked at, too. */
export type VisualReason = 'no_text' | 'sparse_text' | 'scan' | 'unreliable_text' | 'vector_graphics' | 'images'

export interface DocumentContent {
  units: DocumentUnit[]
  warnings: string[]
  /** JSON, perhaps cut. */
  metadata: string
  /** Whether the engine had nothing to complain about. */
  extractionComplete: boolean
}
