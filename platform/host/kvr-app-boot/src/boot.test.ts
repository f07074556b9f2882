/*
 * Boots hosts from a temporary profile whose plugins are real packages on disk, and checks what
 * loads, what fails and what is released. `install` writes a package and `start` boots with the
 * patches of a test. Plugin code reports by pushing to the global `bootSeen`, which is the same
 * array as `seen`. Profile and packages stay for the whole run, while `seen` is emptied before
 * each test.
 */
import { mkdir, mkdtemp, readlink, realpath, rm, writeFile } from 'node:fs/promises'
import { registerHooks } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { LoaderPatch } from '@kestrove-ai/kvr-app-boot'
import { boot, initProfile, PluginPackages, resolveProfileDir, resolveRuntimePackages } from '@kestrove-ai/kvr-app-boot'
import type { Context } from '@kestrove-ai/ravlin'
import { FiberState } from '@kestrove-ai/ravlin'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'

/**
 * The temporary folder can lie behind a symlink, as on macOS. Node reports modules by their real
 * path, and the tests compare such paths.
 */
const home = await realpath(await mkdtemp(path.join(tmpdir(), 'boot-')))
afterAll(() => rm(home, { recursive: true, force: true }))

const dir = resolveProfileDir('test', home)
initProfile(dir, [])
// The root config has no rows, so what a test loads comes from its patches alone.
await writeFile(path.join(dir, 'ravlin.yml'), '[]\n')

/** What the fixture's plugins did. */
const seen: unknown[] = []
// Plugins are modules of their own and cannot see this scope, so they reach the array through the
// global object.
Object.assign(globalThis, { bootSeen: seen })
// Emptied in place, because a new array would no longer be the one that the plugins push to.
beforeEach(() => void seen.splice(0))

/**
 * Without a `source` the package exports only `./client` and has no main module to import.
 * `manifest` is spread last, so its fields win over the defaults.
 */
async function install(name: string, source: string | undefined, manifest: object = {}): Promise<string> {
  const folder = path.join(dir, 'node_modules', name)
  await mkdir(folder, { recursive: true })
  const exports = source === undefined ? { './client': { default: './client.js' } } : './index.js'
  await writeFile(
    path.join(folder, 'package.json'),
    JSON.stringify({ name, version: '1.2.3', type: 'module', exports, ...manifest }),
  )
  if (source !== undefined) await writeFile(path.join(folder, 'index.js'), source)
  return folder
}

function start(patches: LoaderPatch[], prepare: (root: Context) => Promise<void> = async () => undefined) {
  // Bare plugin names are resolved from this URL, which makes the profile's `node_modules` the
  // place where they are found.
  const manifest = pathToFileURL(path.join(dir, 'package.json')).href
  return boot('app', path.join(dir, 'ravlin.yml'), patches, prepare, manifest)
}

