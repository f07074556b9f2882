/*
 * Runs the settings service in a booted host over a temporary profile and checks what reaches the
 * running plugins, the patch file and the pages. The profile and two small plugins are written
 * once, as source text. Each test then begins without a patch file and with a fresh host in
 * `root`, which is disposed afterwards. Tests of what lasts dispose the host themselves and start
 * another one over the same file.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Remotes } from '@kestrove-ai/kvr-api-remotes'
import type { LoaderRow, ProfileContext } from '@kestrove-ai/kvr-app-boot'
import {
  boot,
  initProfile,
  loadOverlayPatches,
  resolveProfileDir,
  resolveRuntimePackages,
} from '@kestrove-ai/kvr-app-boot'
import type { SettingsRow } from '@kestrove-ai/kvr-settings'
import type { Context } from '@kestrove-ai/ravlin'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'

const home = await realpath(await mkdtemp(path.join(tmpdir(), 'settings-')))
afterAll(() => rm(home, { recursive: true, force: true }))

const dir = resolveProfileDir('test', home)
const patchPath = path.join(dir, 'ravlin.patch.yml')
initProfile(dir, [])
// The empty list leaves it to `start` to say which rows there are.
await writeFile(path.join(dir, 'ravlin.yml'), '[]\n')
await resolveRuntimePackages({
  installAnchor: fileURLToPath(new URL('../../../../package.json', import.meta.url)),
  home,
  profile: { name: 'test', dir, layers: [] },
})
await mkdir(path.join(dir, 'node_modules/shell'), { recursive: true })
await writeFile(
  path.join(dir, 'node_modules/shell/package.json'),
  '{"name":"shell","type":"module","exports":"./index.js"}',
)
// `port` and `tags` are live and change in place, while a new `width` makes the plugin load anew.
// A `width` of 101 passes `parse` and fails only in `apply`, so it reaches the case where a change
// has been stored and must be undone.
await writeFile(
  path.join(dir, 'node_modules/shell/index.js'),
  `import { defineConfig, live } from '@kestrove-ai/ravlin'
   const number = (value = 7) => { if (typeof value !== 'number') throw new Error('no number'); return value }
   export const Config = defineConfig({ port: live({ parse: number }), tags: live({ parse: (value) => value ?? [] }), width: { parse: number } })
   export function apply(ctx, config) {
     if (config.width > 100) throw new Error('too wide')
     ctx.provide('shell', config)
   }`,
)

/** Counts its own starts and stops in the settings. */
await writeFile(
  path.join(dir, 'busy.mjs'),
  `import { defineConfig, live } from '@kestrove-ai/ravlin'
   export const inject = ['settings']
   export const Config = defineConfig({ count: live({ parse: (value = 0) => value }), size: { parse: (value) => value } })
   export async function apply(ctx, { count }) {
     const add = () => ctx.settings.update('busy', { count: count.get() + 1 })
     ctx.effect(() => add)
     await add()
   }`,
)

let root: Context
beforeEach(async () => {
  // This has to come before the start, which reads the file.
  await rm(patchPath, { force: true })
  root = await start()
})
afterEach(() => root.fiber.dispose())

function start(...more: LoaderRow[]): Promise<Context> {
  const rows = [
    { id: 'settings', name: '@kestrove-ai/kvr-settings' },
    { id: 'shell', name: 'shell', config: { tags: ['base'], width: 5 } },
    ...more,
  ]
  let own: ReturnType<typeof loadOverlayPatches> = []
  try {
    own = loadOverlayPatches('test', patchPath)
  } catch {
    // Nothing is set yet.
  }
  // The rows are inserted first, because the user's patches refer to them by id.
  return boot(
    'test',
    path.join(dir, 'ravlin.yml'),
    [{ insert: rows }, ...own],
    async (context) => void context.provide('profileContext', { patchPath } as ProfileContext),
    pathToFileURL(path.join(dir, 'package.json')).href,
  )
}

const shell = () => root.settings.describe().find((row) => row.ns === 'shell')!

