/*
 * Reads and writes a memory file through its route, with a page host in front and a real folder
 * behind. The first test follows the content through accepted and refused writes, the second puts
 * a folder where the file should be so that both directions fail. Reported operations are
 * collected to tell refusals, which are silent, from failures.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { hostWithPage, said } from '../common/test-page.ts'
import { handleGlobalMemoryRequest } from './global-memory-route.ts'

test('the memory is read and replaced, exactly as it was written', async () => {
  // Nothing here creates "home", so the first write has to make the folder too.
  const file = path.join(testFolder(), 'home', 'MEMORY.md')
  const reported: string[] = []
  const send = await hostWithPage({
    '/memory': (...asked) => handleGlobalMemoryRequest(...asked, file, (operation) => void reported.push(operation)),
  })
  const read = () => said(send('/memory', 'GET'))
  const write = (body: unknown) => said(send('/memory', 'PUT', body))

  // A file that doesn't exist yet reads as an empty memory, not as an error.
  expect(await read()).toEqual([200, { content: '' }])
  // Two thousand signs of two units each.
  for (const content of ['🍵'.repeat(2000), ' Tea \n', '']) {
    expect(await write({ content })).toEqual([200, { accepted: true }])
    expect(await read()).toEqual([200, { content }])
  }
  // One unit beyond the limit; the 4000 units of the first content above were still accepted.
  expect(await write({ content: 'x'.repeat(4001) })).toEqual([413, { error: 'global memory is too long' }])
  for (const body of [{ content: 1 }, { content: '', more: 1 }, []]) {
    expect(await write(body)).toEqual([400, { error: 'invalid global memory request' }])
  }
  // The last accepted content was empty, so none of the refused writes touched the file.
  expect(readFileSync(file, 'utf8')).toBe('')
  const other = await send('/memory', 'DELETE')
  expect([other.status, other.headers.get('allow')]).toEqual([405, null])
  expect(reported).toEqual([])
})

test('a memory that can be neither read nor written is no empty one', async () => {
  const file = path.join(testFolder(), 'MEMORY.md')
  // A folder of that name exists but can't be read as text, which must not pass for a missing
  // file.
  mkdirSync(file)
  const reported: string[] = []
  const send = await hostWithPage({
    '/memory': (...asked) => handleGlobalMemoryRequest(...asked, file, (operation) => void reported.push(operation)),
  })
  expect(await said(send('/memory', 'GET'))).toEqual([500, { error: 'global memory unavailable' }])
  expect(await said(send('/memory', 'PUT', { content: 'x' }))).toEqual([
    500,
    { error: 'global memory could not be saved' },
  ])
  expect(reported).toEqual(['read global memory', 'write global memory'])
})
