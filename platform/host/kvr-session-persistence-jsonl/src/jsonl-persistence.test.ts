/*
 * Tests the storage of session logs on real files in a temporary folder, mostly through the plugin
 * as a host loads it. `store` and `life` run a whole start and stop, so what one life wrote is
 * what the next one finds, and between them the tests damage, lengthen or move files by hand.
 * `startHost` adds a second process for locks and crashes. Tests of failing disks build
 * `JsonlPersistence` directly and hand it an `openFile` that refuses on demand.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { SessionEvent, SessionHeader, SessionPersistence } from '@kestrove-ai/kvr-session'
import { linesOf, SessionAlreadyOwnedError } from '@kestrove-ai/kvr-session'
import type { LogRecord } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'
import { onSetAside } from 'durable-files'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import * as plugin from './index.ts'
import { JsonlPersistence } from './jsonl-persistence.ts'

let root: string
let logged: LogRecord[]

beforeEach(() => {
  logged = []
  root = mkdtempSync(path.join(tmpdir(), 'sessions-'))
})
afterEach(() => rmSync(root, { recursive: true }))

/** Runs `work` as one life of the host. */
async function life<T>(work: (persistence: SessionPersistence) => Promise<T>): Promise<T> {
  const ctx = new Context()
  ctx.logger.exporter({ export: (record) => void logged.push(record) })
  await ctx.plugin(plugin, { root })
  try {
    return await work(ctx.sessionPersistence)
  } finally {
    // Disposing runs the plugin's `close`, which waits for the logs still open, so `work` closes
    // what it opens. Without this step the next life would find the marks of a crash.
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
    // The header line has no `seq`, and the events count from 1, which the damage done in later
    // tests relies on.
    for (const [index, title] of titles.entries()) log.append(titled(index + 1, title))
    await log.close()
  })
  // The folder between root and id is derived from the working directory, so it is searched for
  // rather than spelled out.
  return globSync(path.join(root, '*', id, 'session.v4.jsonl'))[0]!
}

/** Another host of the same home, once it has done its work. */
async function startHost(work: string) {
  const script = `
    import { Context } from ${JSON.stringify(import.meta.resolve('@kestrove-ai/ravlin'))}
    import * as plugin from ${JSON.stringify(import.meta.resolve('@kestrove-ai/kvr-session-persistence-jsonl'))}
    const ctx = new Context()
    await ctx.plugin(plugin, { root: ${JSON.stringify(root)} })
    ${work}
    console.log('done')
    setInterval(() => {}, 1000)`
  const host = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  // The script prints `done` after its work, so the first output means that the work is finished.
  // Its interval then keeps the process alive, with its locks, until a test kills it.
  await once(host.stdout, 'data')
  return host
}

