import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, globSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { SessionEvent, SessionHeader, SessionPersistence } from '@kestrove-ai/kvr-session'
import { SessionAlreadyOwnedError } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test } from 'vitest'
import * as plugin from './index.ts'

let root: string

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'sessions-'))
})
afterEach(() => rmSync(root, { recursive: true }))

/** Runs `work` as one life of the host. */
async function life<T>(work: (persistence: SessionPersistence) => Promise<T>): Promise<T> {
  const ctx = new Context()
  await ctx.plugin(plugin, { root })
  try {
    return await work(ctx.sessionPersistence)
  } finally {
    await ctx.fiber.dispose()
  }
}

const header = (id: string): SessionHeader => ({ version: 4, id, createdAt: '2027-01-01T00:00:00.000Z', cwd: '/work' })

const titled = (seq: number, title: string): SessionEvent => ({
  seq,
  time: '2027-01-02T00:00:00.000Z',
  type: 'session/title',
  data: { title, source: { kind: 'user' } },
})

async function store(id: string, ...titles: string[]): Promise<string> {
  await life(async (persistence) => {
    const log = await persistence.create(header(id), [])
    for (const [index, title] of titles.entries()) log.append(titled(index + 1, title))
    await log.close()
  })
  return globSync(path.join(root, '*', id, 'session.v4.jsonl'))[0]!
}

test.each([
  ['half a line', (text: string) => `${text}{"seq":3,"ti`, ['one', 'two']],
  ['a line without its line feed', (text: string) => text.slice(0, -1), ['one', 'two']],
  ['zeros of a lost page', (text: string) => `${text}\0\0\0\0`, ['one', 'two']],
  ['a damaged line in the middle', (text: string) => text.replace('{"seq":1', '{"s\0q":1'), ['two']],
])('%s costs nothing but itself', async (_, damage, titles) => {
  const file = await store('damaged', 'one', 'two')
  writeFileSync(file, damage(readFileSync(file, 'utf8')))
  const titlesOf = (events: readonly SessionEvent[]) => events.map((event) => (event.data as { title: string }).title)
  await life(async (persistence) => {
    const log = await persistence.open('damaged')
    expect(titlesOf(log.events)).toEqual(titles)
    log.append(titled(3, 'three'))
    expect(await log.flush()).toBe(true)
    expect((await persistence.list())[0]?.title).toBe('three')
    await log.close()
  })
  await life(async (persistence) => {
    const log = await persistence.open('damaged')
    expect(titlesOf(log.events)).toEqual([...titles, 'three'])
    expect(log.header).toEqual(header('damaged'))
    await log.close()
  })
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('the list reads only the logs that have changed', async () => {
  const [unread, read] = [await store('unread', 'before'), await store('read', 'before')]
  const titles = async (persistence: SessionPersistence) =>
    Object.fromEntries((await persistence.list()).map((info) => [info.header.id, info.title]))
  await life(titles)
  writeFileSync(unread, readFileSync(unread, 'utf8').replace('before', 'hidden'))
  appendFileSync(read, `${JSON.stringify(titled(2, 'after'))}\n`)
  expect(await life(titles)).toEqual({ unread: 'before', read: 'after' })
  rmSync(path.join(root, 'index.json'))
  expect(await life(titles)).toEqual({ unread: 'hidden', read: 'after' })

  // Another host of the same home adds and removes sessions too.
  await life(async (persistence) => {
    expect(await persistence.list()).toHaveLength(2)
    rmSync(path.dirname(unread), { recursive: true })
    await store('new', 'begun')
    expect(await titles(persistence)).toEqual({ read: 'after', new: 'begun' })
  })
})

test('a session belongs to one process until that process ends', async () => {
  await store('shared')
  const script = `
    import { Context } from ${JSON.stringify(import.meta.resolve('@kestrove-ai/ravlin'))}
    import * as plugin from ${JSON.stringify(import.meta.resolve('@kestrove-ai/kvr-session-persistence-jsonl'))}
    const ctx = new Context()
    await ctx.plugin(plugin, { root: ${JSON.stringify(root)} })
    await ctx.sessionPersistence.open('shared')
    console.log('open')
    setInterval(() => {}, 1000)`
  const other = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  await once(other.stdout, 'data')
  await life(async (persistence) => {
    await expect(persistence.open('shared')).rejects.toThrow(SessionAlreadyOwnedError)
    await expect(persistence.deleteSession('shared')).rejects.toThrow(SessionAlreadyOwnedError)
    other.kill('SIGKILL')
    await once(other, 'exit')
    await (await persistence.open('shared')).close()
  })
})

test('a deletion succeeds whatever is left of the session, and no id leaves the folder', async () => {
  const file = await store('gone')
  await store('kept')
  rmSync(file)
  await life(async (persistence) => {
    await persistence.deleteSession('gone')
    await persistence.deleteSession('gone')
    expect(await persistence.read('gone')).toBeUndefined()
    expect(await persistence.list()).toHaveLength(1)
    for (const id of ['../kept', 'a/b', '', '.']) {
      await expect(persistence.deleteSession(id)).rejects.toThrow('invalid session id')
      await expect(persistence.create(header(id), [])).rejects.toThrow('invalid session id')
    }
  })
})
