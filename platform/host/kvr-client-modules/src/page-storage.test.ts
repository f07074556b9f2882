/*
 * Starts the page storage plugin on a temporary home and calls its `keep` method as a page would,
 * through a `remotes` stub that only catches the method. The file is read back afterwards.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RemoteMethod, Remotes } from '@kestrove-ai/kvr-api-remotes'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import * as pageStorage from './page-storage.ts'

test('an entry that makes no sense costs only itself, in the file and from a page', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'kvr-storage-'))
  // Set before the plugin starts, because `apply` works out the path of its file once.
  vi.stubEnv('KVR_HOME', home)
  const file = path.join(home, 'page-storage.json')
  writeFileSync(file, JSON.stringify({ 'kvr.drafts': [1, 'old'], broken: 'x' }))
  const root = new Context()
  onTestFinished(async () => {
    await root.fiber.dispose()
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  })
  let keep!: RemoteMethod
  const register: Remotes['register'] = (_name, methods) => {
    keep = methods.keep!
    return () => undefined
  }
  root.provide('remotes', { register } as Remotes)
  await root.plugin(pageStorage)
  const call = { signal: new AbortController().signal } as never
  // The time 6 is later than the stored 1, so 'new' replaces 'old'. 'gone' has no number as its
  // time and is dropped without harming the other two.
  await keep(call, { 'my plugin/colour': [5, '"red"'], 'kvr.drafts': [6, 'new'], gone: [null, 'x'] })
  const kept = { 'kvr.drafts': [6, 'new'], 'my plugin/colour': [5, '"red"'] }
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(kept)
})
