/*
 * Feeds hand-made engine results to normalizeDocument and checks the units, warnings and metadata
 * that come out, without starting an engine. The cases cover splitting, the warnings for each kind
 * of document, the removal of formulas and both size limits.
 */
import { expect, test } from 'vitest'
import { normalizeDocument } from './document-normalize.ts'
import type { EngineResult } from './office/engine-result.ts'

const found = (parts: Partial<EngineResult>): EngineResult => ({
  content: '',
  tables: [],
  processingWarnings: [],
  metadata: {},
  ...parts,
})

test('long texts and tables come in pieces that say where they were', () => {
  const { units } = normalizeDocument(
    found({
      pages: [{ pageNumber: 4, content: 'x'.repeat(24_001) }],
      tables: [{ cells: Array.from({ length: 250 }, (_, row) => [String(row)]), pageNumber: 4 }],
    }),
    'pdf',
  )
  // The table lengths count JSON rows and the line breaks between them. Rows "0" to "9" take 5
  // characters and "10" to "99" take 6, so 50 + 540 + 99 breaks make 689.
  expect(units.map(({ location, text, pageNumber }) => [location, text.length, pageNumber])).toEqual([
    ['page 4, characters 1–12000', 12_000, 4],
    ['page 4, characters 12001–24000', 12_000, 4],
    ['page 4, characters 24001–24001', 1, 4],
    ['table 1, page 4, extracted rows 1–100', 689, undefined],
    ['table 1, page 4, extracted rows 101–200', 799, undefined],
    ['table 1, page 4, extracted rows 201–250', 399, undefined],
  ])
})

test('a document says what its text leaves out', () => {
  // Keeps the code before the first colon, so the wording behind it can change freely.
  const warningsOf = (extension: string, parts: Partial<EngineResult> = {}) =>
    normalizeDocument(found(parts), extension).warnings.map((warning) => warning.split(':')[0])
  expect(warningsOf('pdf', { pages: [{ pageNumber: 1, content: ' \n' }] })).toEqual([
    'NO_EXTRACTABLE_TEXT',
    'VISUAL_CONTENT_UNREAD',
  ])
  expect(warningsOf('docx', { content: 'x', metadata: { title: 'x'.repeat(9000) } })).toEqual([
    'WORD_LOCATION',
    'VISUAL_CONTENT_UNREAD',
    'METADATA_TRUNCATED',
  ])
  const complained = normalizeDocument(found({ content: 'x', processingWarnings: [{ source: 'pdf' }] }), 'ppt')
  expect(complained).toMatchObject({ extractionComplete: false, warnings: ['{"source":"pdf"}', expect.any(String)] })
})

// An address goes only from the start of a line: AB12=C1=D1 keeps C1=D1, because that part is the
// formula itself.
test('formulas leave the metadata, and their addresses', () => {
  const metadata = { additional: { 'formulas_My sheet': 'A1=SUM(B1:B2)\nAB12=C1=D1', other: 1 } }
  const { units, metadata: told } = normalizeDocument(found({ content: 'x', metadata }), 'xls')
  expect(units.at(-1)).toEqual({
    location: 'sheet My sheet, formula expressions (cell addresses unavailable)',
    text: 'SUM(B1:B2)\nC1=D1',
  })
  expect(told).toBe('{"additional":{"other":1}}')
})

// 2 ** 25 bytes are exactly 32 MiB. One more fails while units are added; the exact amount passes
// there and fails once the JSON around it is counted.
test('more than 32 MiB is refused', () => {
  const content = 'x'.repeat(2 ** 25)
  expect(() => normalizeDocument(found({ content: `${content}x` }), 'doc')).toThrow('extracted content exceeds 32 MiB')
  expect(() => normalizeDocument(found({ content }), 'doc')).toThrow('extracted result exceeds 32 MiB')
})
