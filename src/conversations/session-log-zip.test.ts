/*
 * Unpacks a generated archive to compare names and text with what went in, then abandons a second
 * one early. The generator of entries notes each path it is asked for, which shows how far the
 * packing went.
 */
import { buffer } from 'node:stream/consumers'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { streamDiagnosticZip } from './session-log-zip.ts'

test('an archive is made only as far as somebody reads, and long texts keep every character', async () => {
  const asked: string[] = []
  async function* entries() {
    for (const path of ['a.txt', 'b.bin', 'c.txt']) {
      asked.push(path)
      if (path === 'b.bin') yield { path, data: crypto.getRandomValues(new Uint8Array(65_536)) }
      // Two of the pieces would end within a character.
      else yield { path, content: `-${'𝄞'.repeat(50_000)}` }
    }
  }
  const files = unzipSync(await buffer(streamDiagnosticZip(entries())))
  expect(Object.keys(files)).toEqual(['a.txt', 'b.bin', 'c.txt'])
  expect(strFromU8(files['c.txt']!)).toBe(`-${'𝄞'.repeat(50_000)}`)

  asked.length = 0
  const unread = streamDiagnosticZip(entries())
  await unread.next()
  // Closing the archive must close the source too, before its second entry.
  await unread.return(undefined)
  expect(asked).toEqual(['a.txt'])
})
