import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { qrCode } from './qr-code.ts'

/** Of codes that a reader has read. */
test.each([
  ['https://pay.test/1', 25, 'a13f28d13d5adfba'],
  [`https://pay.test/${'1'.repeat(117)}`, 41, '035f48542ca85657'],
])('%s is drawn as a reader knows it', (text, width, digest) => {
  const rows = qrCode(text)!
  const drawn = rows.map((row) => row.map((isDark) => (isDark ? '#' : ' ')).join('')).join('\n')
  expect([rows.length, createHash('sha256').update(drawn).digest('hex').slice(0, 16)]).toEqual([width, digest])
})

test('a text that is too long has no code', () => {
  expect(qrCode('1'.repeat(135))).toBeUndefined()
})
