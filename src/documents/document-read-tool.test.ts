/*
 * Runs the document_read tool as an agent would, with the real file system and tools plugins and
 * real sample documents in a temporary folder. Each test gets a new root context, and with it a
 * new cache. Calls go through the read helper, which gives either the parsed report or the error
 * text, so a test can compare both in the same way.
 */
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Agent } from '@kestrove-ai/kvr-agent'
import * as fs from '@kestrove-ai/kvr-fs'
import * as tools from '@kestrove-ai/kvr-tools'
import { Context } from '@kestrove-ai/ravlin'
import { strToU8, unzipSync, zipSync } from 'fflate'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as plugin from './document-read-tool.ts'

const samples = path.join(import.meta.dirname, 'test-documents')

let folder: string
let root: Context

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'documents-'))
  root = new Context()
  // Relative paths in the tests begin in the temporary folder, whichever agent asks.
  root.provide('workingDirectory', { ensure: async () => folder, get: () => folder })
  // Stands in for the prompt service. The inner function is what the plugin's effect calls when it
  // is disposed.
  root.provide('systemPrompt', { section: () => () => undefined } as never)
  for (const part of [fs, tools, plugin]) await root.plugin(part)
})
afterEach(async () => {
  // Disposed before the folder is removed, so that no call is still reading in it.
  await root.fiber.dispose()
  rmSync(folder, { recursive: true })
})

/**
 * The session object is what the tool takes as owner of its cache entries. Two calls of newAgent
 * give two conversations, even with the same id.
 */
const newAgent = (id: string) => ({ id, ctx: root.isolate(id), session: { id } }) as unknown as Agent

/** Answers the report, or the words of the failure. */
async function read(input: object, agent = newAgent('other')) {
  const signal = AbortSignal.timeout(50_000)
  const { result } = await root.tools.execute({ callId: '1', name: 'document_read', input, agent, signal })
  const [part] = result.content
  const text = part?.type === 'text' ? part.text : ''
  // A successful result holds the report as JSON in its first part; a failed one holds a plain
  // message that JSON.parse would refuse.
  return result.failed ? text : JSON.parse(text)
}

/** A letter with so many characters. */
function writeLetter(name: string, length: number) {
  // Keeps the other parts of a real Word file and replaces the body alone, so that the result is
  // still a complete package.
  const parts = unzipSync(readFileSync(path.join(samples, 'report.docx')))
  const body = `<w:body><w:p><w:r><w:t>${'x'.repeat(length)}</w:t></w:r></w:p></w:body>`
  const markup = Buffer.from(parts['word/document.xml']!)
    .toString()
    .replace(/<w:body>.*<\/w:body>/s, body)
  writeFileSync(path.join(folder, name), zipSync({ ...parts, 'word/document.xml': strToU8(markup) }))
}

test('a long document is read on where it was left, by the same conversation and as long as it is the same', async () => {
  // 30,001 characters make three units of 12,000, 12,000 and 6,001. The first answer holds two of
  // them and a cursor for the third.
  writeLetter('letter.docx', 30_001)
  const [agent, observed] = [newAgent('one'), vi.fn()]
  root.on('fs/observed', observed)
  const first = await read({ file_path: 'letter.docx' }, agent)
  expect(first).toMatchObject({
    path: path.join(folder, 'letter.docx'),
    cacheHit: false,
    totalUnits: 3,
    textDeliveryComplete: false,
    units: [{ index: 1 }, { index: 2, location: 'document text, characters 12001–24000' }],
    metadata: expect.any(String),
  })
  expect(observed.mock.lastCall![1]).toEqual({ kind: 'present', version: expect.any(String) })
  // White space around the cursor is trimmed. start_page has no effect on content and shows up as
  // a warning.
  const next = { file_path: 'letter.docx', cursor: ` ${first.nextCursor}\n`, start_page: 3 }
  const second = await read(next, agent)
  expect(second).toMatchObject({ cacheHit: true, textDeliveryComplete: true, deliveredUnits: 3, nextCursor: null })
  expect(second.units).toMatchObject([{ index: 3, text: expect.stringMatching(/^x{6001}$/) }])
  // Metadata comes with the first units and is left out when reading goes on from a cursor.
  expect([second.metadata, second.warnings.at(-1)]).toEqual([
    undefined,
    expect.stringMatching(/^CONTENT_RANGE_IGNORED/),
  ])
  // An empty cursor starts again from the cached document. What was delivered before still counts,
  // hence 3 although this answer begins at the first unit.
  expect(await read({ file_path: 'letter.docx', cursor: '' }, agent)).toMatchObject({
    cacheHit: true,
    deliveredUnits: 3,
  })

  const expired = 'DOCUMENT_CURSOR_EXPIRED: source changed or cache expired; restart without cursor'
  // Without an agent argument the helper makes another conversation, to which this cursor means
  // nothing.
  expect(await read(next)).toBe(expired)
  expect(await read({ ...next, cursor: first.nextCursor.replace(/\d+$/, '3') }, agent)).toBe(expired)
  // Writing the file again gives it another version, so the old cursor no longer fits and a fresh
  // start extracts anew.
  writeLetter('letter.docx', 10)
  expect(await read(next, agent)).toBe(expired)
  expect(await read({ file_path: 'letter.docx' }, agent)).toMatchObject({ cacheHit: false, totalUnits: 1 })
})

