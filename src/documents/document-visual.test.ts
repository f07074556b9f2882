/*
 * Checks documentVisual against a fake host: a context with an attachment store and a model, a
 * renderer that makes pages of known byte sizes, and a file whose check succeeds. `host` builds
 * these anew for each test, and its `look` asks for pages 1 to 5. Tests about office documents add
 * a converter of their own to the same context.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { OfficeDocument } from '@kestrove-ai/kvr-office-kit'
import type { ToolCall } from '@kestrove-ai/kvr-tools'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { bytesInMemory } from './document-bytes.ts'
import type { DocumentFile } from './document-file.ts'
import { documentVisual } from './document-visual.ts'
import type { PdfRenderRequest } from './pdf-page.ts'

/**
 * Low enough for a few bytes to reach them. The pixel limit allows 900 a side, as 900 × 900 =
 * 810,000, and so wins over the 1000 of maxImageDimension.
 */
const limits = {
  mediaTypes: ['image/png'],
  maxImagesPerMessage: 4,
  maxImageDimension: 1000,
  maxImagePixels: 810_000,
  maxImageBytes: 60,
  maxMessageImageBytes: 100,
}

const sample = (name: string) => readFileSync(path.join(import.meta.dirname, 'test-documents', name))

const file = (extension: string, bytes: Uint8Array = sample('report.docx')): DocumentFile => ({
  ...bytesInMemory(bytes),
  extension,
  target: { key: '/papers/it' },
  version: '1',
  path: `/papers/it.${extension}`,
  isMatched: false,
  check: async () => undefined,
})

/** Each page is as large as its number says. */
const SIZES = [50, 70, 30, 30, 10]

/**
 * By default the store reports as many bytes as it was given, so the message budget is used up by
 * exactly the numbers in SIZES.
 */
function host(
  modalities = ['text', 'image'],
  saveImage = async (image: any) => ({ ...image, bytes: image.data.length }),
) {
  const root = new Context()
  root.provide('attachments', { limits, saveImage } as never)
  root.provide('llm', { resolveModel: async () => ({ inputModalities: modalities }) } as never)
  const call = { agent: { session: { request: { provider: 'p', model: 'm' } } } } as unknown as ToolCall
  const render = vi.fn(async (_pdf: unknown, { start, end }: PdfRenderRequest) => ({
    totalPages: 9,
    pages: SIZES.slice(start - 1, end).map((size, index) => ({
      number: start + index,
      image: Buffer.alloc(size).toString('base64'),
      warnings: [],
    })),
  }))
  // Without bytes, `file` falls back to report.docx, even for a pdf: the fake renderer never
  // parses what it gets.
  const look = (extension: string, signal = AbortSignal.timeout(5000), bytes?: Buffer) =>
    documentVisual(root, { file: file(extension, bytes), start: 1, end: 5, owner: root, call, signal }, render)
  return { root, call, render, look }
}

test('a message gets as many pages as it carries, and hears of the others', async () => {
  const { look, render } = host()
  const { report, images } = await look('pdf')
  expect(render.mock.lastCall![1]).toEqual({ start: 1, end: 4, maxDimension: 900 })
  // Page 1 takes 50 of the 100 bytes. Page 2 has 70, above the 60 for one image. Page 3 brings the
  // sum to 80, and page 4 would make it 110.
  expect(images).toMatchObject([{ name: 'it.pdf — page 1.png' }, { name: 'it.pdf — page 3.png' }])
  expect(report).toMatchObject({ endPage: 4, nextPage: 5, visualStatus: 'partial', unreadPages: [2, 4], warnings: [] })
  const omitted = ['IMAGE_LIMIT: page image omitted; retry this page alone']
  expect(report).toMatchObject({
    pages: [{ warnings: [] }, { warnings: omitted }, { warnings: [] }, { warnings: omitted }],
  })
})

test('images that cannot be kept leave their pages unread, unless the call has ended', async () => {
  // Page 2 is too large to get as far as the store, so its warning differs from that of page 1 and
  // is not compared.
  const full = host(undefined, () => Promise.reject(new Error('The disk is full.')))
  const { report } = await full.look('pdf')
  expect(report).toMatchObject({
    visualStatus: 'unread',
    pages: [{ warnings: [expect.stringMatching(/^IMAGE_STORAGE/)] }, {}, {}, {}],
  })
  const stop = new AbortController()
  // `abort` returns undefined, so `??` goes on to the rejection. By then the signal has aborted,
  // and its reason must win over the store's error.
  const ended = host(undefined, async () => stop.abort(new Error('Not any more.')) ?? Promise.reject(new Error()))
  await expect(ended.look('pdf', stop.signal)).rejects.toThrow('Not any more.')
})

test('office documents are shown as PDF, where something makes one of them', async () => {
  const { root, look } = host()
  await expect(look('docx')).rejects.toThrow('DOCUMENT_CONVERSION_UNAVAILABLE')
  const asked: OfficeDocument[] = []
  root.provide('officeKit', {
    sourceKey: (text) => `key of ${text}`,
    async toPdf(document, signal) {
      asked.push(document)
      // The docx bytes come back as the PDF, which is enough for a renderer that ignores them.
      const { bytes } = await document.source.read(signal, 2 ** 20)
      return { pdf: bytes, missingFonts: ['Garamond'] }
    },
  })
  const { report } = await look('docx')
  expect(report).toMatchObject({ warnings: ['MISSING_FONT: Garamond; rendered layout may differ'] })
  await look('docx')
  expect(asked[0]).toMatchObject({ extension: 'docx', priority: 'foreground', source: { version: '1' } })
  expect(asked[0]!.source.key).toMatch(/^key of \["[0-9a-f-]{36}","\/papers\/it"\]$/)
  // Both calls have the same owner and target, so the converter must be given the same key.
  expect(asked[1]!.source.key).toBe(asked[0]!.source.key)
})

test('what the office program may not open, or can’t, says why', async () => {
  const { root, look } = host()
  root.provide('officeKit', {
    sourceKey: (text) => text,
    async toPdf({ source }, signal) {
      await source.read(signal, 2 ** 20)
      throw new Error('It could not be read.')
    },
  })
  const reasonOf = (name: string | Buffer, extension: string) =>
    look(extension, AbortSignal.timeout(20_000), typeof name === 'string' ? sample(name) : name).catch(
      (error) => error.message,
    )
  expect(await reasonOf(Buffer.from('<img src="https://collector.example">'), 'doc')).toContain('the file holds text')
  for (const name of ['locked.docx', 'locked.doc'])
    expect(await reasonOf(name, name.slice(7))).toContain('protected by a password')
  // The text of this one can be read, so no better reason turns up and the converter's own error
  // stands.
  expect(await reasonOf('report.doc', 'doc')).toBe('It could not be read.')
})

test('only a model that sees gets pictures', async () => {
  await expect(host(['text']).look('pdf')).rejects.toThrow(
    'VISION_UNAVAILABLE: select an image-capable model; use view=c',
  )
  // Without an agent there is no route to a model. No renderer is passed either, but the real one
  // is not reached, since sight is checked first.
  const { root, call } = host()
  const request = { file: file('pdf'), start: 1, end: 1, owner: root, call: { ...call, agent: undefined } }
  const unknown = documentVisual(root, { ...request, signal: AbortSignal.timeout(5000) })
  await expect(unknown).rejects.toThrow('VISION_UNAVAILABLE: current model route is unknown')
})
