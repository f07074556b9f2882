/*
 * Checks the rules for folder names and typed paths on Windows against those on Linux, with the
 * platform passed in.
 */
import { expect, test } from 'vitest'
import { folderName, writtenPath } from './folder-name.ts'

test('a new folder has a name by which other programs find it', () => {
  // On Windows `...` loses all its dots and leaves an empty name, while `Concert` only begins like
  // a device and is kept.
  const names = [' ACME Inc. ', 'aux', 'Con.2', 'Concert', '.notes', '...']
  expect(names.map((name) => folderName(name, 'win32'))).toEqual([
    'ACME Inc',
    undefined,
    undefined,
    'Concert',
    '.notes',
    '',
  ])
  expect(names.map((name) => folderName(name, 'linux'))).toEqual([
    'ACME Inc.',
    'aux',
    'Con.2',
    'Concert',
    '.notes',
    '...',
  ])
})

test('a path is understood as Windows copies it', () => {
  const paths = ['"D:\\my work"', 'd:', ' C:\\a ']
  expect(paths.map((file) => writtenPath(file, 'win32'))).toEqual(['D:\\my work', 'd:\\', 'C:\\a'])
  expect(writtenPath('"a"', 'linux')).toBe('"a"')
})
