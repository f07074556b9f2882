/*
 * Drives the interaction log through its public functions on real folders and reads back the JSON
 * lines. Recording returns at once and writing happens later, so each test waits with
 * `flushInteractionLogs` or `close` before it looks at the disk. Failures never reach the caller;
 * they show only as missing lines or in the count of a `records-omitted` record.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { createInteractionLog, flushInteractionLogs, trackNativeDialog } from './interaction-log.ts'

const DAY_MS = 86_400_000

afterEach(() => void vi.useRealTimers())

/**
 * The log creates its folder at the first write, so `files` and `records` throw if they are called
 * before anything was flushed.
 */
function newLog() {
  const userData = testFolder()
  const directory = path.join(userData, 'window-interaction')
  const files = () => readdirSync(directory).map((name) => path.join(directory, name))
  return {
    userData,
    directory,
    record: createInteractionLog(userData),
    files,
    records: () =>
      files()
        .flatMap((file) => readFileSync(file, 'utf8').trimEnd().split('\n'))
        .map((line) => JSON.parse(line)),
  }
}

posixTest('what is recorded is on the disk, readable by this user alone, once it was waited for', async () => {
  const { userData, directory, record, files, records } = newLog()
  // With nothing pending the flush waits for an empty list and still answers true; only running
  // out of time gives false.
  expect(await flushInteractionLogs(userData)).toBe(true)
  record('window-state', { window: 1, focused: true })
  // The limit is in bytes: 700 characters of three bytes each make 2100, above the 2048 allowed
  // for a line. Such a record is dropped without being counted as omitted.
  record('too-long', { text: '长'.repeat(700) })
  await expect(trackNativeDialog(record, 'attachment-picker', async () => 'chosen')).resolves.toBe('chosen')
  await expect(trackNativeDialog(record, 'attachment-picker', () => Promise.reject(Error('no')))).rejects.toThrow('no')
  // Pending writes are kept by resolved path, so another spelling of the same folder has to find
  // them.
  expect(await flushInteractionLogs(`${userData}/.`)).toBe(true)
  const [state, ...dialogs] = records()
  expect(Object.keys(state)).toEqual(['time', 'run', 'event', 'window', 'focused'])
  expect(dialogs.map(({ event }) => event)).toEqual([
    'native-dialog-opened',
    'native-dialog-closed',
    'native-dialog-opened',
    'native-dialog-closed',
  ])
  expect(dialogs[0].instance).toBe(dialogs[1].instance)
  expect(dialogs[1].instance).not.toBe(dialogs[2].instance)
  expect([directory, ...files()].map((file) => statSync(file).mode & 0o777)).toEqual([0o700, 0o600])

  await record.close()
  record('late')
  await flushInteractionLogs(userData)
  expect(records()).toHaveLength(5)
})

test('what there was no room for is counted, and the most telling records go last', async () => {
  const { userData, directory, record, records } = newLog()
  // As on a disk that can't be written to.
  writeFileSync(directory, '')
  // Sixteen records are exactly one batch. It fails because a file stands where the folder should
  // be, and its records are added to the lost count.
  for (let index = 0; index < 16; index += 1) record('lost')
  await flushInteractionLogs(userData)
  record('renderer-gone')
  // With `renderer-gone` these are 200 records for a queue of 128, so 72 must go. The critical one
  // is passed over and the oldest others, 0 to 71, are removed; 72 to 198 remain. Nothing is
  // written in between, as the loop never yields.
  for (let index = 0; index < 199; index += 1) record('window-focus', { index })
  rmSync(directory)
  await record.close()
  const [omitted, first, ...others] = records()
  expect(omitted).toMatchObject({ event: 'records-omitted', count: 16 + 72 })
  expect(first.event).toBe('renderer-gone')
  expect(others.map(({ index }) => index)).toEqual(Array.from({ length: 127 }, (_, index) => 72 + index))
})

test('files are followed by new ones, and the oldest make room', async () => {
  const { userData, directory, record, files } = newLog()
  mkdirSync(directory)
  const old = (name: string, size: number, days: number) => {
    const file = path.join(directory, name)
    writeFileSync(file, 'x'.repeat(size))
    utimesSync(file, new Date(), new Date(Date.now() - days * DAY_MS))
    return file
  }
  const foreign = old('notes.txt', 1, 30)
  const expired = old('kvr-2026-01-01.1.log', 1, 8)
  // It is younger than seven days but has to go for its size: 400,000 + 60,000 and the 65,536
  // reserved for the new file exceed 524,288. Without it there is room, so `recent` stays for now.
  const large = old('kvr-2026-01-02.1.log', 400_000, 6)
  const recent = old('kvr-2026-01-03.1.log', 60_000, 5)
  record('first')
  await flushInteractionLogs(userData)
  expect(files()).toEqual(expect.arrayContaining([foreign, recent]))
  for (const file of [expired, large]) expect(files()).not.toContain(file)

  // A batch has a little over 32,000 bytes, so two fit into one file and a third begins another.
  // Waiting after each batch keeps the queue from overflowing. The hundred batches far exceed the
  // folder's limit, which pushes out `recent` too.
  for (let batch = 0; batch < 100; batch += 1) {
    for (let index = 0; index < 16; index += 1) record('window-focus', { text: 'x'.repeat(1900) })
    await flushInteractionLogs(userData)
  }
  const own = files().filter((file) => file !== foreign)
  expect(own).not.toContain(recent)
  expect(Math.max(...own.map((file) => statSync(file).size))).toBeLessThanOrEqual(65_536)
  expect(own.reduce((total, file) => total + statSync(file).size, 0)).toBeLessThanOrEqual(524_288)
})

test('a new day begins a new file, and nothing is written through a link', async () => {
  // Only the date is faked; the timers behind the waiting have to keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 1, 23, 59) })
  const { userData, directory, record, files } = newLog()
  record('before')
  await flushInteractionLogs(userData)
  vi.setSystemTime(new Date(2027, 0, 2, 0, 1))
  record('after')
  await flushInteractionLogs(userData)
  expect(files().map((file) => path.basename(file).split('.')[0])).toEqual(['kvr-2027-01-01', 'kvr-2027-01-02'])

  rmSync(directory, { recursive: true })
  const elsewhere = testFolder()
  symlinkSync(elsewhere, directory)
  // The new day forces a rotation, and with it the check of the folder. On the same day the log
  // could go on with the file it already has open.
  vi.setSystemTime(new Date(2027, 0, 3))
  record('lost')
  await record.close()
  expect(readdirSync(elsewhere)).toEqual([])
})
