/*
 * Checks the messages for malformed plugin lists, then boots a real app whose rows declare two
 * presets and a registry. The presets are mounted on isolated contexts of that app, and a small
 * plugin written to a temporary folder shows through the value `mood` whether a preset has taken
 * effect and where it can be seen.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { boot } from '@kestrove-ai/kvr-app-boot'
import { expect, onTestFinished, test } from 'vitest'
import { entryListProblem } from './index.ts'

test.each([
  [{}, 'plugins must be a list'],
  [['text'], 'plugins[0] must be a map'],
  [[{ name: 'a' }, { id: 'b' }], 'plugins[1] must name a plugin'],
  [[{ group: true, config: [{ name: '' }] }], 'plugins[0].config[0] must name a plugin'],
  [[{ name: 'a' }, { group: true, config: [{ name: './b.js', config: {} }] }], undefined],
])('the problem of %j', (list, problem) => expect(entryListProblem(list)).toBe(problem))

test('a preset row gives an agent its plugins, for as long as the agent lives', async () => {
  const dir = mkdtempSync(path.join(tmpdir(), 'presets-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const module = path.join(dir, 'mood.mjs')
  writeFileSync(module, `export const apply = (ctx, { mood }) => void ctx.provide('mood', mood)`)
  const rootConfig = path.join(dir, 'ravlin.yml')
  writeFileSync(rootConfig, '[]\n')
  // The first entry names a package that can't be loaded, but its `disabled` expression is true,
  // so it must not keep the preset from mounting. The plugin that works sits inside a group, so
  // nested entries are covered too.
  const plugins = [
    { name: 'no-such-package', disabled: { __jsExpr: 'true' } },
    { group: true, config: [{ name: pathToFileURL(module).href, config: { mood: { __jsExpr: '"calm" + 1' } } }] },
  ]
  const preset = (id: string, list: unknown) => ({
    id,
    name: '@kestrove-ai/kvr-agent-preset',
    config: { id, plugins: list },
  })
  // `broken` differs from `calm` only in its last entry, the same missing package without
  // `disabled`.
  const rows = [
    preset('calm', plugins),
    preset('broken', [...plugins, { name: 'no-such-package' }]),
    { id: 'agent-preset-registry', name: '@kestrove-ai/kvr-agent-preset-registry', config: { current: 'calm' } },
  ]
  const root = await boot('test', rootConfig, [{ insert: rows }], async () => undefined, import.meta.url)
  onTestFinished(() => root.fiber.dispose())

  const agent = root.isolate('agent')
  expect(root.agentPresets.resolve()?.id).toBe('calm')
  // Whoever prepares an agent may have mounted its preset already.
  for (let time = 0; time < 2; time += 1) await root.agentPresets.mount(agent, 'calm')
  // `calm1` is the result of the expression `"calm" + 1`, so the config was evaluated before it
  // reached the plugin.
  expect(agent.get('mood')).toBe('calm1')
  await agent.fiber.dispose()
  expect(root.get('mood')).toBeUndefined()
  const other = root.isolate('other')
  await expect(root.agentPresets.mount(other, 'none')).rejects.toMatchObject({ code: 'agent-preset/not-found' })
  await expect(root.agentPresets.mount(other, 'broken')).rejects.toMatchObject({ code: 'agent-preset/invalid' })
  // The working plugin comes before the missing one in `broken`, and still nothing of it may show
  // at the root.
  expect(root.get('mood')).toBeUndefined()
})
