import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RemoteMethod } from '@kestrove-ai/kvr-api-remotes'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import { browse } from './browse.ts'
import * as plugin from './index.ts'

test('the page lists and creates folders', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'folders-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(path.join(folder, 'one'))
  const remotes: Record<string, Record<string, RemoteMethod>> = {}
  const root = new Context()
  root.provide('remotes', {
    register(name, methods) {
      remotes[name] = methods
      return () => delete remotes[name]
    },
  })
  const fiber = await root.plugin(plugin)
  const { list, createDirectory } = remotes.directoryPicker!
  const call = { signal: new AbortController().signal }
  const created = path.join(folder, 'two')
  expect(await createDirectory!(call, folder, 'two')).toBe(created)
  expect(await list!(call, folder)).toMatchObject({
    path: folder,
    directories: [{ name: 'one' }, { name: 'two', path: created }],
  })
  await fiber.dispose()
  expect(remotes).toEqual({})
})

test('on Windows the drives stand above the folders', async () => {
  const exists = async (drive: string) => ['C:\\', 'E:\\'].includes(drive)
  expect(await browse('/', 'win32')).toMatchObject({ parent: '' })
  expect(await browse('', 'win32', exists)).toEqual({
    path: '',
    parent: null,
    directories: [
      { name: 'C:', path: 'C:\\' },
      { name: 'E:', path: 'E:\\' },
    ],
  })
  await expect(browse('', 'linux')).rejects.toMatchObject({ code: 'directory/invalid-path' })
})
