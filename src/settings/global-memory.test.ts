/*
 * Checks how the memory is worded for the prompt and how the text of older settings is taken over.
 * Each migration case lays out a home folder, runs the migration and looks at the file it leaves.
 * A second run then proves that the takeover happens only once.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { migrateLegacyGlobalMemorySettings, renderDesktopGlobalMemory } from './global-memory.ts'

test('a memory is told between its tags, a blank one not at all', () => {
  // Only the outer white space goes; the indentation of the second line stays. slice(1) skips the
  // one-line preamble.
  expect(renderDesktopGlobalMemory('\n  Tea,\n  no milk. \n').split('\n').slice(1)).toEqual([
    '<global_memory>',
    'Tea,',
    '  no milk.',
    '</global_memory>',
  ])
  expect(renderDesktopGlobalMemory(' \n ')).toBe('')
})

const legacy = (content: unknown) => ({ 'kvr-desktop-global-memory': { content } })

posixTest.each<[string, Record<string, unknown>, string | undefined]>([
  ['the newer document decides', { 'settings.yaml': legacy(' new '), 'settings.yaml.imported': legacy('old') }, 'new'],
  ['a document without a memory does not', { 'settings.yaml': 'a: 1', 'settings.yaml.imported': legacy('old') }, 'old'],
  ['nor one that is no mapping', { 'settings.yaml': '- 1', 'settings.yaml.imported': legacy('old') }, 'old'],
  ['a blank memory decides too', { 'settings.yaml': legacy(' '), 'settings.yaml.imported': legacy('old') }, undefined],
  ['a memory that is there stays', { 'settings.yaml': legacy('old'), 'MEMORY.md': 'mine' }, 'mine'],
  ['one of white space tells nothing', { 'settings.yaml': legacy('old'), 'MEMORY.md': ' \n' }, 'old'],
  ['there is nothing to take', {}, undefined],
])('%s', async (_name, files, memory) => {
  const home = testFolder(files)
  const file = path.join(home, 'MEMORY.md')
  // Text that was in MEMORY.md before and is still there was kept, not taken, as with "mine".
  const isTaken = memory !== undefined && memory !== files['MEMORY.md']
  expect(await migrateLegacyGlobalMemorySettings(home)).toBe(isTaken)
  // A blank legacy memory must not even create an empty file.
  if (memory === undefined) return expect(() => statSync(file)).toThrow('ENOENT')
  expect(readFileSync(file, 'utf8')).toBe(memory)
  // Only a file the migration created is checked for being private to its owner; the mode of an
  // earlier one isn't compared.
  if (!('MEMORY.md' in files)) expect(statSync(file).mode & 0o777).toBe(0o600)
  // What the user empties now stays empty.
  writeFileSync(file, '')
  // The legacy text is still in the settings and the file is empty, so only the checkpoint keeps
  // it from being taken again.
  expect(await migrateLegacyGlobalMemorySettings(home)).toBe(false)
})

test.each([
  [legacy(7), /invalid legacy global memory in .*settings\.yaml$/],
  [legacy('x'.repeat(4001)), 'global memory must be 4000 characters or fewer'],
])('a memory that makes no sense is refused', async (document, message) => {
  // The number fails the schema, the 4001 characters pass it and fail the length check.
  await expect(migrateLegacyGlobalMemorySettings(testFolder({ 'settings.yaml': document }))).rejects.toThrow(message)
})
