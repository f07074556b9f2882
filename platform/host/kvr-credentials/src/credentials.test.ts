/*
 * Runs the credentials plugin against real files in a temporary home: precedence over the
 * environment, two hosts writing at once, a process killed in the middle of a write, and damaged
 * files. Each test gets a fresh home, so the directory listings show only what that test has left.
 * The home must be set before a host starts, because the plugin settles its file path then.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Context } from '@kestrove-ai/ravlin'
import { onSetAside } from 'durable-files'
import { afterEach, beforeEach, expect, onTestFinished, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import * as plugin from './index.ts'

let home: string
let file: string

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'credentials-'))
  file = path.join(home, 'credentials.json')
  vi.stubEnv('KVR_HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

async function start(): Promise<Context> {
  const root = new Context()
  await root.plugin(plugin)
  return root
}

posixTest('a secret is kept privately, for every host of the home, and wins over the environment', async () => {
  // The blanks show that a value from the environment is trimmed.
  vi.stubEnv('SOME_API_KEY', ' from-environment ')
  const [one, other] = await Promise.all([start(), start()])
  const updated: string[] = []
  one.on('credentials/reference-updated', (reference) => updated.push(reference))
  const reference = plugin.environmentCredential('SOME_API_KEY')
  expect(await one.credentials.resolve(reference)).toEqual({ value: 'from-environment' })
  // Without the `env:` prefix a reference is never looked up in the environment.
  expect(await one.credentials.describe('gateway')).toEqual({ configured: false })

  // Both hosts rewrite the whole file. Each reads it again under the lock, so neither loses the
  // other's secret.
  await Promise.all([one.credentials.store(reference, 'kept'), other.credentials.store('gateway', 'other')])
  expect(await other.credentials.resolve(reference)).toEqual({ value: 'kept' })
  expect(await one.credentials.describe('gateway')).toEqual({ configured: true })
  expect(statSync(file).mode & 0o777).toBe(0o600)

  await one.credentials.remove(reference)
  expect(await one.credentials.resolve(reference)).toEqual({ value: 'from-environment' })
  // One for the store and one for the removal. The other host's store of `gateway` is announced
  // only on its own context.
  expect(updated).toEqual([reference, reference])
})

posixTest('of a change that dies midway nothing stays beside the file after the next start', async () => {
  await (await start()).credentials.store('gateway', 'old')
  // The child dies at the rename, when the new text is written but not yet in place. The patch has
  // to be synced to the module's named exports before the store, and SIGKILL leaves no chance to
  // tidy up.
  const script = `
    import fs from 'node:fs/promises'
    import { syncBuiltinESMExports } from 'node:module'
    import { Context } from ${JSON.stringify(import.meta.resolve('@kestrove-ai/ravlin'))}
    import * as plugin from ${JSON.stringify(import.meta.resolve('@kestrove-ai/kvr-credentials'))}
    fs.rename = () => process.kill(process.pid, 'SIGKILL')
    syncBuiltinESMExports()
    const root = new Context()
    await root.plugin(plugin)
    await root.credentials.store('gateway', 'new')`
  expect(spawnSync(process.execPath, ['--input-type=module', '-e', script]).signal).toBe('SIGKILL')
  // The file itself and what the killed change left beside it.
  expect(readdirSync(home)).toHaveLength(2)
  const { credentials } = await start()
  await vi.waitFor(() => expect(readdirSync(home)).toEqual(['credentials.json']))
  expect(await credentials.resolve('gateway')).toEqual({ value: 'old' })
})

posixTest('a damaged file keeps nobody from a new secret; each damage is kept and told once', async () => {
  // The first is no JSON at all, so nothing can be read from it. The second parses, and only its
  // entry that is not a string is lost, so `old` survives.
  const damages = ['{"gateway": "secret', '{"gateway": "old", "other": 5}']
  const told: string[] = []
  onTestFinished(onSetAside(({ copy }) => told.push(copy)))
  for (const [index, damage] of damages.entries()) {
    writeFileSync(file, damage)
    const { credentials } = await start()
    expect(await credentials.resolve('gateway')).toEqual(index ? { value: 'old' } : undefined)
    await credentials.store('gateway', 'new')
    expect(await credentials.resolve('gateway')).toEqual({ value: 'new' })
  }
  // Equal to the two damages in order, which also shows that the later reads and stores reported
  // nothing more.
  expect(told.map((copy) => readFileSync(copy, 'utf8'))).toEqual(damages)
  for (const copy of told) expect(statSync(copy).mode & 0o777).toBe(0o600)
})
