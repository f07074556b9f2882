/*
 * Checks a request, opens a window with a session of its own, and runs readPdfPages inside it as
 * script text. That script fetches the document and the library over an https origin that exists
 * only here, where each request is answered from memory, disk or the given document. The result
 * races against timeout, abort and loss of the page. Whatever was opened is put into one Releases,
 * which is emptied before the call settles, whether it succeeds or fails.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { Readable } from 'node:stream'
import type { Page } from 'desktop-webview'
import { app, createWindow, session } from 'desktop-webview'
import { Releases } from '../common/releases.ts'
import type { DocumentBytes } from './document-bytes.ts'
import { piecesOf } from './document-bytes.ts'
import { PDF_LIBRARY_PATH, pdfAssetPath, pdfAssetType } from './pdf-assets.ts'
import type { PdfRenderRequest, PdfRenderResult } from './pdf-page.ts'
import { readPdfPages } from './pdf-page.ts'

/**
 * Names under .invalid are reserved and never resolve, so only the session's own handler can
 * answer for this one.
 */
const ORIGIN = 'https://pdf-reader.invalid'
const TIMEOUT_MS = 55_000
const MAX_WARNINGS = 10
const MAX_WARNING = 500

/**
 * Everything starts out forbidden. The library still needs its own scripts, WebAssembly, a worker,
 * and fetches from the same origin for the parts of the document.
 */
const PDF_READER_CSP = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self' blob:",
  "connect-src 'self'",
  "font-src 'self' blob:",
  'img-src data: blob:',
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

/**
 * Draws a few pages of a PDF. Foreign documents meet the library in a hidden page of its own, which reaches nothing
 * but the document, and which is gone afterwards.
 */
export async function renderPdf(
  document: DocumentBytes,
  request: PdfRenderRequest,
  signal: AbortSignal,
): Promise<PdfRenderResult> {
  const { start, end, maxDimension } = request
  // Both ends count, so pages 1 to 5 pass with a difference of 4. NaN and fractions fail as unsafe
  // integers.
  const isValid =
    [start, end, maxDimension].every(Number.isSafeInteger) &&
    start >= 1 &&
    end >= start &&
    end - start < 5 &&
    maxDimension >= 1 &&
    maxDimension <= 2048
  if (!isValid) throw new Error('DOCUMENT_RANGE: render 1–5 pages at up to 2048 pixels')
  const limit = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)])
  // A signal that is already aborted fires no event, and endOf would wait for one in vain.
  limit.throwIfAborted()
  if (!app.isReady()) throw new Error('PDF_RENDER_UNAVAILABLE: page rendering requires the desktop host')

  const releases = new Releases('PDF page renderer')
  try {
    const page = openReader(document, releases)
    const warnings = collectWarnings(page)
    // endOf comes first, so that its listeners are in place before the page begins to load.
    const result = await Promise.race([endOf(page, limit, releases), readPages(page, request)])
    // A console message does not say which page it belongs to, so each page gets them all.
    for (const one of result.pages) one.warnings.push(...warnings)
    return result
  } finally {
    await releases.all()
  }
}

function openReader(document: DocumentBytes, releases: Releases): Page {
  // A fresh name for each call keeps calls that run at once from sharing storage or handlers.
  const partition = `desktop-pdf-${randomUUID()}`
  const storage = session(partition)
  releases.add(() => storage.clearStorage())
  releases.add(storage.decidePermissions(() => false))
  // The slash at the end counts: without it, a longer host name that begins alike would pass.
  releases.add(storage.allowRequests(({ url }) => url.startsWith(`${ORIGIN}/`)))
  releases.add(storage.handleScheme('https', (request) => answer(request, document)))
  const { page } = createWindow({ page: { partition } })
  releases.add(async () => {
    // Listens before closing, so that the event can't be missed; a page that is already gone needs
    // no wait.
    const closed = page.destroyed || new Promise<void>((resolve) => page.once('destroyed', () => resolve()))
    page.close()
    await closed
  })
  page.on('willNavigate', (navigation) => navigation.cancel())
  page.on('download', (download) => download.cancel())
  return page
}

