/*
 * Runs openDocument against an in-memory Windows file system, so path.win32 rules hold on whatever
 * system the tests run. The fake derives folders from a flat list of files. The test asks for
 * names with ordinary or written-out spaces and compares the path that comes back, or the message
 * of the error.
 */
import path from 'node:path'
import type { FileSystem } from '@kestrove-ai/kvr-fs'
import { expect, test } from 'vitest'
import { openDocument } from './document-file.ts'

/** The files of a Windows machine, by its rules. Like the host's, they keep relative paths in the working directory. */
function windowsFiles(...files: string[]): FileSystem {
  const { resolve, relative, dirname, basename, isAbsolute } = path.win32
  // A folder exists here as the prefix of a listed file: C:\work\sub is a directory because an
  // offer is listed below it.
  const typeOf = (key: string) =>
    files.includes(key) ? 'file' : files.some((file) => file.startsWith(`${key}\\`)) ? 'directory' : undefined
  return {
    async resolve(file, { cwd = 'C:\\Users\\me' } = {}) {
      const key = resolve(cwd, file)
      if (!isAbsolute(file) && relative(cwd, key).startsWith('..')) throw new Error(`${file} lies outside`)
      return { key }
    },
    async stat({ key }) {
      const type = typeOf(key)
      return type && { type, size: 9, version: '1' }
    },
    async list({ key }) {
      const inside = files.filter((file) => dirname(file) === key)
      return inside.map((file) => ({ name: basename(file), type: 'file', target: { key: file } }))
    },
    read: async () => Buffer.from('%PDF-'),
    displayPath: ({ key }) => key,
  }
}

test('a document whose spaces are corrected is one that the user was asked about', async () => {
  const fs = windowsFiles(
    'C:\\Documents\\salary.pdf',
    'C:\\work salary.pdf'.replace(' ', '\u00a0'),
    'C:\\work\\sub\\my\u00a0offer.pdf',
    'D:\\papers\\my\u202foffer.pdf',
  )
  const open = (filePath: string, allowed?: string) =>
    openDocument(fs, { filePath, cwd: 'C:\\work', allowed, signal: AbortSignal.timeout(5000) }).then(
      (file) => file.path,
      (error) => error.message,
    )
  const offer = 'C:\\work\\sub\\my\u00a0offer.pdf'
  for (const name of ['sub\\my offer.pdf', 'sub\\my\\u00a0offer.pdf', 'C:\\work\\sub\\my\\u00A0offer.pdf'])
    expect(await open(name)).toBe(offer)
  // What was allowed has the ordinary space: openDocument compares it with the path as given,
  // before it matches spaces.
  expect(await open('D:\\papers\\my offer.pdf', 'D:\\papers\\my offer.pdf')).toBe('D:\\papers\\my\u202foffer.pdf')

  // The first two would reach C:\Documents if the escape became a space before the ".." steps were
  // taken. Normalised first, they end in C:\work\Documents, which doesn't exist. The third becomes
  // a file in C:\, so its folder relative to C:\work is "..", which the file system refuses.
  for (const name of [
    'C:\\work\\x\\u00a0\\..\\..\\Documents\\salary.pdf',
    'x\\u00a0\\..\\..\\Documents\\salary.pdf',
    'C:\\work\\u00a0salary.pdf',
  ])
    expect(await open(name)).toMatch(/DOCUMENT_NOT_FOUND|lies outside/)
  expect(await open('C:\\Documents\\salary.pdf', 'C:\\Documents\\menu.pdf')).toMatch(/^DOCUMENT_CHANGED/)
})
