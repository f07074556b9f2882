/*
 * Tests the journal against real files in a temporary folder, with the host's removal replaced by
 * small functions. They confirm the intent, fail before or after it, or never confirm it, and the
 * tests then look at the records that remain. Damaged journals are written by hand to show that
 * they block deletion until they are replaced.
 */
import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { onSetAside } from 'durable-files'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import type { RemoveSession } from './session-deletion.ts'
import { SessionDeletionJournal } from './session-deletion.ts'

/**
 * The default removal records the intent and does nothing more, which the journal takes for a
 * successful deletion.
 */
function journal(remove: RemoveSession = (_id, recordIntent) => recordIntent(), files = {}) {
  const folder = testFolder(files)
  const file = path.join(folder, 'session-deletions.json')
  return { folder, file, journal: new SessionDeletionJournal(file, remove) }
}

/**
 * Padding with zeros makes a valid operation id out of a short session id of hex characters: "a"
 * becomes "a" and 35 zeros, 36 characters in all.
 */
const record = (sessionId: string, state: string, more = {}) => ({
  sessionId,
  operationId: sessionId.padEnd(36, '0'),
  state,
  acknowledged: [],
  ...more,
})

posixTest(
  'the intent is on the disk before anything goes; the next start finishes what has failed, and goes on past what fails again',
  async () => {
    const seen: string[] = []
    let isBroken = true
    const { file, journal: deletions } = journal(async (id, recordIntent) => {
      await recordIntent()
      // Reads the file from within the removal, which shows that the intent is written by the time
      // `recordIntent` resolves.
      seen.push(`${id} ${JSON.parse(readFileSync(file, 'utf8')).at(-1).state}`)
      if (isBroken || id === 'c') throw new Error(`${id} is in use`)
    })
    for (const id of ['a', 'b', 'c']) await expect(deletions.delete(id)).rejects.toThrow(`${id} is in use`)
    const before = await deletions.read()
    isBroken = false
    const failures: string[] = []
    await deletions.recover((cause) => failures.push(String(cause)))
    expect(failures).toEqual(['Error: c is in use'])
    expect(seen.slice(0, 3)).toEqual(['a pending', 'b pending', 'c pending'])
    // The recovery reuses the pending records, so the operation ids are the same as before and no
    // record is added.
    expect(await deletions.read()).toEqual(
      before.map((old) => (old.sessionId === 'c' ? old : { ...old, state: 'done' })),
    )
    expect(statSync(file).mode & 0o777).toBe(0o600)
  },
)

test('a refusal leaves no trace, and a host that removes nothing is not believed', async () => {
  const { journal: deletions } = journal(async (id) => {
    if (id === 'busy') throw new Error('busy')
  })
  // "busy" fails before the intent, "a" returns without recording one, and "../a" is refused
  // before the host is asked. None of them writes to the journal.
  await expect(deletions.delete('busy')).rejects.toThrow('busy')
  await expect(deletions.delete('a')).rejects.toThrow('Host did not confirm session deletion')
  await expect(deletions.delete('../a')).rejects.toThrow('invalid session id')
  expect(await deletions.read()).toEqual([])
})

test('everybody hears of each deletion until he has acknowledged it', async () => {
  const { journal: deletions, folder } = journal()
  let calls = 0
  // This one is registered first, so the count below also proves that its error doesn't keep later
  // listeners from being called.
  deletions.subscribe(() => {
    throw new Error('a listener of somebody else')
  })
  const leave = deletions.subscribe(() => (calls += 1))
  await Promise.all([deletions.delete('a'), deletions.delete('b')])
  leave()
  // A finished record isn't reused, so deleting "a" again adds a third one. The count stays at 2
  // because the listener has left.
  await deletions.delete('a')
  expect(calls).toBe(2)

  const [first, ...others] = await deletions.listCompleted('one')
  await deletions.acknowledge('one', first!.operationId)
  // Acknowledging twice must succeed and change nothing.
  await deletions.acknowledge('one', first!.operationId)
  expect(await deletions.listCompleted('one')).toEqual(others)
  expect(await deletions.listCompleted('two')).toEqual([first, ...others])

  // The same id is now only pending, and a deletion that isn't finished can't be acknowledged.
  writeFiles(folder, { 'session-deletions.json': [record('a', 'pending')] })
  await expect(deletions.acknowledge('one', record('a', '').operationId)).rejects.toThrow('Unknown completed')
})

test.each([
  ['no list', {}],
  ['a foreign state', [record('a', 'done'), record('b', 'later')]],
  ['an operation in capitals', [record('a', 'done', { operationId: 'A'.repeat(36) })]],
  ['a path', [record('../a', 'pending')]],
])('a journal with %s deletes nothing and is left as it is, until a start puts it aside', async (_what, content) => {
  const remove = vi.fn()
  const { file, journal: deletions } = journal(remove, { 'session-deletions.json': content })
  const invalid = 'Invalid session deletion journal'
  await expect(deletions.recover(() => undefined)).rejects.toThrow(invalid)
  await expect(deletions.delete('a')).rejects.toThrow(invalid)
  expect(remove).not.toHaveBeenCalled()
  // The refused calls must not have rewritten the file, since it is what the copy is made from
  // later.
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify(content))

  const copies: string[] = []
  onTestFinished(onSetAside(({ copy }) => copies.push(copy)))
  await deletions.replaceDamaged()
  expect(copies.map((copy) => readFileSync(copy, 'utf8'))).toEqual([JSON.stringify(content)])
  remove.mockImplementation((_id, recordIntent) => recordIntent())
  await deletions.delete('a')
  // On a sound journal this does nothing. Were it to replace the file again, the record of "a"
  // would be lost.
  await deletions.replaceDamaged()
  expect(await deletions.read()).toMatchObject([{ sessionId: 'a', state: 'done' }])
})