/** Everything that the page can have. */
async function answer(request: Request, document: DocumentBytes): Promise<Response> {
  const { origin, pathname } = new URL(request.url)
  if (request.method !== 'GET' || origin !== ORIGIN) return new Response(null, { status: 403 })
  if (pathname === '/') return respond('<!doctype html><meta charset="utf-8"><title>PDF reader</title>', 'text/html')
  if (pathname === '/document.pdf') return await answerDocument(request.headers.get('range'), document)
  const file = pdfAssetPath(pathname)
  // A path outside the known assets gives 403; a known one whose file can't be read gives 404.
  if (!file) return new Response(null, { status: 403 })
  const bytes = await readFile(file).catch(() => undefined)
  return bytes ? respond(new Uint8Array(bytes), pdfAssetType(pathname)) : new Response(null, { status: 404 })
}

async function answerDocument(range: string | null, document: DocumentBytes): Promise<Response> {
  const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range ?? '') ?? []
  // Without a range, or with one that lacks an end such as "bytes=500-", the whole document is
  // streamed.
  if (from === undefined)
    return respond(Readable.toWeb(Readable.from(piecesOf(document))) as ReadableStream, 'application/pdf')
  // Both ends of a range are included: "bytes=0-65535" asks for 65,536 bytes.
  const bytes = await document.read(Number(from), Number(to) + 1 - Number(from))
  // Counts the bytes that really came, not those asked for. The reader takes the document's size
  // from behind the slash.
  const place = `bytes ${from}-${Number(from) + bytes.length - 1}/${document.size}`
  return respond(new Uint8Array(bytes), 'application/pdf', { status: 206, place })
}

function respond(body: BodyInit, type: string, part?: { status: 206; place: string }): Response {
  const headers = { 'content-type': type, 'content-security-policy': PDF_READER_CSP, 'cache-control': 'no-store' }
  return new Response(body, {
    status: part?.status,
    headers: part ? { ...headers, 'content-range': part.place } : headers,
  })
}

/** What the library complains of, as far as it is worth telling. */
function collectWarnings(page: Page): Set<string> {
  const warnings = new Set<string>()
  page.on('console', ({ level, text }) => {
    // Text that begins with "Warning:" counts at whatever level it was logged.
    const isWarning = level === 'warning' || level === 'error' || text.startsWith('Warning:')
    if (isWarning && warnings.size < MAX_WARNINGS) {
      // The set drops repeats, and texts that differ only beyond the cut count as one.
      warnings.add(`PDF_RENDER_WARNING: ${text.slice(0, MAX_WARNING)}`)
    }
  })
  return warnings
}

/** Fails when the page can't answer any more, or the call is given up. */
function endOf(page: Page, signal: AbortSignal, releases: Releases): Promise<never> {
  const { promise, reject } = Promise.withResolvers<never>()
  const abort = () => reject(signal.reason)
  signal.addEventListener('abort', abort)
  releases.add(() => signal.removeEventListener('abort', abort))
  page.once('rendererGone', ({ reason }) => reject(new Error(`PDF_RENDER_FAILED: renderer exited (${reason})`)))
  // An abort keeps its own reason even if the page is destroyed first. The ordinary closing at the
  // end also lands here, without effect, since the race is over by then.
  page.once('destroyed', () => reject(signal.aborted ? signal.reason : new Error('PDF_RENDER_FAILED: renderer closed')))
  return promise
}

async function readPages(page: Page, request: PdfRenderRequest): Promise<PdfRenderResult> {
  await page.load(`${ORIGIN}/`)
  // The function travels as its source text, so it can use nothing from its module. Its errors
  // come back as plain messages, which keeps their codes readable on this side.
  const { value, error } = await page.runScript<{ value?: PdfRenderResult; error?: string }>(`
    import('${PDF_LIBRARY_PATH}').then((library) =>
      (${readPdfPages})(library, ${JSON.stringify(request)}).then(
        (value) => ({ value }),
        (error) => ({ error: String(error?.message ?? error) }),
      ),
    )`)
  // Messages that carry a code pass unchanged; others, such as "Failed to fetch", get
  // PDF_READ_FAILED in front.
  if (error !== undefined) throw new Error(/^(?:PDF|DOCUMENT)_/.test(error) ? error : `PDF_READ_FAILED: ${error}`)
  if (!value) throw new Error('PDF_RENDER_FAILED: missing renderer result')
  return value
}
