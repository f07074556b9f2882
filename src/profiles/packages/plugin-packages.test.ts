/*
 * Loads the package service into a host with a temporary profile and asks which copy it reports.
 * The profile's yaml has a very high version and its semver a very low one, so one answer comes
 * from each side.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { packageRoot } from '../../common/package-paths.ts'
import { testFolder } from '../../common/test-folder.ts'
import { DesktopPluginPackages } from './plugin-packages.ts'

test('the host is told about the copy that loads', async () => {
  const at = (name: string) => `profile/node_modules/${name}/package.json`
  const folder = testFolder({
    [at('semver')]: { name: 'semver', version: '0.0.1' },
    [at('yaml')]: { name: 'yaml', version: '99.0.0', kvr: {} },
  })
  const dir = path.join(folder, 'profile')
  const host = new Context('test')
  host.provide('profileContext', { dir } as never)
  await host.plugin(DesktopPluginPackages, { resolution: { entries: [] } })
  // The ravlin.yml need not exist, as its folder is what gets compared with the profile's.
  const ask = (name: string, from = dir) =>
    host.get('pluginPackages')?.packageOf(name, pathToFileURL(path.join(from, 'ravlin.yml')))

  expect(ask('yaml/sub')).toEqual({
    name: 'yaml',
    version: '99.0.0',
    dir: path.join(dir, 'node_modules/yaml'),
    manifestPath: path.join(folder, at('yaml')),
    manifest: { name: 'yaml', version: '99.0.0', kvr: {} },
  })
  expect(ask('semver')?.dir).toBe(path.join(packageRoot, 'node_modules/semver'))
  // Elsewhere the host answers itself.
  expect(ask('yaml', folder)).toBeUndefined()
  // A relative specifier names no package, so even a question from the profile's folder goes to
  // the base class.
  expect(ask('./yaml')).toBeUndefined()
  await host.fiber.dispose()
})