test('plugins of real packages run after the preparation, with their configuration', async () => {
  await install('@fixture/service', `export const apply = (ctx) => void ctx.provide('fixture', 'service')`)
  await install(
    'uses-it',
    `export const name = 'user'
     export const inject = ['fixture', 'early']
     export function apply(ctx, config) {
       bootSeen.push([ctx.get('fixture'), ctx.get('early'), config])
       ctx.effect(() => () => bootSeen.push('released'))
     }`,
  )
  await install('page-only', undefined, { kvr: { client: {} } })
  // This package can be imported but exports no `apply`; its row is expected to end up without a
  // fiber, like that of `page-only`.
  await install('shared', `export const LIMIT = 1`, { kvr: { client: {} } })
  await writeFile(path.join(dir, 'own.mjs'), `export default (ctx) => void bootSeen.push(ctx.fiber.name)`)
  let prepared: Context | undefined
  // The first row injects `fixture`, which a later row inside a group provides, so row order must
  // not decide when it applies. `off` names a package that does not exist and would fail if it
  // were imported. The second patch disables `waits`, a row that the first has inserted.
  const root = await start(
    [
      {
        insert: [
          { id: 'user', name: 'uses-it', config: { n: 1, is: { __jsExpr: 'process.pid > 0' } } },
          { id: 'off', name: 'not-installed', disabled: { __jsExpr: 'true' } },
          { id: 'group', group: true, config: [{ id: 'service', name: '@fixture/service' }] },
          { id: 'page', name: 'page-only' },
          { id: 'waits', name: 'uses-it' },
          { id: 'own', name: './own.mjs' },
          { id: 'shared', name: 'shared' },
        ],
      },
      { id: 'waits', disabled: true },
    ],
    async (context) => {
      prepared = context
      // The delay shows that the rows wait for the preparation: loading earlier would find no
      // `early`.
      await new Promise(setImmediate)
      context.provide('early', 'prepared')
    },
  )
  expect(root).toBe(prepared)
  expect(seen).toEqual([['service', 'prepared', { n: 1, is: true }], 'own'])
  // The group itself is not among the entries, only the `service` row inside it.
  expect(root.loader.entries.map((entry) => [entry.id, entry.disabled, entry.fiber?.name])).toEqual([
    ['user', false, 'user'],
    ['off', true, undefined],
    ['service', false, 'service'],
    ['page', false, undefined],
    ['waits', true, undefined],
    ['own', false, 'own'],
    ['shared', false, undefined],
  ])
  expect(root.loader.entries[3]?.package).toMatchObject({
    name: 'page-only',
    version: '1.2.3',
    dir: path.join(dir, 'node_modules/page-only'),
  })

  const changed = vi.fn()
  root.on('loader/changed', changed)
  const waits = root.loader.entries[4]!
  // Impatient clicks.
  await Promise.all([false, false, true, false].map((off) => root.loader.setDisabled(waits, off)))
  expect(waits.fiber?.state).toBe(FiberState.active)
  await root.loader.setDisabled(waits, true)
  // `waits` begins disabled. The clicks turn it on, ask for the same again, turn it off and turn
  // it on, which makes three changes; the call after them is the fourth.
  expect(changed).toHaveBeenCalledTimes(4)
  await root.fiber.dispose()
  // `waits` ran twice and was released twice, and `user` is released with the root, which makes
  // three.
  expect(seen.filter((value) => value === 'released')).toHaveLength(3)
})

test('a failed start names its rows and leaves nothing running', async () => {
  await install('good', `export const apply = (ctx) => void ctx.effect(() => () => bootSeen.push('released'))`)
  await install('bad', `export const apply = async () => { throw new Error('no luck') }`)
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const rows = [
    { id: 'first', name: 'good' },
    { id: 'second', name: 'bad' },
  ]
  await expect(start([{ insert: rows }])).rejects.toThrow('plugins did not load: second: no luck')
  // `boot` rejects without waiting for the disposal, so the release may come after the error.
  await vi.waitFor(() => expect(seen).toEqual(['released']))

  // A failed `boot` hands out no root, so the preparation is the only place to get hold of it.
  let root: Context | undefined
  const missing = start([{ insert: [{ id: 'third', name: 'not-there' }, ...rows] }], async (context) => {
    root = context
  })
  await expect(missing).rejects.toThrow(/third: .*not-there/)
  await vi.waitFor(() => expect(root?.fiber.state).toBe(FiberState.disposed))
  const expression = { __jsExpr: 'nowhere.x' }
  await expect(start([{ insert: [{ id: 'fourth', name: 'good', config: { expression } }] }])).rejects.toThrow(
    'fourth: cannot evaluate nowhere.x: nowhere is not defined',
  )
  await expect(start([], () => Promise.reject(new Error('unprepared')))).rejects.toThrow('unprepared')
  // Here no plugin fails: the listener disposes the root during the load, and `boot` notices
  // afterwards that the root is no longer active.
  const quit = start([{ insert: rows.slice(0, 1) }], async (context) => {
    context.on('internal/plugin', () => void context.fiber.dispose())
  })
  await expect(quit).rejects.toThrow('app: the host was stopped while it started')
  // This cleanup never finishes. The start must still reject with the plugin's error, which it
  // could not do if `boot` awaited the disposal.
  const hangs = start([{ insert: rows }], async (context) => {
    context.effect(() => () => new Promise(() => undefined))
  })
  await expect(hangs).rejects.toThrow('second: no luck')
  errors.mockRestore()
})

