import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RemoteMethod } from '@kestrove-ai/kvr-api-remotes'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as plugin from './index.ts'

let folder: string
let root: Context
let picker: Record<string, RemoteMethod>
const call = { signal: new AbortController().signal }

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'folders-'))
  root = new Context()
  root.provide('remotes', {
    register(_name, methods) {
      picker = methods
      return () => {}
    },
  })
  await root.plugin(LocalSubprocessRuntime)
  await root.plugin(plugin)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await root.fiber.dispose()
  rmSync(folder, { recursive: true })
})

test('folders are listed and created', async () => {
  for (const name of ['b10', 'b9', '.hidden']) mkdirSync(path.join(folder, name))
  writeFileSync(path.join(folder, 'file'), '')
  symlinkSync(path.join(folder, 'b9'), path.join(folder, 'a-link'))
  symlinkSync(path.join(folder, 'nowhere'), path.join(folder, 'broken'))
  const entry = (name: string) => ({ name, path: path.join(folder, name) })
  expect(await picker.list!(call, `${folder}/./b9/..`)).toEqual({
    path: folder,
    parent: path.dirname(folder),
    directories: ['a-link', 'b9', 'b10'].map(entry),
  })
  expect(await picker.createDirectory!(call, folder, 'new one')).toBe(path.join(folder, 'new one'))
  await expect(picker.createDirectory!(call, folder, 'b9')).rejects.toMatchObject({ code: 'directory/EEXIST' })
  await expect(picker.createDirectory!(call, folder, '../out')).rejects.toMatchObject({
    code: 'directory/invalid-name',
  })
  await expect(picker.list!(call, 'relative')).rejects.toMatchObject({ code: 'directory/invalid-path' })
  await expect(picker.list!(call, path.join(folder, 'none'))).rejects.toMatchObject({ code: 'directory/ENOENT' })
})

test.runIf(process.platform === 'linux')('the system dialog answers the folder, nothing when cancelled', async () => {
  vi.stubEnv('DISPLAY', ':0')
  vi.stubEnv('PATH', folder)
  await expect(picker.pick!(call)).rejects.toMatchObject({ code: 'directory/no-dialog' })
  for (const [script, answer] of [
    ['echo "/some folder"', '/some folder'],
    ['exit 1', null],
  ] as const) {
    writeFileSync(path.join(folder, 'zenity'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    expect(await picker.pick!(call)).toBe(answer)
  }
})
