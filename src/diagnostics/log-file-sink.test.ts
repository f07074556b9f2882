/*
 * Writes through real `LogFileSink` instances in temporary folders, with tiny limits and a clock
 * that the tests move. Several tests open a new sink on the same folder, as the next run of the
 * application would, so the sink must take its state from the files it finds. The helpers
 * `shouldEmit` and `isDesktopLogFileName` are checked on their own at the end.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openAlone } from '../../tests/open-alone.ts'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { isDesktopLogFileName, LogFileSink, shouldEmit } from './log-file-sink.ts'

const LIMITS = { maxFileBytes: 100, maxDirectoryBytes: 10_000 }

function logs(files: Record<string, string> = {}) {
  const folder = path.join(testFolder(), 'logs')
  writeFiles(folder, files)
  // An object rather than a plain date: the sink asks for the time through `now`, and a test can
  // replace it while the sink is open.
  const clock = { now: new Date(2026, 2, 5, 12) }
  const open = (limits = {}) => new LogFileSink(folder, { ...LIMITS, now: () => clock.now, ...limits })
  return { folder, clock, open, read: (name: string) => readFileSync(path.join(folder, name), 'utf8') }
}

test('lines go to the files of their day, without secrets; warnings and errors to a second one', () => {
  const { clock, open, read } = logs()
  const sink = open({ maxFileBytes: 1000 })
  sink.writeHeader('--- run ---')
  sink.write('info', 'password=hunter2')
  sink.write('warn', 'careful')
  const id = `desktop-20260305-${'0a'.repeat(16)}`
  sink.write('error', 'reported', id)
  // The report id is taken only in its exact form. With text behind it the whole id is left out,
  // but the message itself is still written.
  sink.write('error', 'odd', `${id} forged`)
  clock.now = new Date(2026, 2, 6, 0, 0, 1)
  sink.write('info', 'next day')
  const serious = `careful\nreported reportId=${id}\nodd\n`
  expect(read('kvr-2026-03-05.log')).toBe(`--- run ---\npassword=****\n${serious}`)
  expect(read('kvr-2026-03-05.error.log')).toBe(serious)
  expect(read('kvr-2026-03-06.log')).toBe('next day\n')
})

test('a full file is followed by another, also by the next run; a long line is cut between characters', () => {
  const { folder, open, read } = logs({ 'kvr-2026-03-05.3.log': 'x'.repeat(90) })
  // With its line feed this has 10 bytes and fills the 90 to exactly 100, which is still allowed.
  // The next line therefore needs file 4, though a new sink writes it.
  open().write('info', '123456789')
  open().write('info', 'more')
  // Each character has two bytes. Of the 100 one goes to the line feed, and the other 99 hold 49
  // whole characters, not half of a fiftieth. The result of 99 bytes doesn't fit behind `more`, so
  // it gets a file of its own.
  open().write('info', 'é'.repeat(80))
  expect(read('kvr-2026-03-05.3.log')).toHaveLength(100)
  expect(read('kvr-2026-03-05.4.log')).toBe('more\n')
  expect(read('kvr-2026-03-05.5.log')).toBe(`${'é'.repeat(49)}\n`)
  expect(readdirSync(folder)).toHaveLength(3)
})

test('no line is lost while another program reads the log', () => {
  const { folder, open, read } = logs({ 'kvr-2026-03-05.log': 'first\n' })
  const sink = open()
  const close = openAlone(path.join(folder, 'kvr-2026-03-05.log'))
  sink.write('info', 'second')
  close()
  sink.write('info', 'third')
  // Sorting puts `.1.log` before `.log`, as a digit comes before a letter; reversed, the file
  // without a number is read first. The test accepts any split of the lines over files as long as
  // their order holds.
  expect(readdirSync(folder).sort().reverse().map(read).join('')).toBe('first\nsecond\nthird\n')
})

posixTest('nothing is written through a link, and a folder that is thrown away comes back', () => {
  // A folder has the first name of the day and a link the second, so the sink has to go on to
  // number 2. The link's target doesn't exist, and would be created if anything were written
  // through it.
  const { folder, open, read } = logs({ 'kvr-2026-03-05.log/in the way': '' })
  const elsewhere = path.join(folder, '..', 'elsewhere')
  symlinkSync(elsewhere, path.join(folder, 'kvr-2026-03-05.1.log'))
  const sink = open()
  sink.write('info', 'first')
  expect(read('kvr-2026-03-05.2.log')).toBe('first\n')
  rmSync(folder, { recursive: true })
  sink.write('info', 'second')
  expect(read('kvr-2026-03-05.2.log')).toBe('second\n')
  expect(existsSync(elsewhere)).toBe(false)
})

test('the oldest files make room, and only its own', () => {
  const { folder, open } = logs({
    'kvr-2026-03-01.log': 'x'.repeat(80),
    'kvr-2026-03-05.log': 'x'.repeat(80),
    'kvr-2026-03-05.1.log': 'x'.repeat(80),
    'kvr-2026-02-01.log.bak': 'x'.repeat(300),
    'notes.txt': 'mine',
  })
  const age = (name: string, day: number) => {
    const time = new Date(2026, 2, day)
    utimesSync(path.join(folder, name), time, time)
  }
  age('kvr-2026-03-01.log', 1)
  age('kvr-2026-03-05.log', 5)
  age('kvr-2026-03-05.1.log', 5)
  // The three logs have 240 bytes. Without the one of the first there are still 160, above the 150
  // allowed, so a second goes. The remaining 80 and the new 31 don't fit into one file of 100,
  // hence number 2. The 300 bytes of the `.bak` file are not counted, or nothing else could stay.
  const sink = open({ maxDirectoryBytes: 150 })
  sink.write('info', 'y'.repeat(30))
  expect(readdirSync(folder).sort()).toEqual([
    'kvr-2026-02-01.log.bak',
    'kvr-2026-03-05.1.log',
    'kvr-2026-03-05.2.log',
    'notes.txt',
  ])
  // By the sink's clock, noon on the fifth, this file is now a day and a half old.
  age('kvr-2026-03-05.1.log', 4)
  sink.purgeOlderThan(1)
  expect(existsSync(path.join(folder, 'kvr-2026-03-05.1.log'))).toBe(false)
  sink.clear()
  expect(readdirSync(folder).sort()).toEqual(['kvr-2026-02-01.log.bak', 'notes.txt'])
})

test('a folder that is a link or a file, and limits without room, are refused', () => {
  const folder = testFolder({ file: '' })
  mkdirSync(path.join(folder, 'real'))
  // The target is a proper folder, so being a link is the only reason to refuse it.
  symlinkSync('real', path.join(folder, 'link'))
  const open = (name: string, limits = LIMITS) => new LogFileSink(path.join(folder, name), limits)
  expect(() => open('link')).toThrow('refusing linked log directory')
  expect(() => open('file')).toThrow('log path is not a directory')
  expect(() => open('real', { ...LIMITS, maxFileBytes: 1 })).toThrow('log size limits must be positive')
})

// A record is written if it is at least as serious as the threshold. `success` is dropped even at
// `debug`, and `silent` stops errors too.
test.each([
  ['error', 'error', true],
  ['warn', 'error', false],
  ['debug', 'info', false],
  ['info', 'debug', true],
  ['success', 'debug', false],
  ['error', 'silent', false],
])('a record of level %s under the threshold %s', (level, threshold, written) => {
  expect(shouldEmit(level, threshold)).toBe(written)
})

test('names of its own', () => {
  // What this accepts may be deleted to make room, so a suffix after `.log` or a date without its
  // zeros must not pass.
  const names = ['kvr-2026-03-05.log', 'kvr-2026-03-05.error.12.log', 'kvr-2026-03-05.log.bak', 'kvr-2026-3-5.log']
  expect(names.map(isDesktopLogFileName)).toEqual([true, true, false, false])
})
