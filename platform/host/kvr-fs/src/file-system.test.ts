import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { LocalFiles } from './file-system.ts'
import { isOnForeignServer, namesOwnFiles } from './paths.ts'

const files = new LocalFiles()
let folder: string

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'fs-'))
  mkdirSync(path.join(folder, 'project'))
  writeFileSync(path.join(folder, 'project', 'a.txt'), 'abcdef')
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a file has one key and is called as its user called it', async () => {
  const cwd = path.join(folder, 'project')
  symlinkSync('a.txt', path.join(cwd, 'link'))
  const [file, link] = await Promise.all(['a.txt', path.join(cwd, 'link')].map((name) => files.resolve(name, { cwd })))
  expect(link!.key).toBe(file!.key)
  expect(files.displayPath(link!)).toBe(path.join(cwd, 'link'))
  await expect(files.resolve('../secret', { cwd })).rejects.toThrow('lies outside the working directory')
})

posixTest('ranges end with the file, and a pipe in its place keeps nobody waiting', async () => {
  const file = await files.resolve(path.join(folder, 'project', 'a.txt'))
  const read = async (offset: number, length: number) =>
    Buffer.from(await files.read(file, { offset, length })).toString()
  expect([await read(0, 3), await read(4, 100), await read(6, 1)]).toEqual(['abc', 'ef', ''])
  const pipe = await files.resolve(path.join(folder, 'pipe'))
  execFileSync('mkfifo', [pipe.key])
  expect(await files.stat(pipe)).toMatchObject({ type: 'other' })
  await files.read(pipe, { offset: 0, length: 1 }).catch(() => undefined)
})

test('every change gives another version, also one that hides its time', async () => {
  const file = await files.resolve(path.join(folder, 'project', 'a.txt'))
  const before = (await files.stat(file))!
  expect(before).toMatchObject({ type: 'file', size: 6 })
  expect(await files.stat(file)).toEqual(before)
  const { atime, mtime } = statSync(file.key)
  writeFileSync(file.key, 'ABCDEF')
  utimesSync(file.key, atime, mtime)
  expect((await files.stat(file))!.version).not.toBe(before.version)
  rmSync(file.key)
  expect(await files.stat(file)).toBeUndefined()
})

test('nothing is found on a drive that is missing, or where names hold a colon', async () => {
  for (const name of ['Q:\\notes\\a.txt', 'q:a.txt', '\\\\localhost\\no-such-share\\a.txt'])
    expect(await files.stat(await files.resolve(path.resolve(folder, name)))).toBeUndefined()
})

test('a server is foreign unless somebody works there', () => {
  const here = 'C:\\work'
  const there = '\\\\Server\\work\\a'
  expect(isOnForeignServer('\\\\?\\GLOBALROOT\\Device\\Mup\\server\\a', there)).toBe(true)
  for (const file of [there, '\\\\?\\UNC\\server\\work\\a', '\\\\.\\unc\\SERVER\\x'])
    expect(
      [here, there].map((folder) => isOnForeignServer(file, folder)),
      file,
    ).toEqual([true, false])
  for (const file of ['C:\\work\\a', '\\\\?\\C:\\a', '\\\\?\\Volume{1-2}\\a', '/work/a'])
    expect(isOnForeignServer(file, here), file).toBe(false)
})

test.runIf(process.platform === 'win32')('a command names own files also where they lie on a server', async () => {
  vi.stubEnv('KVR_APPLICATION_DATA', '\\\\localhost\\data')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await namesOwnFiles('type \\\\localhost\\data\\keys.json', folder)).toBe(true)
  expect(await namesOwnFiles('type \\\\localhost\\other\\keys.json', folder)).toBe(false)
})

test('a folder tells what lies in it', async () => {
  const entries = await files.list(await files.resolve(folder))
  expect(entries.map(({ name, type }) => [name, type])).toEqual([['project', 'directory']])
  const [inside] = await files.list(entries[0]!.target)
  expect(files.displayPath(inside!.target)).toBe(path.join(folder, 'project', 'a.txt'))
  expect(await files.stat(inside!.target)).toMatchObject({ type: 'file' })
})