posixTest.each([
  { fault: 'throws', source: `\nexport function apply() { throw new Error('oops') }`, text: 'oops', line: 2 },
  { fault: 'is cut off', source: 'export function apply() {\n', text: 'Unexpected end of input', line: 2 },
  {
    fault: 'throws and never stops',
    source: `export function apply(ctx) {
      ctx.effect(() => () => new Promise(() => undefined))
      ctx.provide('twice', 1)
      ctx.provide('twice', 2)
    }`,
    text: 'service twice is already provided',
    line: 4,
  },
])('the error of a plugin that $fault names its line', async ({ source, text, line }) => {
  // Each case gets a package name of its own, such as `faulty-2-4` for `oops`. Node caches modules
  // by URL, so a shared name could bring back the module of an earlier case.
  const folder = await install(`faulty-${line}-${text.length}`, source)
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const failed = start([{ insert: [{ id: 'faulty', name: path.basename(folder) }] }])
  const place = path.join(folder, 'index.js')
  // The expected text stops after the line number, so a column may follow it.
  await expect(failed).rejects.toThrow(`plugins did not load: faulty: ${text} (${place}:${line}`)
  await expect(failed).rejects.toMatchObject({ rows: ['faulty'] })
  errors.mockRestore()
})

test('a resolution hook that is there before the start decides which copy of a package loads', async () => {
  await install('twice', `export const apply = () => void bootSeen.push('profile')`)
  await writeFile(path.join(home, 'other.mjs'), `export const apply = () => void bootSeen.push('other')`)
  const loader = import.meta.resolve('@kestrove-ai/ravlin-plugin-loader')
  const importers = [loader, pathToFileURL(path.join(dir, 'package.json')).href]
  // Only imports of `twice` that come from the loader or the profile's manifest are redirected;
  // others go on to `next`. `shortCircuit` is required because this branch answers without calling
  // `next`.
  const hook = registerHooks({
    resolve: (specifier, context, next) =>
      specifier === 'twice' && importers.includes(context.parentURL ?? '')
        ? { url: pathToFileURL(path.join(home, 'other.mjs')).href, shortCircuit: true }
        : next(specifier, context),
  })
  const root = await start([{ insert: [{ name: 'twice' }] }])
  // The hook holds for the whole process, so it is taken away once the plugin has loaded.
  hook.deregister()
  await root.fiber.dispose()
  expect(seen).toEqual(['other'])
})

test('the packages of a start are those of the installation and of the profile', async () => {
  const packageDir = await install('bundle', undefined)
  // Four folders up from `src` is the root of the repository, whose manifest plays the
  // installation.
  const installAnchor = fileURLToPath(new URL('../../../../package.json', import.meta.url))
  const profile = { name: 'test', dir, layers: [{ packageName: 'bundle', packageDir }] }
  const resolution = await resolveRuntimePackages({ installAnchor, home, profile })
  // The second call meets what the first has left in the home and must cope with it.
  await resolveRuntimePackages({ installAnchor, home, profile })
  expect(resolution.entries.map(({ name, version, scope }) => [name, version, scope])).toEqual([
    ['@kestrove-ai/kvr', '0.1.0', 'install'],
    ['bundle', '1.2.3', 'profile'],
  ])
  // A plugin of the profile finds the host's packages without installing them.
  const link = path.join(home, 'profiles/node_modules/@kestrove-ai/ravlin')
  expect(await readlink(link)).toBe(path.join(path.dirname(installAnchor), 'node_modules/@kestrove-ai/ravlin'))

  const root = await start([], async (context) => void (await context.plugin(PluginPackages, { resolution })))
  const parent = pathToFileURL(path.join(dir, 'ravlin.yml'))
  // A path inside a package leads to that package, while a relative specifier belongs to none.
  expect(root.pluginPackages.packageOf('bundle/deep', parent)?.dir).toBe(packageDir)
  expect(root.pluginPackages.packageOf('@kestrove-ai/ravlin', parent)?.name).toBe('@kestrove-ai/ravlin')
  expect(root.pluginPackages.packageOf('./x.js', parent)).toBeUndefined()
  await root.fiber.dispose()
})
