import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { assertUsableName } from './usable-name.ts'

test('no new file gets a name with which Windows programs cannot open it', () => {
  const use = (name: string) => () => assertUsableName(`C:\\work\\${name}`, 'win32')
  for (const name of ['aux.md', 'docs\\NUL', 'com1', 'notes.md:part', 'what?.md', 'end.', 'folder \\a.md'])
    expect(use(name), name).toThrow('Choose another name')
  for (const name of ['auxiliary.md', '.env', 'com10', 'v1.2', '说明（一）.md']) expect(use(name), name).not.toThrow()
  expect(() => assertUsableName('\\\\?\\C:\\work\\a.md', 'win32')).not.toThrow()
  expect(() => assertUsableName('/work/aux.md', 'linux')).not.toThrow()
})

test('a folder that has such a name already takes new files', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'names-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(path.join(folder, 'ACME Inc.'))
  expect(() => assertUsableName(path.join(folder, 'ACME Inc.', 'docs', 'a.md'), 'win32')).not.toThrow()
  expect(() => assertUsableName(path.join(folder, 'ACME Inc.', 'docs.', 'a.md'), 'win32')).toThrow('"docs."')
})
