/*
 * Runs `createClientPlugins` with scripts loaded from blob URLs and checks starting, failure
 * reports, syncing and retrying. `moduleOf` wraps a factory body into a script, and `plugin`
 * writes a body that notes its start and its stop. The notes go to `seen`, which the modules reach
 * through `require('shared')`, so its order tells what ran and when. Each test has a root context
 * of its own, which is disposed of afterwards.
 */
import { Context, FiberState } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createClientPlugins } from './client-plugins.ts'
import { createModuleScripts } from './module-scripts.ts'

const seen: string[] = []

/** A page module as the build writes it. */
function moduleOf(name: string, body: string, inject: string[] = []) {
  // The body runs inside the factory: a throw there fails the loading of the module, while a throw
  // within the returned `apply` fails its start.
  const text = `__ModuleLoader__.load({ id: '${name}', factory(require) { const { seen } = require('shared'); ${body} } })`
  return { name, row: name, url: URL.createObjectURL(new Blob([text], { type: 'text/javascript' })), inject }
}

/**
 * `more` comes last in `apply`, so it can return a promise that the start has to wait for.
 */
const plugin = (name: string, more = '') =>
  `return { apply(ctx) { seen.push('+${name}'); ctx.effect(() => () => void seen.push('-${name}')); ${more} } }`

let root: Context
let page: ReturnType<typeof createClientPlugins>

beforeEach(() => {
  root = new Context('page')
  root.logger.exporter({ export: () => undefined })
  page = createClientPlugins(root, createModuleScripts({ shared: { seen } }))
  // Emptied in place, because the modules hold this very array; a new one would not receive their
  // notes.
  seen.length = 0
})

afterEach(() => root.fiber.dispose())

test('modules that cannot be loaded or started are named, and the others run', async () => {
  const { loader, modules } = page
  // Each bad case fails in its own way: a throwing factory, an unknown `require`, a rejected
  // `apply`, a script that registers as `stranger` where `expected` is wanted, and an address that
  // cannot be loaded. `patient` needs the service that `slow`, listed after it, provides.
  const cases = [
    moduleOf('good', plugin('good')),
    moduleOf('throws', 'throw new Error("no luck")'),
    moduleOf('curious', 'require("fs")'),
    moduleOf('failing', 'return { apply: async () => { throw new Error("later") } }'),
    { ...moduleOf('stranger', plugin('stranger')), name: 'expected' },
    { name: 'gone', row: 'gone', url: '/no-such-module.js', inject: ['good'] },
    moduleOf('patient', `return { inject: ['late'], apply() { seen.push('+patient') } }`),
    moduleOf('slow', plugin('slow', `return Promise.resolve().then(() => void ctx.provide('late', 1))`)),
  ]
  const syncing = modules.entries.sync({ modules: cases })
  await expect(loader.await()).rejects.toThrow('throws: no luck; curious: curious asks for fs')
  await syncing
  expect(modules.entries.state().failures.map(({ id }) => id)).toEqual([
    'throws',
    'curious',
    'failing',
    'expected',
    'gone',
  ])
  expect(modules.importError('gone')?.message).toBe('cannot load /no-such-module.js')
  expect(modules.manifest.modules.find(({ id }) => id === 'gone')).toEqual({ id: 'gone', inject: ['good'] })
  // No fiber means that the plugin never started. `failing` has one, since its module loaded and
  // only `apply` was rejected.
  expect(loader.entries.map(({ options, fiber }) => [options.name, fiber?.state])).toEqual([
    ['good', FiberState.active],
    ['throws', undefined],
    ['curious', undefined],
    ['failing', FiberState.failed],
    ['expected', undefined],
    ['gone', undefined],
    ['patient', FiberState.active],
    ['slow', FiberState.active],
  ])
  // `patient` is listed before `slow` but starts after it, once `late` is there.
  expect(seen).toEqual(['+good', '+slow', '+patient'])
})

test('a plugin that waits for a misspelt service is told with the word', async () => {
  const { loader, modules } = page
  // With `late` provided, the message can name only `slot`.
  root.provide('late', 1)
  await modules.entries.sync({ modules: [moduleOf('typo', `return { inject: ['slot', 'late'], apply() {} }`)] })
  // Others may still bring it.
  await loader.await()
  const message = 'waits for "slot", which no plugin offers'
  expect(modules.entries.state().failures).toEqual([{ id: 'typo', message, isWaiting: true }])
})

test('the page follows the graph: what left stops, what changed is renewed, the rest is left alone', async () => {
  const { loader, modules } = page
  const [a, b, c] = ['a', 'b', 'c'].map((name) => moduleOf(name, plugin(name))) as [any, any, any]
  await modules.entries.sync({ modules: [a, b] })
  const renewed = moduleOf('b', plugin('b2'))
  // The second sync is asked for before the first is done. The outcome must match the second,
  // without `a`, and the modules in both lists must start just once.
  const first = modules.entries.sync({ modules: [a, renewed, c] })
  const second = modules.entries.sync({ modules: [renewed, c] })
  await Promise.all([first, second])
  await loader.await()
  expect(loader.entries.map(({ options }) => options.name)).toEqual(['b', 'c'])
  // `+b2` does not end in `b`, so this sees only the old module: started once and stopped once.
  expect(seen.filter((step) => step.endsWith('b'))).toEqual(['+b', '-b'])
  expect(seen.filter((step) => step.endsWith('a'))).toEqual(['+a', '-a'])
  expect(seen.filter((step) => /b2|c/.test(step))).toEqual(['+b2', '+c'])

  await expect(modules.entries.sync({} as never)).rejects.toThrow('no list of modules')
  // A refused sync leaves the running plugins as they were.
  expect(loader.entries).toHaveLength(2)
})

test('a retry renews only what failed', async () => {
  const { loader, modules } = page
  vi.stubGlobal('ready', false)
  // This one throws while loading and `late` throws in `apply`, so the retry has to cover both
  // kinds of failure.
  const flaky = moduleOf('flaky', `if (!globalThis.ready) throw new Error('not yet'); ${plugin('flaky')}`)
  const late = moduleOf(
    'late',
    `return { apply() { if (!globalThis.ready) throw new Error('no'); seen.push('+late') } }`,
  )
  await modules.entries.sync({ modules: [moduleOf('good', plugin('good')), flaky, late] })
  await expect(loader.await()).rejects.toThrow('flaky: not yet; late: no')
  vi.stubGlobal('ready', true)
  await modules.entries.retry()
  await loader.await()
  expect(modules.entries.state().failures).toEqual([])
  // A single `+good` without a `-good` shows that the healthy plugin was not restarted.
  expect(seen).toEqual(['+good', '+flaky', '+late'])
  vi.unstubAllGlobals()
})
