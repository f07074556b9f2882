import type * as Pdfjs from 'pdfjs-dist'

export interface PdfRenderRequest {
  /** From 1 on, both included. */
  start: number
  end: number
  /** Pixels of the longer side. */
  maxDimension: number
}

export interface PdfRenderResult {
  totalPages: number
  pages: RenderedPage[]
}

export interface RenderedPage {
  number: number
  /** A PNG in base64; nothing when the page could not be drawn. */
  image?: string
  warnings: string[]
}

/** Draws pages of "/document.pdf". Runs inside of the page that has the library, and sees nothing but its arguments. */
export async function readPdfPages(
  library: typeof Pdfjs,
  { start, end, maxDimension }: PdfRenderRequest,
): Promise<PdfRenderResult> {
  // One answer can't hold everything.
  const piece = 16 * 1024 * 1024
  const read = async (from: number, to: number) => {
    const bytes = new Uint8Array(to - from)
    let filled = 0
    let size = to
    while (from + filled < Math.min(to, size)) {
      const last = Math.min(to, from + filled + piece) - 1
      const answer = await fetch('/document.pdf', { headers: { range: `bytes=${from + filled}-${last}` } })
      if (!answer.ok) throw new Error(`the document could not be read (${answer.status})`)
      const part = new Uint8Array(await answer.arrayBuffer())
      bytes.set(part, filled)
      filled += part.length
      size = Number(answer.headers.get('content-range')?.split('/')[1])
      if (!part.length && size) throw new Error('the document has become shorter')
    }
    return { bytes: bytes.subarray(0, filled), size }
  }
  const draw = async (page: Pdfjs.PDFPageProxy) => {
    const { width, height } = page.getViewport({ scale: 1 })
    const viewport = page.getViewport({ scale: maxDimension / Math.max(width, height) })
    const canvas = document.createElement('canvas')
    try {
      // The longer side comes out of a division, and may lack a trifle.
      canvas.width = Math.max(1, Math.floor(viewport.width + 0.001))
      canvas.height = Math.max(1, Math.floor(viewport.height + 0.001))
      await page.render({ canvas, viewport, background: 'rgb(255,255,255)' }).promise
      return canvas.toDataURL('image/png').split(',')[1]
    } finally {
      canvas.width = 0
      canvas.height = 0
      page.cleanup()
    }
  }

  library.GlobalWorkerOptions.workerSrc = '/build/pdf.worker.min.mjs'
  const { bytes, size } = await read(0, 65_536)
  // Only the parts that the pages need are fetched.
  const range = new library.PDFDataRangeTransport(size, bytes)
  const loading = library.getDocument({
    range,
    disableAutoFetch: true,
    disableStream: true,
    cMapUrl: '/cmaps/',
    cMapPacked: true,
    standardFontDataUrl: '/standard_fonts/',
    wasmUrl: '/wasm/',
    enableXfa: false,
    stopAtErrors: true,
    canvasMaxAreaInBytes: 16_777_216,
  })
  // The library would wait for ever for what can't be read.
  const { promise: unreadable, reject } = Promise.withResolvers<never>()
  range.requestDataRange = (from, to) => {
    read(from, to).then((part) => range.onDataRange(from, part.bytes), reject)
  }
  const drawAll = async () => {
    const pdf = await loading.promise
    const totalPages = pdf.numPages
    if (start > totalPages) throw new Error(`DOCUMENT_RANGE: PDF has ${totalPages} pages`)
    const pages: RenderedPage[] = []
    for (let number = start; number <= Math.min(end, totalPages); number += 1) {
      try {
        pages.push({ number, image: await draw(await pdf.getPage(number)), warnings: [] })
      } catch (error) {
        pages.push({ number, warnings: [`PAGE_RENDER_FAILED: ${(error as Error).message}`] })
      }
    }
    return { totalPages, pages }
  }
  try {
    return await Promise.race([drawAll(), unreadable])
  } catch (error) {
    const { name } = error as Error
    if (name === 'PasswordException') throw new Error('PDF_ENCRYPTED: password-protected PDFs are not supported')
    if (name === 'InvalidPDFException') throw new Error('PDF_INVALID: document is corrupt or not a PDF')
    throw error
  } finally {
    await loading.destroy()
  }
}
