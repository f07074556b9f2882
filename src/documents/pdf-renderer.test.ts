/*
 * Runs the renderer in a webview on sample documents and checks picture sizes, error texts and
 * clean-up. A local proxy, named in the environment, notes what the browser asks of it, so that
 * the first test can show that nothing was asked. The last two tests swap the document for readers
 * that fail or never answer, states that a sample file would not bring about.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import path from 'node:path'
import type { Page } from 'desktop-webview'
import { allWindows, app } from 'desktop-webview'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { bytesInMemory } from './document-bytes.ts'
import type { PdfRenderRequest } from './pdf-page.ts'
import { renderPdf } from './pdf-renderer.ts'

/** What the browser asks of the user's proxy. */
const asked: string[] = []
/**
 * Keeps the first line that each connection sends and gives no answer. The empty error handler
 * matters, as a socket error without a listener would be thrown.
 */
const proxy = createServer((socket) => {
  socket.once('data', (line) => asked.push(line.toString().split('\r\n')[0]!)).on('error', () => undefined)
})
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  const { port } = proxy.address() as AddressInfo
  for (const name of ['http_proxy', 'https_proxy']) vi.stubEnv(name, `http://127.0.0.1:${port}`)
})
afterAll(() => {
  proxy.close()
  vi.unstubAllEnvs()
})
startWebview()
beforeAll(() => app.whenReady())

const pages: PdfRenderRequest = { start: 1, end: 5, maxDimension: 600 }

function render(name: string, request = pages, signal = AbortSignal.timeout(50_000)) {
  return renderPdf(bytesInMemory(readFileSync(path.join(import.meta.dirname, 'test-documents', name))), request, signal)
}

test('pages become pictures of the size that was asked for', async () => {
  // The document ends at page 3, so a range up to 5 is cut short rather than refused.
  const { totalPages, pages: drawn } = await render('form.pdf', { start: 2, end: 5, maxDimension: 600 })
  expect([totalPages, drawn.map(({ number, warnings }) => [number, warnings])]).toEqual([
    3,
    [
      [2, []],
      [3, []],
    ],
  ])
  const png = Buffer.from(drawn[0]!.image!, 'base64')
  expect(asked).toEqual([])
  // A PNG has its name in bytes 1 to 3, its width at byte 16 and its height at byte 20.
  expect([png.toString('latin1', 1, 4), png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual(['PNG', 424, 600])
})

// The second and third rows fail before a window opens: 6 - 1 is not below 5, and 4096 is above
// 2048. Pages 4 to 5 are a valid request, refused only when the page count is known.
test.each<[string, Partial<PdfRenderRequest>, string]>([
  ['form.pdf', { start: 4 }, 'DOCUMENT_RANGE: PDF has 3 pages'],
  ['form.pdf', { end: 6 }, 'DOCUMENT_RANGE: render 1–5 pages at up to 2048 pixels'],
  ['form.pdf', { maxDimension: 4096 }, 'DOCUMENT_RANGE: render 1–5 pages at up to 2048 pixels'],
  ['locked.pdf', {}, 'PDF_ENCRYPTED: password-protected PDFs are not supported'],
  ['report.docx', {}, 'PDF_INVALID: document is corrupt or not a PDF'],
])('%s with %o is refused', async (name, request, reason) => {
  await expect(render(name, { ...pages, ...request })).rejects.toThrow(reason)
})

test.each<[string, () => Promise<Uint8Array>]>([
  ['PDF_READ_FAILED: the document has become shorter', async () => new Uint8Array()],
  ['PDF_READ_FAILED: Failed to fetch', () => Promise.reject(new Error('The disk has gone.'))],
])('no call waits for what can’t be read any more: %s', async (reason, readRest) => {
  const start = readFileSync(path.join(import.meta.dirname, 'test-documents', 'report.pdf'))
  // The read at offset 0 gets real bytes, so that the library starts; each later one meets the
  // failure under test.
  const read = (offset: number, length: number) => (offset ? readRest() : bytesInMemory(start).read(0, length))
  await expect(renderPdf({ size: 200_000, read }, pages, AbortSignal.timeout(10_000))).rejects.toThrow(reason)
})

test('the page that draws reaches nothing but the document and the library, and never outlives its call', async () => {
  // Listens before the call, because renderPdf creates its window before it first waits.
  const opened = new Promise<Page>((resolve) => app.once('pageCreated', resolve))
  const stop = new AbortController()
  const bytes = { size: 1000, read: () => new Promise<never>(() => undefined) }
  const rendering = renderPdf(bytes, pages, stop.signal)
  const page = await opened
  await vi.waitFor(() => expect(page.url).toBe('https://pdf-reader.invalid/'))
  const ask = (url: string, method = 'GET') =>
    page.runScript(`fetch('${url}', { method: '${method}' }).then((answer) => answer.status, () => 'refused')`)
  expect(await ask('/build/pdf.min.mjs')).toBe(200)
  expect(await ask('/cmaps/GBK-EUC-H.bcmap')).toBe(200)
  expect(await ask('/cmaps/None.bcmap')).toBe(404)
  for (const url of ['/package.json', '/cmaps/..%2Fpackage.json', '/build/pdf.sandbox.mjs'])
    expect(await ask(url)).toBe(403)
  expect(await ask('/', 'POST')).toBe(403)
  expect(await ask('https://example.com/')).toBe('refused')
  const windows = allWindows().length
  stop.abort(new Error('Not any more.'))
  await expect(rendering).rejects.toThrow('Not any more.')
  // The rejection arrives only after the releases are done, so this can be checked without
  // waiting.
  expect([page.destroyed, allWindows().length]).toEqual([true, windows - 1])
})
