/*
 * Exercises the workspace registry through its plugin, with real files in a temporary home. Each
 * `start` builds a registry of its own in memory, so two of them in one test act as two hosts that
 * share the files, and one started later shows what has reached the disk. The headers passed to
 * `start` are the conversations that such a host knows, from which a workspace takes those of its
 * folder. The damaged and outdated files are written by hand, past the registry.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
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

/**
 * The sessions service is a stub that can answer `list` and nothing else, with headers that stay
 * the same for the life of this registry. The logger gets an exporter that drops what it is given.
 */
async function start(stored: { id: string; cwd: string; origin?: string }[] = []) {
  const root = new Context()
  root.logger.exporter({ export: () => undefined })
  root.provide('sessions', { list: async () => stored.map((header) => ({ header })) } as never)
  await root.plugin(plugin)
  return root.workspaceRegistry
}

test('workspaces outlive the host, and hosts of one home lose nothing of each other', async () => {
  const [one, other] = [await start(), await start()]
  const folder = path.join(home, 'project')
  // Three changes from two registries overlap here. Each takes the file lock and starts from what
  // the file then says, so the pin by `other` must not wipe out the workspace or the archived id
  // that `one` writes.
  const [workspace] = await Promise.all([one.create(folder), other.pinSession('a'), one.archiveSession('b')])
  // `/.` resolves to the same folder, so the existing workspace is answered and the title "Again"
  // is ignored.
  expect(await other.create(`${folder}/.`, 'Again')).toMatchObject({ id: workspace.id, title: 'project' })
  await workspace.attachSession('a')
  await workspace.attachSession('b')
  await workspace.detachSession('a')
  await other.rename(workspace.id, ' Plans ')
  await one.unarchiveSession('b')

  // Windows has one folder under both names.
  const cwd = process.platform === 'win32' ? folder.toUpperCase() : folder
  // "c" has the right folder, but the list just after the start still shows what the file says:
  // "a" was detached, which leaves "b".
  const next = await start([{ id: 'c', cwd }])
  expect(next.list()).toMatchObject([{ path: folder, title: 'Plans', sessionIds: ['b'] }])
  expect(next.describe()).toMatchObject({ pinnedSessionIds: ['a'], archivedSessionIds: [] })
  // Taken before the deletion, so that its `detachSession` can be tried on a workspace that is
  // gone: this resolves, where `rename` of an unknown id rejects.
  const [deleted] = next.list()
  await next.delete(workspace.id)
  await deleted!.detachSession('b')
  // The new workspace starts afresh: the title comes from the folder again, and "c" is taken in
  // because its `cwd` matches. "b" is not among the stored sessions, so it does not return.
  expect(await next.create(folder)).toMatchObject({ title: 'project', sessionIds: ['c'] })
  await expect(next.create(path.join(home, 'none'))).rejects.toThrow('There is no folder')
  await expect(next.rename('none', 'x')).rejects.toThrow('no longer exists')
})

test('a session that comes to a workspace costs one line, which counts as long as the file stands', async () => {
  const file = path.join(home, 'workspaces.json')
  const [one, other] = [await start(), await start()]
  const workspace = await one.create(path.join(home, 'project'))
  const text = readFileSync(file, 'utf8')
  for (const id of ['a', 'b']) await workspace.attachSession(id)
  // Attaching goes to the `.added` file beside this one, so the main file keeps its text to the
  // byte.
  expect(readFileSync(file, 'utf8')).toBe(text)
  // What a crash has left of the last line takes no other with it.
  appendFileSync(`${file}.added`, '\n{"workspaceId":')
  await workspace.attachSession('c')
  const sessionIds = ['c', 'b', 'a']
  expect((await start()).list()).toMatchObject([{ sessionIds }])
  // `other` last saw the file before any session was attached. Its pin therefore reads file and
  // lines anew and writes one whole file, which is how the three added ids get into `items` below.
  await other.pinSession('a')
  expect([other.workspaceOf('b'), other.workspaceOf('d')]).toEqual([workspace.id, undefined])
  expect(JSON.parse(readFileSync(file, 'utf8')).items).toMatchObject([{ sessionIds }])
  // Somebody who knows nothing of such lines has written the file.
  await workspace.attachSession('d')
  // The old text has no sessions, and the added line for "d" was made for a later text, so it no
  // longer counts.
  writeFileSync(file, text)
  // Faking just these two timers leaves promises and file access running as usual, which the
  // registry needs to finish its work.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const cwd = workspace.path
  // Of these three, "d" alone may be taken in: "e" comes from a subagent and "f" lies in another
  // folder.
  const next = await start([
    { id: 'd', cwd },
    { id: 'e', cwd, origin: 'subagent' },
    { id: 'f', cwd: home },
  ])
  expect(next.list()).toMatchObject([{ sessionIds: [] }])
  vi.advanceTimersByTime(5000)
  await vi.waitFor(() => expect(next.list()).toMatchObject([{ sessionIds: ['d'] }]))
})

test('workspaces are put in another order', async () => {
  const registry = await start()
  const ids: Record<string, string> = {}
  for (const name of ['a', 'b', 'c']) {
    mkdirSync(path.join(home, name))
    ids[name] = (await registry.create(path.join(home, name))).id
  }
  const order = () => registry.list().map(({ title }) => title)
  // From a, b, c the move takes "c" out and puts it before "a"; without an anchor, two lines on,
  // it goes behind the rest.
  await registry.insertBefore(ids.c!, ids.a)
  expect(order()).toEqual(['c', 'a', 'b'])
  await registry.insertBefore(ids.c!)
  expect(order()).toEqual(['a', 'b', 'c'])
  await expect(registry.insertBefore(ids.c!, 'none')).rejects.toThrow('no longer exists')
})

const item = { workspaceId: 'w', path: '/work', title: 'Work', createdAt: '', sessionIds: ['a'] }

test.each([
  ['half a file', '{"items": [', { items: [], pinnedSessionIds: [] }],
  ['another value', 'null', { items: [], pinnedSessionIds: [] }],
  [
    'single faults',
    JSON.stringify({ items: [{ ...item, sessionIds: ['a', 5] }, { title: 1 }], pinnedSessionIds: [5, 'a'] }),
    { items: [item], pinnedSessionIds: ['a'] },
  ],
])('%s costs only what is damaged, and all of it is kept', async (_, text, readable) => {
  // The file must be there before `start`, since the registry reads it when it is constructed.
  const file = path.join(home, 'workspaces.json')
  writeFileSync(file, text)
  const registry = await start()
  expect(registry.describe()).toMatchObject(readable)
  const copies = readdirSync(home).filter((name) => name.startsWith('workspaces.json.damaged-'))
  // Exactly one copy is expected, holding the damaged text unchanged, including the entries that
  // the registry has dropped.
  expect(copies.map((name) => readFileSync(path.join(home, name), 'utf8'))).toEqual([text])
  // The id is parsed inside the change, before anything is written, so the refusal leaves the file
  // as it was.
  await expect(registry.pinSession(5 as never)).rejects.toThrow()
  await registry.pinSession('b')
  expect(registry.describe().items).toEqual(readable.items)
})