test('an update reaches live readers, the event, the file and the next start', async () => {
  const config = root.get('shell')
  expect(shell()).toMatchObject({ value: { port: 7, tags: ['base'], width: 5 }, user: {} })
  const heard: unknown[] = []
  root.on('settings/document-updated', (ns) => void heard.push([ns, config.port.get()]))

  const tags = [{ title: 'mine', until: null }]
  // The second update is called before the first has settled. The queue takes them in order, so
  // the listener reads 8 and then 9, not 9 twice.
  const first = root.settings.update('shell', { port: 8, tags })
  await Promise.all([first, root.settings.update('shell', { port: 9 })])
  expect(heard).toEqual([
    ['shell', 8],
    ['shell', 9],
  ])
  // The same object is still provided, so the plugin took both ports without a restart.
  expect(root.get('shell')).toBe(config)
  expect(shell()).toMatchObject({ value: { port: 9, tags, width: 5 }, user: { port: 9, tags } })

  await root.fiber.dispose()
  root = await start()
  expect(shell().value.tags).toEqual(tags)

  // Null removes the user's `tags`, but the row's own `['base']` is back only with the next start.
  // `width` is not live, so the plugin loads anew and its config has to be fetched again.
  await root.settings.update('shell', { tags: null, width: 6 })
  expect(root.get('shell').width).toBe(6)
  await root.fiber.dispose()
  root = await start()
  expect(shell()).toMatchObject({ value: { port: 9, tags: ['base'], width: 6 }, user: { port: 9, width: 6 } })
})

test('what somebody writes into the document meanwhile stays, and is never taken for the known state', async () => {
  await root.settings.update('shell', { port: 1 })
  const { revision } = shell()
  await writeFile(patchPath, '# mine\n- id: shell\n  config: { port: 2 }\n')
  // The revision belongs to `{ port: 1 }`, but the file now holds `{ port: 2 }`. The refusal also
  // updates what the service knows, which the next line relies on.
  await expect(root.settings.update('shell', { port: 3 }, revision)).rejects.toThrow('changed meanwhile')
  expect(shell().user).toEqual({ port: 2 })
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  // The port alone would be fine. It is taken back together with the width, since a patch holds as
  // a whole or not at all.
  await expect(root.settings.update('shell', { port: 3, width: 101 })).rejects.toThrow('too wide')
  errors.mockRestore()
  await root.settings.update('shell', { tags: ['new'] })
  // Only `tags` was added: the comment and the port written by hand are still there.
  expect(await readFile(patchPath, 'utf8')).toBe('# mine\n- id: shell\n  config: { port: 2, tags: [ new ] }\n')
  // Whoever changes one entry of a list finds those that came by hand.
  await writeFile(patchPath, '- id: shell\n  config: { tags: [ new, by hand ] }\n')
  // The function gets the list as the file has it now, with the entry that the service has not
  // read before.
  await root.settings.update('shell', ({ tags }) => ({ tags: [...(tags as string[]), 'last'] }))
  expect(shell().value.tags).toEqual(['new', 'by hand', 'last'])
})

test('an expression that somebody has written into a list stays one while other entries change', async () => {
  await writeFile(patchPath, '- id: shell\n  config:\n    tags:\n      - name: !!js 1 + 1\n')
  const add = (entry: unknown) =>
    root.settings.update('shell', ({ tags }) => ({ tags: [...(tags as unknown[]), entry] }))
  // The function passes on the expression object that was read from the file, which is allowed.
  // Readers see its result, 2, while the file keeps the expression.
  await add('two')
  expect(shell().value.tags).toEqual([{ name: 2 }, 'two'])
  // This object has the form of an expression but is not one that came from the file, so it is
  // refused.
  await expect(add({ name: { __jsExpr: '1 + 1' } })).rejects.toThrow('no expressions')
  expect(await readFile(patchPath, 'utf8')).toContain('- name: !!js 1 + 1\n      - two\n')
})

