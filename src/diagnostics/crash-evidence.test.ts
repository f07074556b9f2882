/*
 * Checks the marker that a run leaves on the disk, and the search for the dump of a run that
 * crashed. The marker tests let two runs follow each other on the same file. The dump tests build
 * a tiny minidump by hand, change one thing in it and look for it with the process id and start
 * time of the run.
 */
import { linkSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { beginDesktopRun, previousMainCrash } from './crash-evidence.ts'

const OWNER = 'a'.repeat(64)
const RUN = { startedAt: '2026-05-04T08:00:00.500Z', pid: 4711, arch: 'x64', version: '1.2.3' }

test('a run that ends in order leaves nothing; any other is found by the next one', () => {
  const folder = testFolder()
  const file = path.join(folder, 'evidence', 'run.json')
  const first = beginDesktopRun(file, RUN)
  expect(first.previousRun).toBeUndefined()
  first.setReportOwner(OWNER)
  // Not in the form of an owner, so it is passed over without an error and the first one stays.
  first.setReportOwner('nobody')
  // Begins while the first has not ended, as after a crash: it reads the first's marker, then puts
  // its own in that place.
  const second = beginDesktopRun(file, { ...RUN, pid: 4712 })
  expect(second.previousRun).toEqual({ ...RUN, reportOwner: OWNER })

  // The marker is another run's by now.
  first.setReportOwner('b'.repeat(64))
  first.markClean()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ pid: 4712 })
  expect(readFileSync(file, 'utf8')).not.toContain('reportOwner')
  second.markClean()
  // Must write nothing after the clean end, or the marker would be back and look like a crash.
  second.setReportOwner(OWNER)
  expect(readdirSync(path.dirname(file))).toEqual([])
})

test('a damaged marker is replaced, one that leads elsewhere is refused', () => {
  const folder = testFolder({ 'run.json': '{"startedAt"', other: RUN })
  const file = path.join(folder, 'run.json')
  expect(beginDesktopRun(file, RUN).previousRun).toBe('unreadable')
  // The call before has already put a whole marker in place of the damaged one.
  expect(beginDesktopRun(file, RUN).previousRun).toEqual(RUN)
  for (const [name, link] of [
    ['soft', symlinkSync],
    ['hard', linkSync],
  ] as const) {
    link(path.join(folder, 'other'), path.join(folder, name))
    expect(() => beginDesktopRun(path.join(folder, name), RUN)).toThrow('active run marker is invalid')
  }
})

const START = Date.parse(RUN.startedAt)
const CRASH = START + 60_000

// The run begins at 08:00:00.500, but dumps count whole seconds. A dump made 400 ms earlier says
// 08:00:00, the second of the start, and is accepted; one made 2000 ms earlier says 07:59:58 and
// is not.
test.each([
  { what: 'of the run', dump: minidump(), found: true },
  { what: 'of another process', dump: minidump({ pid: 1 }) },
  { what: 'without the number of its process', dump: minidump({ flags: 0 }) },
  { what: 'from before the run', dump: minidump({ time: START - 2000 }) },
  { what: 'from the second in which the run began', dump: minidump({ time: START - 400 }), found: true },
  { what: 'from the future', dump: minidump({ time: CRASH + 120_000 }) },
  { what: 'with too many streams', dump: minidump({ streams: 257 }) },
  { what: 'that was cut off', dump: minidump().subarray(0, 50) },
  { what: 'of another kind', dump: minidump().fill('X', 0, 4) },
])('a dump $what: $found', async ({ dump, found = false }) => {
  const folder = testFolder()
  // Neither may end the search: the first has no dump's name, the second is too short for a
  // header.
  writeFiles(folder, { 'pending/notes.txt': '', 'pending/00000000-0000-4000-8000-000000000000.dmp': '' })
  const id = '0a1b2c3d-0000-4000-8000-00000000ABCD'
  const file = path.join(folder, 'pending', `${id}.dmp`)
  writeFileSync(file, dump)
  const look = () => previousMainCrash(folder, RUN, CRASH + 60_000)
  expect((await look())?.id).toBe(found ? id : undefined)
  // The file itself is older than the run.
  utimesSync(file, START / 1000 - 2, START / 1000 - 2)
  expect(await look()).toBeUndefined()
})

/** The header, a directory of one stream, and the beginning of that stream. */
function minidump({ pid = RUN.pid, flags = 1, time = CRASH, streams = 1 } = {}): Buffer {
  const seconds = Math.floor(time / 1000)
  // After the four letters each word takes four bytes: the stream count is at 8, the directory's
  // position at 12, the seconds at 20. The directory entry at 32 points to 44, where the stream's
  // size, flags and process id stand. Cut to 50 bytes, header and directory are whole but the
  // stream is not.
  const words = [0xa793, streams, 32, 0, seconds, 0, 0, 15, 12, 44, 12, flags, pid]
  return Buffer.concat([Buffer.from('MDMP'), Buffer.from(Uint32Array.from(words).buffer)])
}