// The last column holds the titles that must survive. A missing line feed costs nothing, because
// the line itself is whole, while damage inside the line of event 1 costs just `one`.
posixTest.each([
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
  // The second life reads the file instead of memory, which shows that `three` got a line of its
  // own and was not glued to the damaged end.
  await life(async (persistence) => {
    const log = await persistence.open('damaged')
    expect(titlesOf(log.events)).toEqual([...titles, 'three'])
    expect(log.header).toEqual(header('damaged'))
    await log.close()
  })
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

// The first damage breaks the JSON but leaves the `cwd` readable in the text. The second leaves
// zeros of the same length, so the `cwd` has to come from a neighbour whose own `cwd` yields the
// same folder name.
test.each([
  ['a letter', (text: string) => text.replace('"type":"session"', '"type:"session"')],
  [
    'all of it, of which the neighbour knows the folder',
    (text: string) => text.replace(/^.*/, (line) => '\0'.repeat(line.length)),
  ],
])('a first line that lacks %s takes no conversation with it', async (_, damage) => {
  await store('neighbour', 'beside')
  const file = await store('damaged', 'one', 'two')
  const text = damage(readFileSync(file, 'utf8'))
  writeFileSync(file, text)
  // An answer that a crash left beside the log, in the form that `AnswerFile` writes: a line that
  // says whose it is, then one for the part it gained.
  const answer = { turn: 'a', message: { id: 'b', role: 'assistant', provider: '', model: '', content: [] } }
  const words = { index: 0, part: { type: 'text', text: 'half an answer' } }
  writeFileSync(path.join(path.dirname(file), 'answer.jsonl'), `${JSON.stringify(answer)}\n${JSON.stringify(words)}\n`)
  // The index would still know the header, and the damaged line would not be put to the test.
  rmSync(path.join(root, 'index.json'), { force: true })
  const told: string[] = []
  onTestFinished(onSetAside(({ copy }) => told.push(copy)))
  await life(async (persistence) => {
    await persistence.list()
    const info = (await persistence.list()).find(({ header }) => header.id === 'damaged')
    expect(info).toMatchObject({ title: 'two' })
    const log = await persistence.open('damaged')
    expect(log.header).toMatchObject({ id: 'damaged', cwd: '/work' })
    expect(log.events).toHaveLength(2)
    expect(log.interrupted?.message.content).toEqual([words.part])
    await log.close()
  })
  // The damaged file is set aside once, with its text untouched, before a sound one takes its
  // place.
  expect(told.map((copy) => readFileSync(copy, 'utf8'))).toEqual([text])
  expect(readFileSync(file, 'utf8')).toMatch(/^{"type":"session"/)
})

test('the list reads only the logs that have changed', async () => {
  const [unread, read] = [await store('unread', 'before'), await store('read', 'before')]
  const titles = async (persistence: SessionPersistence) =>
    Object.fromEntries((await persistence.list()).map((info) => [info.header.id, info.title]))
  await life(titles)
  // `hidden` is as long as `before`, so the size stays the same and the change goes unseen. It
  // serves as a probe: the title shows up only if the log was really read.
  writeFileSync(unread, readFileSync(unread, 'utf8').replace('before', 'hidden'))
  appendFileSync(read, `${JSON.stringify(titled(2, 'after'))}\n`)
  await life(async (persistence) => {
    expect(await titles(persistence)).toEqual({ unread: 'before', read: 'before' })
    // `list` answers from what is known without looking at sizes; `refresh` compares them and
    // reads the log that grew. A second `refresh` finds nothing new.
    expect(await persistence.refresh()).toBe(true)
    expect(await titles(persistence)).toEqual({ unread: 'before', read: 'after' })
    expect(await persistence.refresh()).toBe(false)
  })
  // Without an index there is nothing to compare with, so both logs are read and `hidden` comes to
  // light.
  rmSync(path.join(root, 'index.json'))
  expect(await life(titles)).toEqual({ unread: 'hidden', read: 'after' })

  // Another host of the same home adds and removes sessions too.
  await life(async (persistence) => {
    // This fills the memory of the running host. The next `list` still has to follow the folders
    // on disk, dropping the one removed and reading the one that `store` adds from a life of its
    // own.
    expect(await persistence.list()).toHaveLength(2)
    rmSync(path.dirname(unread), { recursive: true })
    await store('new', 'begun')
    expect(await titles(persistence)).toEqual({ read: 'after', new: 'begun' })
  })
})

test('after a crash the list tells how the open sessions ended, and what was half made is gone', async () => {
  await store('worked', 'before')
  await life((persistence) => persistence.list())
  // The index says `before` at this point, and `list` does not check the size of a session it
  // knows. The title `after` can appear only because the open session was marked and the mark
  // outlived the kill.
  const crashed = await startHost(`
    const log = await ctx.sessionPersistence.open('worked')
    log.append(${JSON.stringify(titled(2, 'after'))})
    await log.flush()`)
  crashed.kill('SIGKILL')
  await once(crashed, 'exit')
  const half = path.join(root, 'work-0', 'half')
  mkdirSync(half, { recursive: true })
  writeFileSync(path.join(half, '.session.v4.jsonl.1.tmp'), '{"type":"session"')
  // `refresh` spares a folder changed since this process started, as another host may be making
  // it. The old time stamp makes this one count as left over.
  utimesSync(half, 0, 0)
  await life(async (persistence) => {
    expect(await persistence.list()).toMatchObject([{ title: 'after' }])
    expect(await persistence.refresh()).toBe(false)
  })
  expect(existsSync(half)).toBe(false)
  expect(globSync('*.opened', { cwd: root })).toEqual([])
})

test('one entry or log of another shape leaves the others in the list', async () => {
  const files = [await store('right', 'one'), await store('wrong', 'two'), await store('none', 'three')]
  await life((persistence) => persistence.list())
  const index = path.join(root, 'index.json')
  const entries = JSON.parse(readFileSync(index, 'utf8'))
  // Two index entries are spoilt, so their logs have to be read instead. The log of `wrong` has
  // gained an event without data, which costs that event alone; the log of `none` has a header
  // without an id and cannot be listed.
  entries.wrong.info = { title: 5 }
  entries.none = null
  writeFileSync(index, JSON.stringify(entries))
  appendFileSync(files[1]!, '{"seq":2,"time":"2027-01-02T00:00:00.000Z","type":"session/title"}\n')
  writeFileSync(files[2]!, '{"type":"session","version":4}\n')
  await life(async (persistence) => {
    // Each log is read once, however many ask at the same time.
    for (const list of [...(await Promise.all([persistence.list(), persistence.list()])), await persistence.list()]) {
      expect(list.map(({ title }) => title).sort()).toEqual(['one', 'two'])
    }
    // A log that could not be understood makes the list incomplete, and deleting that session
    // makes it whole again.
    expect(persistence.isWhole).toBe(false)
    await persistence.deleteSession('none')
    expect(persistence.isWhole).toBe(true)
  })
  // Three lists were asked for, two of them at once, yet each problem is reported a single time.
  expect(logged).toHaveLength(3)
})

test('a log that is longer than a text can be stays in the list, and goes on', async () => {
  const file = await store('long', 'one')
  // Six gaps of 100 MiB make 629,145,600 bytes, beyond the roughly 536 million characters that a
  // V8 string can hold. The log therefore cannot be turned into one string, while the line feeds
  // keep each single line below that limit.
  const gap = 100 * 1024 * 1024
  for (let gaps = 1; gaps <= 6; gaps += 1) {
    // Takes no room on the disk.
    truncateSync(file, statSync(file).size + gap)
    appendFileSync(file, '\n')
  }
  appendFileSync(file, `${JSON.stringify(titled(2, 'two'))}\n`)
  await life(async (persistence) => {
    expect((await persistence.list()).map(({ title }) => title)).toEqual(['two'])
    const log = await persistence.open('long')
    log.append(titled(3, 'three'))
    await log.close()
    expect((await persistence.list()).map(({ title }) => title)).toEqual(['three'])
  })
})

test('what a full disk refuses is said, and written once there is room', async () => {
  let isFull = false
  const openFile = async (...args: Parameters<typeof open>) => {
    const handle = await open(...args)
    const write = handle.write.bind(handle) as (...args: unknown[]) => Promise<{ bytesWritten: number }>
    // A disk takes what still fits before it refuses the rest.
    const full = async (bytes: Buffer, from: number, length: number, at: number) => {
      if (!isFull) return write(bytes, from, length, at)
      // Half of the bytes do reach the file, so a retry has to write over them from the same
      // position. Appending would leave a torn piece in front of the repeated line.
      await write(bytes, from, length >> 1, at)
      throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
    }
    return Object.assign(handle, { write: full })
  }
  const errors = vi.fn()
  const persistence = new JsonlPersistence(root, { error: errors, warn: errors } as never, openFile as typeof open)
  const log = await persistence.create(header('full'), [titled(1, 'one')])
  const said: (string | undefined)[] = []
  log.onUnsaved = () => said.push(log.unsaved)
  isFull = true
  log.append(titled(2, 'two'))
  log.append(titled(3, 'three'))
  expect(await log.flush()).toBe(false)
  isFull = false
  expect(await log.flush()).toBe(true)
  // The listener hears of the change to unsaved and of the change back, not of each event that
  // waits.
  expect(said).toEqual(['The disk is full.', undefined])
  expect(errors).toHaveBeenCalledOnce()
  await log.close()
  const lines = [...linesOf((await persistence.read('full'))!)]
  // The header has no `seq`, hence the leading `undefined`. Events 2 and 3 must stand there once
  // each and in order, despite the failed attempt.
  expect(lines.map((line) => JSON.parse(line).seq)).toEqual([undefined, 1, 2, 3])
})

test('a log goes on once its disk is back, and says until then that something waits', async () => {
  const handles: FileHandle[] = []
  const openFile = async (...args: Parameters<typeof open>) => {
    handles.push(await open(...args))
    return handles.at(-1)!
  }
  const logger = { error: vi.fn(), warn: vi.fn() }
  const persistence = new JsonlPersistence(root, logger as never, openFile)
  const log = await persistence.create(header('pulled'), [titled(1, 'one')])
  const folder = path.dirname(globSync(path.join(root, '*', 'pulled', 'session.v4.jsonl'))[0]!)
  // What was open on a disk that was pulled out is dead, also after it comes back.
  await handles[0]!.close()
  // Giving up the dead handle fails as well, and that failure must not keep the log from opening
  // its file anew.
  vi.spyOn(handles[0]!, 'close').mockRejectedValue(new Error('EBADF: bad file descriptor, close'))
  renameSync(folder, `${folder}-gone`)
  log.append(titled(2, 'two'))
  expect(await log.flush()).toBe(false)
  // By now the folder is gone too, so a new opening fails, and event 2 must go on waiting through
  // repeated attempts.
  expect(await log.flush()).toBe(false)
  expect(log.unsaved).toContain('Its file cannot be written')
  renameSync(`${folder}-gone`, folder)
  expect(await log.flush()).toBe(true)
  expect(log.unsaved).toBeUndefined()
  log.append(titled(3, 'three'))
  await log.close()
  const lines = [...linesOf((await persistence.read('pulled'))!)]
  expect(lines.map((line) => JSON.parse(line).seq)).toEqual([undefined, 1, 2, 3])
  await persistence.close()
})

test.each(['EACCES', 'EBUSY'])(
  'a log that can only be read (%s) takes what waits once it can be written',
  async (code) => {
    await store('locked', 'one')
    let isLocked = true
    const openFile = async (file: string, flags: string) => {
      // Refusing just `r+` leaves reading possible, so the log opens and shows its title.
      if (isLocked && flags === 'r+') throw Object.assign(new Error('permission denied'), { code })
      return open(file, flags)
    }
    const logger = { error: vi.fn(), warn: vi.fn() }
    const persistence = new JsonlPersistence(root, logger as never, openFile as typeof open)
    const log = await persistence.open('locked')
    expect(log.info.title).toBe('one')
    // Nothing waits yet, so a flush succeeds although the file cannot be written. The refusal
    // matters from the first append on.
    expect(await log.flush()).toBe(true)
    expect(log.unsaved).toBeUndefined()
    log.append(titled(2, 'two'))
    expect(await log.flush()).toBe(false)
    expect(log.unsaved).toBe(`Its file cannot be written (${code}).`)
    isLocked = false
    expect(await log.flush()).toBe(true)
    await log.close()
    expect((await persistence.readLog('locked'))?.info.title).toBe('two')
    await persistence.close()
  },
)

test('a conversation begins also while a scanner on Windows reads its new file', async () => {
  let isScanned = true
  const openFile = async (file: string, flags: string) => {
    // The file can be created but not yet opened again for writing. `create` must succeed all the
    // same, and event 2 has to find its way into the file once the scan is over.
    if (isScanned && flags === 'r+') throw Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' })
    return open(file, flags)
  }
  const persistence = new JsonlPersistence(root, { error: vi.fn(), warn: vi.fn() } as never, openFile as typeof open)
  const log = await persistence.create(header('new'), [titled(1, 'one')])
  isScanned = false
  log.append(titled(2, 'two'))
  await log.close()
  expect((await persistence.readLog('new'))?.events).toEqual([titled(1, 'one'), titled(2, 'two')])
  await persistence.close()
})

test('after a kill only what was open then is read again, however many sessions have ended before', async () => {
  await store('first', 'one')
  await life((persistence) => persistence.refresh())
  // Closing `ended` notes its end and removes its mark, while `open` is merely flushed and stays
  // marked. The last `claim` leaves a lock on `ended` but no mark, so that session must not count
  // as open.
  const killed = await startHost(`
    await ctx.sessionPersistence.list()
    for (const id of ['ended', 'open']) {
      const log = await ctx.sessionPersistence.create({ ...${JSON.stringify(header(''))}, id }, [])
      log.append(${JSON.stringify(titled(1, 'before'))})
      await (id === 'open' ? log.flush() : log.close())
    }
    await ctx.sessionPersistence.claim('ended')`)
  killed.kill('SIGKILL')
  await once(killed, 'exit')
  for (const id of ['ended', 'open']) {
    const [file] = globSync(path.join(root, '*', id, 'session.v4.jsonl'))
    // The replacement has the same length, so a title of `hidden` tells that the log was read and
    // `before` that the index was believed.
    writeFileSync(file!, readFileSync(file!, 'utf8').replace('before', 'hidden'))
  }
  const added = path.join(root, 'index.json.added')
  // A kill in the middle of a write leaves a torn last line, which must not cost the entries
  // before it.
  writeFileSync(added, `${readFileSync(added, 'utf8')}\n{"folder":"torn`)
  await life(async (persistence) => {
    const titles = (await persistence.list()).map((info) => [info.header.id, info.title])
    expect(Object.fromEntries(titles)).toEqual({ first: 'one', ended: 'before', open: 'hidden' })
  })
})

test('a log of the former version is listed and goes on in a new one, and itself stays as it is', async () => {
  const folder = path.join(root, '_no-cwd', 'former')
  const [former, current] = ['session.v2.jsonl', 'session.v4.jsonl'].map((name) => path.join(folder, name))
  // The former header has a number for `createdAt` and no `cwd`. On opening, 1 millisecond becomes
  // `1970-01-01T00:00:00.001Z` and the preset `code` becomes `ptc`.
  const first = { type: 'session', version: 2, id: 'former', createdAt: 1, isSeeded: false, agentPreset: 'code' }
  const text = `${JSON.stringify(first)}\n${JSON.stringify(titled(1, 'one'))}\n`
  mkdirSync(folder, { recursive: true })
  writeFileSync(former!, text)
  await life(async (persistence) => {
    expect(await persistence.list()).toMatchObject([{ header: { id: 'former' }, title: 'one' }])
    const log = await persistence.open('former')
    expect(log.header).toMatchObject({ version: 4, createdAt: '1970-01-01T00:00:00.001Z', agentPreset: 'ptc' })
    log.append(titled(2, 'two'))
    expect(await persistence.flush()).toBe(true)
    // The new file takes over the whole history: its header, the event from the former log and the
    // one just appended.
    expect(readFileSync(current!, 'utf8').trim().split('\n')).toHaveLength(3)
    await log.close()
  })
  expect(readFileSync(former!, 'utf8')).toBe(text)
  await life(async (persistence) => {
    expect(await persistence.list()).toMatchObject([{ title: 'two' }])
    // Both files have to go, since a former log left behind would count again and bring the
    // session back.
    await persistence.deleteSession('former')
    expect(await persistence.list()).toEqual([])
  })
})

test('a session belongs to one process until that process ends', async () => {
  await store('shared')
  const other = await startHost("await ctx.sessionPersistence.open('shared')")
  await life(async (persistence) => {
    await expect(persistence.open('shared')).rejects.toThrow(SessionAlreadyOwnedError)
    await expect(persistence.deleteSession('shared')).rejects.toThrow(SessionAlreadyOwnedError)
    // A killed process cannot release anything itself, so the claim has to end with the process
    // for the next `open` to succeed.
    other.kill('SIGKILL')
    await once(other, 'exit')
    await (await persistence.open('shared')).close()
  })
})

test('a deletion succeeds whatever is left of the session, and no id leaves the folder', async () => {
  const file = await store('gone')
  await store('kept')
  // The folder is still there but its log is not, as after a deletion that was cut short. Deleting
  // must clear the rest, and a second deletion finds nothing and succeeds too.
  rmSync(file)
  await life(async (persistence) => {
    await persistence.deleteSession('gone')
    await persistence.deleteSession('gone')
    expect(await persistence.read('gone')).toBeUndefined()
    expect(await persistence.list()).toHaveLength(1)
    // As parts of a path, these ids would lead to another session, a nested folder or the parent
    // folder itself, so they are refused before anything is touched.
    for (const id of ['../kept', 'a/b', '', '.']) {
      await expect(persistence.deleteSession(id)).rejects.toThrow('invalid session id')
      await expect(persistence.create(header(id), [])).rejects.toThrow('invalid session id')
    }
  })
})
