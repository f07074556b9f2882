/*
 * Runs the runner against small Node scripts in place of the tool, so real processes, signals and
 * pipes take part. The scripts leave files in their folder, which the tests wait for or read to
 * learn what happened on the other side. The first tests cover giving up and endless output; the
 * later ones choose the Windows behaviour by argument, with a service that exists only once it was
 * started.
 */
import { chmodSync, existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { createTabwrightRunner } from './tabwright-runner.ts'

function program(source: string, files: Record<string, string> = {}) {
  const folder = testFolder({ twk: `#!/usr/bin/env node\n${source}`, ...files })
  const command = path.join(folder, 'twk')
  // The runner starts the file directly, without a shell, so it needs the executable bit beside
  // its first line.
  chmodSync(command, 0o755)
  return { command, folder }
}

test('a command that was given up is asked to end, and its caller doesn’t wait for that', async () => {
  const { command, folder } = program(`
    const { writeFileSync } = require('node:fs')
    process.on('SIGINT', () => { writeFileSync(__dirname + '/asked', ''); process.exit() })
    setInterval(() => {}, 1000)
    writeFileSync(__dirname + '/begun', '')`)
  const happens = (name: string) => vi.waitFor(() => expect(existsSync(path.join(folder, name))).toBe(true))
  const runner = createTabwrightRunner(command)
  const unwanted = new AbortController()
  const running = runner.run(['observe'], { signal: unwanted.signal, tag: 'page' })
  // The script writes this file last, when its SIGINT handler is in place. An earlier abort could
  // end it before it can write 'asked'.
  await happens('begun')
  unwanted.abort()
  expect(await running).toMatchObject({ aborted: true, timedOut: false, code: null })
  // The run has been answered, but its process hasn't been seen to close, so it still counts under
  // its tag.
  expect(runner.killFor('page')).toBe(1)
  expect(runner.killFor('other')).toBe(0)
  await happens('asked')
  expect(await runner.run(['observe'], { signal: unwanted.signal })).toMatchObject({ aborted: true, code: null })
  expect(await runner.run(['observe'], { timeoutMs: 1 })).toMatchObject({ timedOut: true, code: null })
})

test('a tool that never stops talking does not fill the memory', async () => {
  // Each write is 1 MiB, so the limit of 64 MiB is passed once the 65th begins to arrive.
  const { command } = program(`
    const text = 'x'.repeat(1 << 20)
    const talk = () => process.stdout.write(text, talk)
    talk()`)
  await expect(createTabwrightRunner(command).run(['observe'])).rejects.toThrow('too much output')
})

/** Like the tool on Windows: without its service every command fails, and none starts it. */
const WITHOUT_SERVICE = `
const { appendFileSync, existsSync, rmSync, writeFileSync } = require('node:fs')
const service = __dirname + '/service'
const called = process.argv.slice(2).join(' ')
appendFileSync(__dirname + '/calls', called + '\\n')
const missing = 'ensure daemon is running: automatic daemon startup is disabled (TWK_AUTO_START=0); restore the daemon in its owning environment with its original configuration'
if (called === 'daemon start --foreground') {
  if (existsSync(__dirname + '/broken')) process.exit(1)
  setTimeout(() => writeFileSync(service, process.env.TWK_AUTO_START), 200)
  setInterval(() => {}, 1000)
  process.on('SIGINT', () => { rmSync(service); process.exit() })
} else if (existsSync(service)) console.log('{"ok":true}')
else {
  console.log(JSON.stringify({ ok: false, message: missing }))
  process.exitCode = 2
}`

posixTest('on Windows commands that find no service start one together, which ends with the application', async () => {
  const { command, folder } = program(WITHOUT_SERVICE)
  const calls = () => readFileSync(path.join(folder, 'calls'), 'utf8').trim().split('\n')
  const runner = createTabwrightRunner(command, undefined, 'win32')
  onTestFinished(() => runner.killAll())
  // The service writes its file only 200 ms after it begins, so 100 ms can't be enough. That this
  // caller gives up must not disturb the start which the others wait for.
  const late = runner.run(['observe', 'late'], { timeoutMs: 100 })
  // One has a time limit and one has none, so the second try is made both with and without a
  // deadline.
  const results = await Promise.all([
    runner.run(['observe', 'one'], { timeoutMs: 60_000 }),
    runner.run(['observe', 'two']),
  ])
  for (const result of results) expect(result).toMatchObject({ code: 0, stdout: '{"ok":true}\n' })
  expect(await late).toMatchObject({ timedOut: true, code: null })
  // Every call is logged, so a second start of the service would show here.
  expect(calls().filter((call) => call.startsWith('daemon'))).toHaveLength(1)
  // The service stores the variable as it saw it, which shows that the runner's environment
  // reaches it.
  expect(readFileSync(path.join(folder, 'service'), 'utf8')).toBe('0')

  runner.killAll()
  // The script removes the file in its SIGINT handler, so this also shows that it was asked to end
  // rather than killed outright.
  await vi.waitFor(() => expect(existsSync(path.join(folder, 'service'))).toBe(false))
  // After `killAll` the runner stays closed: no command and no new service is started.
  expect(await runner.run(['observe'])).toMatchObject({ aborted: true })
})

test('on Windows a service that does not start is told', async () => {
  // The 'broken' file makes the service exit with code 1 at once, while every `status` goes on
  // failing.
  const { command } = program(WITHOUT_SERVICE, { broken: '' })
  const runner = createTabwrightRunner(command, undefined, 'win32')
  onTestFinished(() => runner.killAll())
  await expect(runner.run(['observe'])).rejects.toMatchObject({ code: 'TABWRIGHT_DAEMON_START_FAILED' })
})
