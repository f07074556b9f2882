/*
 * Runs LocalSubprocessRuntime with real children and checks what a caller gets from it: output,
 * exit codes, early errors and the end of whole process trees. For each test, `beforeEach` makes a
 * new folder and a Context with the runtime as a plugin, and `run` spawns through
 * `root.subprocess` with defaults that a test may override. `done` speaks of the child itself and
 * `waitForExit` of all that it started, so the two can differ while a descendant goes on.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { finished } from 'node:stream/promises'
import type { SubprocessHandle, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { executableCandidates } from './executables.ts'
import { LocalSubprocessRuntime } from './index.ts'

const KEPT = { maxBytes: 1024 }
const LIVE = { stdin: 'ignore', stdout: 'pipe', stderr: KEPT } as const
let root: Context
let folder: string

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'subprocess-'))
  root = new Context()
  await root.plugin(LocalSubprocessRuntime)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await root.fiber.dispose()
  // Disposing comes first and awaits the end of the children, since they run with this folder as
  // their working directory.
  rmSync(folder, { recursive: true })
})

function run(argv: string[], spec: Partial<SubprocessSpec> = {}): SubprocessHandle {
  const stdio = { stdin: 'ignore', stdout: KEPT, stderr: KEPT } as const
  // `spec` comes last, so its `stdio` replaces the default as a whole: a test that gives one must
  // name all three streams.
  return root.subprocess.spawn({ argv, cwd: folder, stdio, graceMs: 200, ...spec })
}

const script = (text: string) => ['/bin/sh', '-c', text]

posixTest('a child gets its folder, input and environment, and gives its output and exit code', async () => {
  vi.stubEnv('KEPT', 'kept')
  vi.stubEnv('DROPPED', 'dropped')
  // This name and the next match the pattern for credentials, by API_KEY and by the ending _PASS,
  // and the third is a hand-off. The `grep` would show them if they were inherited.
  vi.stubEnv('SERVICE_API_KEY', 'secret')
  vi.stubEnv('SERVICE_API_PASS', 'secret')
  vi.stubEnv('KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH', '/elsewhere')
  const child = run(
    script('cat; env | grep -E "^(KEPT|ADDED|DROPPED|SERVICE_API|KVR_DESKTOP)"; pwd -P; echo bad >&2; exit 3'),
    {
      env: { ADDED: 'added', DROPPED: undefined },
      stdio: { stdin: 'pipe', stdout: KEPT, stderr: 'pipe' },
    },
  )
  child.stdin!.end('typed\n')
  const errors = child.stderr!.toArray()
  expect(await child.done).toEqual({ exitCode: 3, signal: null })
  const { text, lossy } = child.collected.stdout!.readFrom(0)
  expect(text.trim().split('\n').sort()).toEqual([realpathSync(folder), 'ADDED=added', 'KEPT=kept', 'typed'].sort())
  expect(lossy).toBe(false)
  expect(String(await errors)).toBe('bad\n')
  expect(await child.waitForExit()).toBe(true)
})

test('only the end of a long output is kept, in whole characters', async () => {
  const child = run([process.execPath, '-e', `process.stdout.write('€'.repeat(1000) + 'end')`])
  await child.done
  const { text, nextOffset, lossy } = child.collected.stdout!.readFrom(5)
  // The output has 1000 × 3 + 3 = 3003 bytes, of which the last 1024 are kept. Without `end` that
  // is 1021 bytes, or 340 whole characters and one byte of another, which is dropped. Offset 5
  // lies before the kept part, hence `lossy`; 3000 lies within it.
  expect([lossy, nextOffset]).toEqual([true, 3003])
  expect(text).toMatch(/^€{340}end$/)
  expect(child.collected.stdout!.readFrom(3000)).toEqual({ text: 'end', nextOffset: 3003, lossy: false })
})

/** Starts a tree whose members ignore the polite end, one of them in a group of its own. All hold the output open. */
async function startStubbornTree(spec: Partial<SubprocessSpec> = {}): Promise<SubprocessHandle> {
  const stubborn = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1e3); console.log('ready');`
  const program = `const { spawn } = require('node:child_process');
    for (const detached of [false, true])
      spawn(process.execPath, ['-e', ${JSON.stringify(stubborn)}], { detached, stdio: ['ignore', 'inherit', 'inherit'] });
    ${stubborn}`
  const child = run([process.execPath, '-e', program], { stdio: LIVE, ...spec })
  let text = ''
  // Three processes say `ready`, which splits the text into four pieces. To go on earlier could
  // send SIGTERM to one that has no handler for it yet, and it would end politely.
  while (text.split('ready').length < 4) text += String((await once(child.stdout!, 'data'))[0])
  child.stdout!.resume()
  return child
}

posixTest('an abort ends the whole tree, by force after the grace', async () => {
  const abort = new AbortController()
  const child = await startStubbornTree({ signal: abort.signal })
  expect(await child.waitForExit(AbortSignal.timeout(20))).toBe(false)
  abort.abort()
  // The stream ends only when the last holder of the pipe has ended, so this covers the member
  // with a group of its own, too.
  await finished(child.stdout!)
  expect(await child.done).toEqual({ exitCode: null, signal: 'SIGKILL' })
  expect(await child.waitForExit()).toBe(true)
  child.terminate()
})

posixTest('nothing stays when the service stops, not even what outlived its parent', async () => {
  const tree = await startStubbornTree()
  // The shell ends at once, while its `sleep` goes on in the same group and holds the pipe open.
  const parent = run(script('sleep 100 &'), { stdio: LIVE })
  parent.stdout!.resume()
  expect(await parent.done).toEqual({ exitCode: 0, signal: null })
  expect(await parent.waitForExit(AbortSignal.timeout(20))).toBe(false)
  await root.fiber.dispose()
  await Promise.all([finished(tree.stdout!), finished(parent.stdout!)])
})

// Elsewhere nothing leads from it to the tree any more.
test.runIf(process.platform === 'linux')('a child with a group of its own counts after its parent, too', async () => {
  // With a session of its own and no pipe, `sleep` is found only by the tree's name in its
  // environment.
  const parent = run(script('setsid sleep 100 > /dev/null 2>&1 &'))
  expect(await parent.done).toEqual({ exitCode: 0, signal: null })
  expect(await parent.waitForExit(AbortSignal.timeout(50))).toBe(false)
  parent.terminate()
  expect(await parent.waitForExit()).toBe(true)
})

posixTest('when the host is killed, what could go on for ever ends, and other work is completed', async () => {
  const [ravlin, local] = ['@kestrove-ai/ravlin', '@kestrove-ai/kvr-subprocess-local'].map((name) =>
    import.meta.resolve(name),
  )
  const text = `
    const { Context } = await import('${ravlin}')
    const { LocalSubprocessRuntime } = await import('${local}')
    const root = new Context()
    await root.plugin(LocalSubprocessRuntime)
    const stdio = { stdin: 'ignore', stdout: 'pipe', stderr: 'pipe' }
    for (const isGuarded of [false, true]) {
      const argv = ['/bin/sh', '-c', 'echo ' + isGuarded + ' $$; sleep 30 & wait']
      root.subprocess.spawn({ argv, cwd: '/', stdio, graceMs: 200, isGuarded }).stdout.pipe(process.stdout)
    }`
  const host = spawn(process.execPath, ['--input-type=module', '-e', text], { stdio: ['ignore', 'pipe', 'inherit'] })
  let said = ''
  host.stdout.on('data', (data) => (said += data))
  await vi.waitFor(() => expect(said.match(/\n/g)).toHaveLength(2))
  // `$$` is the shell's process id and, as the runtime starts children detached, the number of its
  // group as well.
  const [other, guarded] = [/false (\d+)/, /true (\d+)/].map((pid) => Number(pid.exec(said)![1])) as [number, number]
  host.kill('SIGKILL')
  await vi.waitFor(() => expect(() => process.kill(-guarded, 0)).toThrow('ESRCH'))
  // This throws if the group is gone, so it proves that the unguarded command went on, besides
  // ending it.
  process.kill(-other, 'SIGKILL')
})

posixTest('all that a child has written is there at its end, however busy this process is', async () => {
  const stayBusy = (ms: number) => {
    for (const end = performance.now() + ms; performance.now() < end; );
  }
  // Only its own end says that this was all: a descendant keeps the pipe open.
  const child = run(script('sleep 100 & read line; head -c 100000 /dev/zero'), {
    stdio: { stdin: 'pipe', stdout: { maxBytes: 200_000 }, stderr: KEPT },
  })
  // With the end of this one the end of the other is known, before anything of that is read.
  const other = spawn('/bin/sh', ['-c', 'echo'])
  other.stdout.once('data', () => {
    child.stdin!.write('\n')
    // Longer than the 200 ms that `done` allows for late output, so that time can run out before
    // anything is read; `done` must then go on reading what waits in the pipe.
    stayBusy(400)
  })
  other.once('exit', () => stayBusy(300))
  stayBusy(200)
  await child.done
  expect(child.collected.stdout!.readFrom(0).nextOffset).toBe(100_000)
})

test('what cannot start says so at once', () => {
  expect(() => run(['/no/such/program'])).toThrow('/no/such/program is missing')
  // A missing folder makes the start fail just as a missing program does; the runtime looks
  // whether `cwd` exists to name the right one.
  expect(() => run(script('true'), { cwd: path.join(folder, 'gone') })).toThrow(
    `${path.join(folder, 'gone')} is missing`,
  )
  expect(() => run(script('true'), { signal: AbortSignal.abort(new Error('too late')) })).toThrow('too late')
})

posixTest('a command is found on the given search path only', async () => {
  const tool = path.join(folder, 'some-tool')
  writeFileSync(tool, '')
  const PATH = ['relative', '/no/such/folder', folder].join(path.delimiter)
  await expect(root.subprocess.resolveExecutable('some-tool', { PATH })).rejects.toThrow('some-tool was not found')
  chmodSync(tool, 0o755)
  expect(await root.subprocess.resolveExecutable('some-tool', { PATH })).toBe(tool)
  expect(await root.subprocess.resolveExecutable(tool, {})).toBe(tool)
  // `Path` serves as `PATH` here, the relative `b` is left out, and each remaining folder is
  // paired with the extensions in their order.
  expect(executableCandidates('npm', { Path: 'C:\\a;b;D:\\c', PATHEXT: '.EXE;.CMD' }, 'win32')).toEqual([
    'C:\\a\\npm.EXE',
    'C:\\a\\npm.CMD',
    'D:\\c\\npm.EXE',
    'D:\\c\\npm.CMD',
  ])
  expect(executableCandidates('npm.cmd', { PATH: 'C:\\a' }, 'win32')).toEqual(['C:\\a\\npm.cmd'])
})
