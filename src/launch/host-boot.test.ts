import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { bootInTime } from './host-boot.ts'

test('a plugin that never finishes loading fails the start by its name', async () => {
  const folder = testFolder({
    'ravlin.yml': '[]',
    'sound.mjs': 'export const apply = () => undefined',
    'module.mjs': 'export const apply = () => undefined; await new Promise(() => undefined)',
    'setup.mjs': 'export const apply = () => new Promise(() => undefined)',
    'node_modules/added/package.json': { name: 'added', type: 'module', exports: './index.js' },
    'node_modules/added/index.js': 'export const apply = () => new Promise(() => undefined)',
  })
  const boot = (...names: string[]) =>
    bootInTime(
      [
        'app',
        path.join(folder, 'ravlin.yml'),
        [{ insert: names.map((name) => ({ id: name, name: name === 'row' ? 'added' : `./${name}.mjs` })) }],
        async () => undefined,
        pathToFileURL(path.join(folder, 'ravlin.yml')).href,
      ],
      2000,
    )
  await Promise.all([
    expect(boot('sound', 'module')).rejects.toThrow(/within 2000ms: module$/),
    expect(boot('sound', 'setup')).rejects.toThrow(/within 2000ms: setup$/),
    expect(boot('row')).rejects.toThrow(/within 2000ms: row of added$/),
  ])
  const host = await boot('sound')
  await host.fiber.dispose()
})
