/*
 * Runs AutomationHistory against real SQLite, in memory where only the queries matter and in a
 * file where restarts, permissions or damage do. A restart is played by closing one instance and
 * opening another on the same path. Failures are brought about from outside, by moving the folder,
 * overwriting bytes or making `prepare` throw, and the tests then watch whether the next operation
 * recovers or refuses.
 */
import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { onSetAside } from 'durable-files'
import { expect, onTestFinished, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import type { AutomationRun } from './history.ts'
import { AutomationHistory } from './history.ts'
import type { AutomationDefinition } from './schedule.ts'

function open(file = ':memory:'): AutomationHistory {
  const history = new AutomationHistory(file)
  // A test may close the history itself as well, since a second `close()` returns at once.
  onTestFinished(() => history.close())
  return history
}

/**
 * Unless told otherwise, runs share one start time, so their order on a page is decided by the id
 * alone, descending.
 */
const run = (id: string, given: Partial<AutomationRun> = {}): AutomationRun => ({
  id,
  automationId: 'a',
  title: 'Look',
  sessionId: null,
  startedAt: '2027-01-01T09:00:00.000Z',
  completedAt: null,
  status: 'running',
  error: null,
  scheduledAt: null,
  ...given,
})

const task = (id: string) => ({ id, revision: 2 }) as AutomationDefinition

async function pages(history: AutomationHistory, limit?: number): Promise<string[][]> {
  const found: string[][] = []
  // `undefined` asks for the first page and `null` says that there is no further one, so the two
  // must not be mixed up.
  for (let cursor: string | undefined | null; cursor !== null; ) {
    const { runs, nextCursor } = await history.page('a', cursor, limit)
    found.push(runs.map(({ id }) => id))
    cursor = nextCursor
  }
  return found
}

test('ten thousand runs are read page by page, none twice and none left out', async () => {
  const history = open()
  // Every third starts in the same moment as the one before it.
  const minute = (index: number) => new Date(Date.UTC(2027, 0, 1, 0, index - Number(index % 3 === 1))).toISOString()
  // Equal times make the id decide, and such a pair can fall across two pages: run_09700 ends the
  // third page and run_09699, of the same minute, begins the fourth. The padding makes the order
  // of the ids as text that of their numbers.
  const all = Array.from({ length: 10_000 }, (_, index) =>
    run(`run_${String(index).padStart(5, '0')}`, { startedAt: minute(index), status: 'completed' }),
  )
  await history.migrate(all)
  // Runs that are already there under the same task are skipped, so a repeated migration adds
  // nothing.
  await history.migrate(all)
  await history.put([run('run_other', { automationId: 'b' })])
  const found = await pages(history, 100)
  // The last page is exactly full. One row more than the limit is asked for, so its absence ends
  // the reading without an empty page 101.
  expect(found).toHaveLength(100)
  expect(found.flat()).toEqual(all.map(({ id }) => id).reverse())
})

test('a start that changes nothing leaves the file as it was, and need not wait for the disk', async () => {
  const file = path.join(testFolder(), 'history.sqlite')
  const start = async () => {
    const history = new AutomationHistory(file)
    await history.interruptRunning()
    await history.close()
    return readFileSync(file)
  }
  // The first start creates the tables and sets the version; the second must find nothing to
  // write, down to the byte.
  expect(await start()).toEqual(await start())
})

test('what is no page is refused', async () => {
  const history = open()
  for (const limit of [0, 101, 2.5, Number.NaN]) {
    await expect(history.page('a', undefined, limit)).rejects.toThrow('invalid history limit')
  }
  const encoded = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
  // A place is two non-empty texts, so one part alone or a number is refused. The last one has the
  // right shape but is too long: its 2008 bytes of JSON become 2678 characters, over the limit of
  // 2048.
  for (const cursor of [
    '',
    '?',
    encoded(['x']),
    encoded(['x', '']),
    encoded(['x', 1]),
    encoded(['x', 'y'.repeat(2000)]),
  ]) {
    await expect(history.page('a', cursor)).rejects.toThrow('invalid history cursor')
  }
})

test('runs that were kept elsewhere come whole or not at all', async () => {
  const history = open()
  await history.put([run('taken', { automationId: 'b' })])
  // `new` is inserted before `taken` turns out to belong to task b; the rollback takes it out
  // again.
  await expect(history.migrate([run('new'), run('taken')])).rejects.toThrow('automation history migration conflict')
  expect(await pages(history)).toEqual([[]])
})

posixTest('a claim stands until it is finished, and what a stopped process has left is no longer running', async () => {
  const file = path.join(testFolder(), 'profile/history.sqlite')
  const first = new AutomationHistory(file)
  await first.claim(task('a'), run('claimed', { sessionId: 's' }))
  // The run `again` goes in before its claim fails on the task's key, and is rolled back with it.
  // The page further down therefore holds two runs only.
  await expect(first.claim(task('a'), run('again'))).rejects.toThrow('UNIQUE')
  await first.put([run('by hand', { startedAt: '2027-01-01T08:00:00.000Z' })])
  await first.close()
  await first.close()
  await expect(first.page('a')).rejects.toThrow('automation history closed')
  expect([statSync(file).mode & 0o777, statSync(path.dirname(file)).mode & 0o777]).toEqual([0o600, 0o700])

  const second = open(file)
  expect(await second.pendingClaims()).toEqual([{ task: task('a'), runId: 'claimed' }])
  // This comes before `interruptRunning`, which looks only at runs still marked as running. The
  // claimed run is failed already by then and keeps its own reason.
  await second.finishClaim('a', true)
  await second.interruptRunning()
  await second.removeSession('s')
  expect(await second.pendingClaims()).toEqual([])
  const ended = { status: 'failed', completedAt: expect.any(String), sessionId: null }
  expect((await second.page('a')).runs).toMatchObject([
    { id: 'claimed', ...ended, error: 'automation claim interrupted before dispatch' },
    { id: 'by hand', ...ended, error: 'automation execution interrupted; dispatch was not replayed' },
  ])
})

test('a disk that goes away and comes back costs no restart', async () => {
  const home = path.join(testFolder(), 'home')
  const dead = new Set<DatabaseSync>()
  const databases: DatabaseSync[] = []
  const history = new AutomationHistory(path.join(home, 'history.sqlite'), (place) => {
    const database = new DatabaseSync(place)
    const { prepare } = database
    database.prepare = (statement) => {
      // Code 10 is what the history takes for a lost disk, which makes it open the file anew. Only
      // handles in `dead` fail, so a new one works.
      if (dead.has(database)) throw Object.assign(new Error('disk I/O error'), { errcode: 10 })
      return prepare.call(database, statement)
    }
    databases.push(database)
    return database
  })
  onTestFinished(() => history.close())
  await history.put([run('before')])
  // What was open on a disk that was pulled out stays dead.
  dead.add(databases[0]!)
  renameSync(home, `${home}-gone`)
  // The first call loses the old handle and fails to reopen; the second starts from that failed
  // opening and has to try again instead of giving up for good.
  for (const _ of [1, 2]) await expect(history.page('a')).rejects.toThrow('no such file')
  expect(existsSync(home)).toBe(false)
  renameSync(`${home}-gone`, home)
  await history.put([run('later')])
  expect((await pages(history)).flat()).toEqual(['later', 'before'])
})

test('a damaged database is set aside and told of once, at the start and later', async () => {
  const told: string[] = []
  onTestFinished(onSetAside(({ copy }) => told.push(copy)))
  const file = path.join(testFolder(), 'history.sqlite')
  writeFileSync(file, 'no database')
  const history = open(file)
  // Both calls meet the same failed opening. Whichever comes first replaces the file and the other
  // waits for the new one, so a single copy is set aside.
  await Promise.all([history.interruptRunning(), history.pendingClaims()])
  // Enough runs to give the file pages beyond the first, which are overwritten below.
  for (let index = 0; index < 100; index += 1) await history.put([run(`${index}`)])
  await history.close()
  expect(told.map((copy) => readFileSync(copy, 'utf8'))).toEqual(['no database'])

  // All pages but the first, which says where the tables are.
  writeFileSync(file, readFileSync(file).fill(7, 4096))
  const again = open(file)
  // The work that met the damage is run once more on the new database, so the caller sees no
  // error, but the hundred older runs are gone from the history.
  await again.claim(task('a'), run('new'))
  expect((await again.page('a')).runs).toMatchObject([{ id: 'new' }])
  expect(told).toHaveLength(2)
})

test('a file of a later version is left alone', async () => {
  const file = path.join(testFolder(), 'history.sqlite')
  const later = new DatabaseSync(file)
  later.exec('PRAGMA user_version = 2')
  later.close()
  const history = open(file)
  await expect(history.interruptRunning()).rejects.toThrow('unsupported automation history version')
  // This error carries no SQLite code, so it counts neither as damage nor as a lost disk: the file
  // is not replaced, and later operations get the same refusal.
  await expect(history.page('a')).rejects.toThrow('unsupported automation history version')
})
