/*
 * Exercises writeFileAtomic, withFileLock and AddedLines on real files, with no mocks. The tests
 * share one temporary folder, so each uses names of its own in it, and one of them compares the
 * folder's listing before and after its work. What depends on several processes is tested with
 * real ones: `run` starts a child that evaluates a script with withFileLock already imported. The
 * children meet this process only through the files, the locks and what they print.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { lstat, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { AddedLines, withFileLock, writeFileAtomic } from 'durable-files'
import { afterAll, expect, test } from 'vitest'
import { openAlone } from '../../../tests/open-alone.ts'
import { posixTest } from '../../../tests/posix-test.ts'

const folder = await mkdtemp(path.join(tmpdir(), 'atomic-write-'))
afterAll(() => rm(folder, { recursive: true, force: true }))

const library = import.meta.resolve('durable-files')

function run(script: string, ...args: string[]) {
  // The child gets the resolved URL, because code given with `-e` would look up a bare package
  // name from the working directory.
  const text = `import { withFileLock } from ${JSON.stringify(library)}; ${script}`
  // With `-e` there is no script path in the child's `process.argv`, so the first of `args` is at
  // index 1. Its stdout is piped so that a test can wait for what it prints.
  return spawn(process.execPath, ['--input-type=module', '-e', text, ...args], { stdio: ['ignore', 'pipe', 'inherit'] })
}

posixTest('a replaced file has the exact text and mode, and its parents theirs', async () => {
  const file = path.join(folder, 'a/b/state.json')
  // Under this umask a file opened with 0o664 or 0o644 would end up as 0o600, so the 0o644
  // expected below can only come from a separate chmod. The umask belongs to the whole process and
  // has to be restored even when a write fails.
  const umask = process.umask(0o077)
  try {
    await writeFileAtomic(file, 'one', { mode: 0o664, dirMode: 0o700 })
    await writeFileAtomic(file, 'zwei ü', { mode: 0o644 })
  } finally {
    process.umask(umask)
  }
  expect(await readFile(file, 'utf8')).toBe('zwei ü')
  expect((await stat(file)).mode & 0o777).toBe(0o644)
  expect((await stat(path.dirname(file))).mode & 0o777).toBe(0o700)

  // A file can't be renamed over a folder, so this fails at the last step, when the temporary file
  // already lies in `a`. The listing then shows that it was removed.
  await expect(writeFileAtomic(path.dirname(file), 'no', { mode: 0o600 })).rejects.toThrow()
  expect(await readdir(path.join(folder, 'a'))).toEqual(['b'])
  expect(await readdir(path.dirname(file))).toEqual(['state.json'])
})

test('a link stays a link, and the file behind it changes, whoever locks which of them', async () => {
  const [target, link, early] = ['target/real.yml', 'link.yml', 'early.yml'].map((name) => path.join(folder, name))
  await mkdir(path.dirname(target!))
  await writeFile(target!, 'one')
  await symlink('target/real.yml', link!)
  // The target of this link doesn't exist yet. The write has to find it by reading the link and
  // resolving its text against the link's own folder.
  await symlink('target/later.yml', early!)
  for (const file of [link!, early!]) {
    await writeFileAtomic(file, 'two', { mode: 0o600 })
    expect((await lstat(file)).isSymbolicLink()).toBe(true)
    expect(await readFile(file, 'utf8')).toBe('two')
  }
  expect((await readdir(path.dirname(target!))).sort()).toEqual(['later.yml', 'real.yml'])
  // The lock is taken through the link and asked for again by the real path. With no patience the
  // second request gives up instead of waiting for the first, which would never end.
  await withFileLock(link!, () => expect(withFileLock(target!, () => {}, { patienceMs: 0 })).rejects.toThrow(target!))
})

test('a last look can keep the file as it is', async () => {
  const file = path.join(folder, 'looked-at/notes.md')
  await writeFileAtomic(file, 'one', { mode: 0o600 })
  // By the time this runs, the new content is complete in a temporary file beside the target.
  // Throwing has to leave the old text in place and take that file away too.
  const check = () => {
    throw new Error('somebody else has written it')
  }
  await expect(writeFileAtomic(file, 'two', { mode: 0o600, check })).rejects.toThrow('somebody else')
  expect(await readFile(file, 'utf8')).toBe('one')
  expect(await readdir(path.dirname(file))).toEqual(['notes.md'])
})

test('a name may be as long as the disk allows', async () => {
  // Each of these characters takes 3 bytes in UTF-8, so the name has 84 × 3 + 3 = 255 bytes, the
  // usual limit. The temporary name adds a process number and a UUID, and fits only because it
  // takes just the first 60 characters, 180 bytes.
  const file = path.join(folder, `${'长'.repeat(84)}.md`)
  await writeFileAtomic(file, 'text', { mode: 0o600 })
  expect(await readFile(file, 'utf8')).toBe('text')
})

test.runIf(process.platform === 'win32')('a file that another program keeps to itself is named as such', async () => {
  const file = path.join(folder, 'table.csv')
  await writeFile(file, 'one')
  const close = openAlone(file)
  // The rename is tried 100 times with pauses of 20 ms, so this rejects after about two seconds.
  await expect(writeFileAtomic(file, 'two', { mode: 0o600 })).rejects.toThrow('table.csv is open in another program')
  const written = writeFileAtomic(file, 'two', { mode: 0o600 })
  close()
  await written
  expect(await readFile(file, 'utf8')).toBe('two')
})

test('a line is added also while a scanner reads those before it', async () => {
  const file = path.join(folder, 'list.json')
  const lines = new AddedLines(file)
  // `read` has to come before `add`: it notes which content the lines belong to, and a later
  // reader gets them only for that same content.
  lines.read('')
  await lines.add([{ id: 1 }])
  const endScan = openAlone(`${file}.added`)
  // Not awaited, since it can't settle on Windows before the scan ends. The first `add` made the
  // file whole; this one appends to it.
  const added = lines.add([{ id: 2 }])
  // The first try has failed by then.
  await stat(folder)
  endScan()
  await added
  expect(new AddedLines(file).read('')).toEqual([{ id: 1 }, { id: 2 }])
})

test('what a process that died has left beside a file goes with the next change', async () => {
  const file = path.join(folder, 'left/state.json')
  const left = (pid: number) => path.join(folder, `left/.state.json.${pid}.${randomUUID()}.tmp`)
  const dead = spawn(process.execPath, ['-e', ''])
  // Until the child has exited its process number counts as running, and its file would be kept.
  await once(dead, 'exit')
  const [ofDead, ofLiving, ofOld] = [left(dead.pid!), left(process.pid), left(process.pid)]
  await mkdir(path.dirname(file))
  for (const name of [ofDead, ofLiving, ofOld]) await writeFile(name, 'secret')
  // The process in this name is alive, but a file last changed in 1970 is far beyond the minute
  // that a write may take. Only the fresh file of the living process stays.
  await utimes(ofOld, 0, 0)
  await writeFileAtomic(file, '{}', { mode: 0o600 })
  expect((await readdir(path.dirname(file))).sort()).toEqual([path.basename(ofLiving), 'state.json'])
})

// Several processes that want one lock take minutes under Wine.
posixTest('one holder at a time, across processes, of a file that need not exist', async () => {
  const counter = path.join(folder, 'counter')
  await writeFile(counter, '0')
  // A read and a later write lose counts as soon as two holders meet.
  const script = `
    import { readFile, writeFile } from 'node:fs/promises'
    import { setImmediate } from 'node:timers/promises'
    const [locked, counter] = process.argv.slice(1)
    await Promise.all(Array.from({ length: 20 }, () => withFileLock(locked, async () => {
      const value = Number(await readFile(counter, 'utf8'))
      await setImmediate()
      await writeFile(counter, String(value + 1))
    })))`
  const before = await readdir(folder)
  // Four processes with 20 turns each make 80, if no turn overwrites another's count.
  const children = Array.from({ length: 4 }, () => run(script, path.join(folder, 'missing.json'), counter))
  const codes = await Promise.all(children.map(async (child) => (await once(child, 'exit'))[0]))
  expect(codes).toEqual([0, 0, 0, 0])
  expect(await readFile(counter, 'utf8')).toBe('80')
  expect(await readdir(folder)).toEqual(before)
})

test('two ways to one file share its lock, also while its directory is being made', async () => {
  const real = path.join(folder, 'real')
  const link = path.join(folder, 'link')
  await mkdir(real)
  await symlink(real, link)
  const order: string[] = []
  let second: Promise<void> | undefined
  // `new` doesn't exist yet, so the lock's name is built from the nearest folder that does, with
  // its links resolved. Once `new` is there, the other path must give the same name.
  await withFileLock(path.join(link, 'new/state.json'), async () => {
    await mkdir(path.join(real, 'new'))
    second = withFileLock(path.join(real, 'new/state.json'), () => void order.push('second'))
    // Time enough for it to enter, if it could.
    for (const name of ['other', 'third']) await withFileLock(path.join(real, name), () => undefined)
    order.push('first')
  })
  // Awaited only out here: inside the outer work it would wait for a lock that is freed when that
  // work ends.
  await second
  expect(order).toEqual(['first', 'second'])
})

test('a killed holder frees the lock, a failing one too', async () => {
  const file = path.join(folder, 'state.json')
  // A promise that nobody can settle would be collected, and the lock with it.
  const hold = `() => new Promise((resolve) => {
    console.log('held')
    setTimeout(resolve, 600_000)
  })`
  const holder = run(`await withFileLock(process.argv[1], ${hold})`, file)
  // The child prints from within its work, so the first output proves that it holds the lock.
  await once(holder.stdout, 'data')
  let entered = false
  const waiting = withFileLock(file, () => {
    entered = true
    throw new Error('my own failure')
  })
  await new Promise(setImmediate)
  expect(entered).toBe(false)
  // SIGKILL leaves the child no time to run its `finally`, so only the operating system can free
  // the lock.
  holder.kill('SIGKILL')
  await expect(waiting).rejects.toThrow('my own failure')
  expect(await withFileLock(file, () => 'free')).toBe('free')
})
