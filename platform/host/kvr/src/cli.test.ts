/*
 * Runs the built command line as a child process and judges it by exit code, output and the
 * profile's `package.json`. Each test has a temporary home with an empty profile "web", and the
 * packages to add are folders written into that home. `start` leaves the process running for the
 * test to steer, while `run` waits for its end and collects what it printed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { initProfile } from '@kestrove-ai/kvr-app-boot'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'

/**
 * The tests start the built file in `lib`, so a change in `src` shows only after a build.
 */
const program = path.join(import.meta.dirname, '../lib/bin.js')
let home: string
let dir: string

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'kvr-'))
  dir = path.join(home, 'profiles/web')
  initProfile(dir, [])
})
afterEach(() => rmSync(home, { recursive: true }))

function start(args: string[]) {
  // The registry setting points to a local port where no registry is expected, and without retries
  // a package that must be fetched fails at once.
  const nowhere = { npm_config_registry: 'http://127.0.0.1:1/', npm_config_fetch_retries: '0' }
  const env = { ...process.env, ...nowhere, KVR_HOME: home, CI: 'true' }
  // Relative packages such as `./one` are resolved from the user's folder, which is why the child
  // starts in `home`.
  const child = spawn(process.execPath, [program, ...args], { cwd: home, env, stdio: ['ignore', 'pipe', 'pipe'] })
  child.stdout.setEncoding('utf8')
  return child
}

async function run(...args: string[]): Promise<{ exitCode: number; output: string; errors: string }> {
  const child = start(args)
  // Both streams are read while the process runs; a full pipe that nobody empties could keep it
  // from ending.
  const [[exitCode], output, errors] = await Promise.all([
    once(child, 'close'),
    child.stdout.toArray(),
    child.stderr.toArray(),
  ])
  return { exitCode, output: output.join(''), errors: errors.join('') }
}

function writeBundle(name: string, rows: object[] = []): void {
  const folder = path.join(home, name)
  mkdirSync(folder)
  const manifest = { name, version: '1.0.0', kvr: { bundle: { patch: 'patch.yml' } } }
  writeFileSync(path.join(folder, 'package.json'), JSON.stringify(manifest))
  // JSON is valid YAML too, so the rows need no YAML writer.
  writeFileSync(path.join(folder, 'patch.yml'), JSON.stringify([{ insert: rows }]))
}

const bundles = () => JSON.parse(readFileSync(path.join(dir, 'package.json'), 'utf8')).kvr.profile.bundles

test('packages are added from where the user is, by two processes at once, and removed', async () => {
  writeBundle('one', [{ id: 'first', name: 'one' }])
  writeBundle('two')
  // Both processes change the same manifest, and neither may lose the other's package. Which one
  // ends first is open, hence the `sort` below.
  const added = await Promise.all([run('plugin', 'add', './one'), run('plugin', '--profile=web', 'add', 'file:./two')])
  expect(added.map((result) => result.exitCode)).toEqual([0, 0])
  expect(bundles().sort()).toEqual(['one', 'two'])
  // "two" has no rows of its own, so the composed list holds the row of "one" alone.
  expect(JSON.parse((await run('--dump-config')).output)).toEqual([{ id: 'first', name: 'one' }])
  expect((await run('plugin', 'remove', 'one', '--profile', 'web')).exitCode).toBe(0)
  expect(bundles()).toEqual(['two'])
})

test.each([
  [['plugin', 'add', './nothing'], 1, 'nothing does not exist'],
  [['plugin', 'add', 'unreachable@1.0.0'], 1, ''],
  [['plugin', 'explode'], 1, 'plugin needs one of add'],
  [['plugin', '--profile', 'a', 'add', 'x', '--profile=b'], 1, 'more than one profile is named'],
  [['--profile', '../web', '--dump-config'], 1, 'invalid profile name'],
  [['--profile', 'unknown', '--dump-config'], 1, 'there is no profile "unknown"'],
  [['--profile', 'desktop', 'plugin', 'add', 'x'], 1, 'belongs to the desktop application'],
  [['web', '--port', '1e3'], 1, '--port must be a whole number'],
  [['web', '--port', '0'], 1, 'has no page'],
  [['fly'], 2, 'unknown command fly'],
])('%j ends with %i', async (args, exitCode, text) => {
  const result = await run(...args)
  expect(result).toMatchObject({ exitCode, errors: expect.stringContaining(text) })
  // Whatever went wrong, the profile must still list no bundle, also after an `add` that failed
  // midway.
  expect(bundles()).toEqual([])
})

posixTest(
  'web starts the profile, prints an address that works, and ends when asked',
  async () => {
    writeBundle('page', [
      { id: 'webserver', name: '@kestrove-ai/kvr-webserver' },
      { id: 'connection', name: '@kestrove-ai/kvr-connection' },
    ])
    expect((await run('plugin', 'add', './page')).exitCode).toBe(0)
    // Port 0 lets the system choose a free one, so the test learns the address from the first
    // output.
    const child = start(['web', '--port', '0'])
    const [address] = await once(child.stdout, 'data')
    // Redirects are not followed: one counts as an answer, since its status is below 400.
    expect((await fetch(address.trim(), { redirect: 'manual' })).status).toBeLessThan(400)
    child.kill('SIGTERM')
    // Code 0 with no signal means that the host handled SIGTERM and ended by itself, rather than
    // being killed by it.
    expect(await once(child, 'close')).toEqual([0, null])
  },
  60_000,
)
