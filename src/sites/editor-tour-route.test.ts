/*
 * Sends requests to the tour route through a test page, with a temporary home folder and a current
 * account that the test changes as it goes. It passes through reading, completing, switching
 * accounts, malformed requests and finally a damaged store. Later steps depend on the marker that
 * earlier ones left behind.
 */
import { globSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { hostWithPage, said } from '../common/test-page.ts'
import { handleEditorTourRequest } from './editor-tour-route.ts'

test('each account has taken the tour or not, and only its own user hears of it', async () => {
  const home = testFolder()
  vi.stubEnv('KVR_HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  // Read anew by the route on each request, so assigning it is how the test switches accounts.
  let current: string | undefined = 'one'
  const send = await hostWithPage({ '/tour': (...asked) => handleEditorTourRequest(...asked, () => current) })
  const ask = (action: unknown, account: unknown, more = {}) =>
    said(send('/tour', 'POST', { action, account, ...more }))

  expect(await ask('read', 'one')).toEqual([200, { completed: false }])
  expect(await ask('complete', 'one')).toEqual([200, { completed: true }])
  expect(await ask('read', 'one')).toEqual([200, { completed: true }])
  const changed = [403, { error: 'account changed' }]
  // With its trailing blank this is a valid account name, just not the current one: 403 and not
  // 400.
  expect(await ask('read', 'one ')).toEqual(changed)
  current = 'two'
  expect(await ask('read', 'one')).toEqual(changed)
  expect(await ask('read', 'two')).toEqual([200, { completed: false }])
  current = undefined
  expect(await ask('complete', 'two')).toEqual(changed)
  // Nobody is signed in here, yet the answer is 400, because the shape is checked before the
  // account. 257 characters are one too many.
  for (const wish of [
    ['skip', 'one'],
    ['read', ' '],
    ['read', 'x'.repeat(257)],
    ['read', 1],
    ['read', 'one', { a: 1 }],
  ])
    expect(await ask(...(wish as [string, string]))).toEqual([400, { error: 'invalid editor tour request' }])

  current = 'one'
  const [marker] = globSync('editor-tour/*.done', { cwd: home })
  // The added line break makes the text differ from `done`, so the marker no longer counts.
  writeFileSync(path.join(home, marker!), 'done\n')
  expect(await ask('read', 'one')).toEqual([200, { completed: false }])
  rmSync(path.join(home, 'editor-tour'), { recursive: true })
  // A file where the folder belongs makes writing the marker fail.
  writeFileSync(path.join(home, 'editor-tour'), '')
  expect(await ask('complete', 'one')).toEqual([500, { error: 'editor tour preference unavailable' }])
})