test('what a reader changes in the lists that it was given is stored once it says so, and not before', async () => {
  await root.settings.update('shell', { tags: [{ titles: ['one'] }] })
  for (const field of ['user', 'value'] as const) {
    // Both the outer list and a list inside an entry are changed, so a shallow copy would give
    // itself away.
    const tags = shell()[field].tags as { titles: string[] }[]
    tags[0]!.titles.push(field)
    tags.push({ titles: [`${field} too`] })
    // Searching the JSON for the field's name works because neither `user` nor `value` occurs in
    // the lists before its own round.
    for (const known of [shell().user.tags, shell().value.tags, root.get('shell').tags.get()])
      expect(JSON.stringify(known)).not.toContain(field)
    await root.settings.update('shell', { tags })
    expect(await readFile(patchPath, 'utf8')).toContain(`${field} too`)
  }
})

test('a plugin may change its own settings while it starts and while it stops', async () => {
  await root.fiber.dispose()
  root = await start({ id: 'busy', name: './busy.mjs' })
  const count = () => root.settings.describe().find((row) => row.ns === 'busy')?.value.count
  expect(count()).toBe(1)
  // `size` is not live, so the plugin stops, which makes the count 2, and starts again, which
  // makes it 3. Both updates happen while this one is waiting for the reload, and would block it
  // if it still held the queue.
  await root.settings.update('busy', { size: 2 })
  expect(count()).toBe(3)
})

test('pages get all namespaces, again after each change, and change them', async () => {
  let offered: Parameters<Remotes['register']> | undefined
  const register: Remotes['register'] = (...remote) => {
    offered = remote
    return () => undefined
  }
  root.provide('remotes', { register })
  const [name, methods, streams] = offered!
  expect(name).toBe('settings')
  const sent: unknown[] = []
  // Subscribing sends the present rows at once, hence port 7 first. Port 5 is set after `stop` and
  // must not arrive.
  const stop = streams!.describe!((rows) => void sent.push((rows as SettingsRow[]).find((row) => row.ns === 'shell')))
  await methods.update!({ signal: new AbortController().signal }, 'shell', { port: 4 })
  stop()
  await root.settings.update('shell', { port: 5 })
  const row = (port: number) => ({ ns: 'shell', value: { port, tags: ['base'], width: 5 } })
  expect(sent).toEqual([row(7), row(4)])
})

test('what cannot be applied or stored changes nothing', async () => {
  await root.settings.update('shell', { port: 1 })
  const { revision } = shell()
  // This update makes the revision above stale for the attempt further down.
  await root.settings.update('shell', { port: 2 }, revision)
  const stored = await readFile(patchPath, 'utf8')
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)

  // The wrong type is refused before anything is written, whereas the width below is written and
  // then taken back.
  await expect(root.settings.update('shell', { port: 'x' })).rejects.toThrow('no number')
  await expect(root.settings.update('shell', { width: 101 })).rejects.toThrow('too wide')
  await expect(root.settings.update('shell', { port: 3 }, revision)).rejects.toThrow('changed meanwhile')
  await expect(root.settings.update('shell', { tags: [{ __jsExpr: '1' }] })).rejects.toThrow('no expressions')
  await expect(root.settings.update('nobody', { port: 3 })).rejects.toThrow('there are no settings of "nobody"')
  expect(loadOverlayPatches('test', patchPath)).toEqual([{ id: 'shell', config: { port: 2 } }])
  // The text must be the same to the byte, not just in meaning.
  expect(await readFile(patchPath, 'utf8')).toBe(stored)

  // A file that cannot be parsed must not be overwritten, and the plugin goes on with the last
  // good values.
  await writeFile(patchPath, '- broken: [')
  await expect(root.settings.update('shell', { port: 3 })).rejects.toThrow(`cannot read ${patchPath}`)
  errors.mockRestore()
  expect(await readFile(patchPath, 'utf8')).toBe('- broken: [')
  expect(root.get('shell').port.get()).toBe(2)
  expect(shell().value).toEqual({ port: 2, tags: ['base'], width: 5 })
})
