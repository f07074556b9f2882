import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { makePrivateFolder, PRIVATE_PROGRAM, replacePrivateFile, replacePrivateFileSync } from './private-file.ts'
import { testFolder } from './test-folder.ts'

const modeOf = (file: string) => (statSync(file).mode & 0o777).toString(8)

posixTest('a private folder is made or narrowed, and nothing else passes for one', () => {
  const folder = testFolder({ file: '' })
  const wide = path.join(folder, 'wide')
  mkdirSync(wide)
  chmodSync(wide, 0o755)
  symlinkSync('wide', path.join(folder, 'link'))
  for (const name of ['a/b', 'wide']) {
    makePrivateFolder(path.join(folder, name), 'refused')
    expect(modeOf(path.join(folder, name))).toBe('700')
  }
  for (const name of ['file', 'link']) expect(() => makePrivateFolder(path.join(folder, name), 'refused')).toThrow()
})

posixTest.each([
  ['at once', async (file: string, text: string, mode?: number) => replacePrivateFileSync(file, text, mode)],
  ['in time', replacePrivateFile],
])('a file is replaced %s, with its mode, and nothing is written through a link', async (_name, replace) => {
  const folder = testFolder({ victim: 'mine' })
  const file = path.join(folder, 'state.json')
  symlinkSync('victim', file)
  await replace(file, 'one ü')
  expect([readFileSync(file, 'utf8'), lstatSync(file).isFile(), modeOf(file)]).toEqual(['one ü', true, '600'])
  expect(readFileSync(path.join(folder, 'victim'), 'utf8')).toBe('mine')

  const umask = process.umask(0o277)
  try {
    await replace(file, 'one ü', PRIVATE_PROGRAM)
  } finally {
    process.umask(umask)
  }
  expect(modeOf(file)).toBe('700')
  expect(readdirSync(folder).sort()).toEqual(['state.json', 'victim'])
})

test('what is as it should be is not written again, but what died beside it goes', () => {
  const folder = testFolder()
  const file = path.join(folder, 'state.json')
  replacePrivateFileSync(file, 'same')
  const { ino } = statSync(file)
  const leftover = '.state.json.12.0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b.tmp'
  for (const name of [leftover, `${leftover}.mine`]) writeFileSync(path.join(folder, name), '')
  replacePrivateFileSync(file, 'same')
  expect(statSync(file).ino).toBe(ino)
  expect(readdirSync(folder).sort()).toEqual([`${leftover}.mine`, 'state.json'])
})
