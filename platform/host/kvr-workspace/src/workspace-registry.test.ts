import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as plugin from './index.ts'

let home: string

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'workspaces-'))
  mkdirSync(path.join(home, 'project'))
  vi.stubEnv('KVR_HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

async function start(stored: { id: string; cwd: string }[] = []) {
  const root = new Context()
  root.provide('sessions', { list: async () => stored.map((header) => ({ header })) } as never)
  await root.plugin(plugin)
  return root.workspaceRegistry
}

test('workspaces outlive the host, and hosts of one home lose nothing of each other', async () => {
  const [one, other] = [await start(), await start()]
  const folder = path.join(home, 'project')
  const [workspace] = await Promise.all([one.create(folder), other.pinSession('a'), one.archiveSession('b')])
  expect(await other.create(`${folder}/.`, 'Again')).toMatchObject({ id: workspace.id, title: 'project' })
  await workspace.attachSession('a')
  await workspace.attachSession('b')
  await workspace.detachSession('a')
  await other.rename(workspace.id, ' Plans ')
  await one.unarchiveSession('b')

  const next = await start([{ id: 'c', cwd: folder }])
  expect(next.list()).toMatchObject([{ path: folder, title: 'Plans', sessionIds: ['b'] }])
  expect(next.describe()).toMatchObject({ pinnedSessionIds: ['a'], archivedSessionIds: [] })
  const [deleted] = next.list()
  await next.delete(workspace.id)
  await deleted!.detachSession('b')
  expect(await next.create(folder)).toMatchObject({ title: 'project', sessionIds: ['c'] })
  await expect(next.create(path.join(home, 'none'))).rejects.toThrow('There is no folder')
  await expect(next.rename('none', 'x')).rejects.toThrow('no longer exists')
})

test('a damaged file is set aside', async () => {
  const file = path.join(home, 'workspaces.json')
  writeFileSync(file, '{"items": [')
  expect((await start()).list()).toEqual([])
  expect(existsSync(`${file}.damaged`)).toBe(true)
})