test('a document under the name of another kind is read as what it is', async () => {
  for (const [sample, name, location] of [
    ['figures.xlsx', 'one.docx', 'sheet Ships'],
    ['talk.ppt', 'two.xls', 'slide 1'],
    ['report.doc', 'three.pdf', 'document text'],
    ['report.pdf', 'four.docx', 'page 1'],
  ] as const) {
    copyFileSync(path.join(samples, sample), path.join(folder, name))
    const { units } = await read({ file_path: name })
    // The word in a location depends on the kind that was read: sheet, slide, page or document
    // text. The first unit therefore shows whether the content or the name decided.
    expect(units[0].location).toBe(location)
  }
})

test('spaces that no keyboard types are found, unless they leave a choice', async () => {
  copyFileSync(path.join(samples, 'form.pdf'), path.join(folder, 'my\u00a0form 1.pdf'))
  // The same file by an ordinary space, by the escape written out as text, and by an absolute
  // path. Its second space is an ordinary one in all of them.
  for (const name of ['my form 1.pdf', 'my\\u00A0form 1.pdf', path.join(folder, 'my form 1.pdf')]) {
    const { path: found, warnings } = await read({ file_path: name })
    expect([found, warnings.at(-1)]).toEqual([
      path.join(folder, 'my\u00a0form 1.pdf'),
      expect.stringMatching(/^PATH_M/),
    ])
  }
  // Now two names look alike, and choosing one could open the wrong document.
  copyFileSync(path.join(samples, 'form.pdf'), path.join(folder, 'my\u202fform 1.pdf'))
  expect(await read({ file_path: 'my form 1.pdf' })).toMatch(/^DOCUMENT_PATH_AMBIGUOUS: /)
})

test.each([
  [{ file_path: ' ' }, 'DOCUMENT_PATH: file_path must not be empty'],
  [{ file_path: 'notes.txt' }, 'DOCUMENT_FORMAT: supported formats are PDF, DOC/DOCX, XLS/XLSX and PPT/PPTX'],
  [{ file_path: 'a.pdf', view: 'visual', cursor: 'x' }, 'DOCUMENT_RANGE: cursor applies only to content'],
  [{ file_path: 'none.pdf' }, 'DOCUMENT_NOT_FOUND: not a readable regular file'],
  [{ file_path: 'none/none.pdf' }, 'DOCUMENT_NOT_FOUND: not a readable regular file'],
  [{ file_path: '../none.pdf' }, 'lies outside the working directory'],
  [
    { file_path: 'a.PDF', view: 'visual', start_page: 4, end_page: 9 },
    'DOCUMENT_RANGE: visual batches allow 1–5 pages',
  ],
  [
    { file_path: 'a.PDF', view: 'visual' },
    'VISION_UNAVAILABLE: PNG attachment storage is unavailable; use view=content',
  ],
])('%o is refused', async (input, reason) => {
  // Needed by the visual cases. Pages 4 to 9 are six and fail on the range; without page arguments
  // the range is 1 to 5, so that call gets as far as the missing attachment storage.
  copyFileSync(path.join(samples, 'form.pdf'), path.join(folder, 'a.PDF'))
  expect(await read(input)).toContain(reason)
})

test('a conversation that ends takes its calls along, and so does the application', async () => {
  copyFileSync(path.join(samples, 'talk.ppt'), path.join(folder, 'talk.ppt'))
  const [one, other] = [newAgent('one'), newAgent('other')]
  const begun = vi.fn()
  root.on(
    'tools/execute',
    (_call, next) => {
      // The call is started before it is counted, so waiting for the count means that it is really
      // under way when the session or the plugin ends.
      const answer = next()
      begun()
      return answer
    },
    { global: true },
  )
  // Both read the same file, yet ending one session must not take the other's call with it.
  const [ofOne, ofOther] = [read({ file_path: 'talk.ppt' }, one), read({ file_path: 'talk.ppt' }, other)]
  await vi.waitFor(() => expect(begun).toHaveBeenCalledTimes(2))
  await root.parallel('session/disposed', one.session)
  expect(await ofOne).toBe('DOCUMENT_CANCELLED: session disposed')
  expect(await ofOther).toMatchObject({ totalUnits: 4 })
  const last = read({ file_path: 'talk.ppt' }, newAgent('last'))
  await vi.waitFor(() => expect(begun).toHaveBeenCalledTimes(3))
  await root.fiber.dispose()
  expect(await last).toBe('DOCUMENT_CANCELLED: plugin disposed')
})
