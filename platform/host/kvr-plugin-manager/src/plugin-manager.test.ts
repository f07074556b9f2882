/*
 * Runs the plugin manager against a real host and the real package manager. Before each test a
 * throwaway profile is written below the system's temporary directory and a host is booted on it;
 * afterwards the host is disposed and the directory removed. The tests call the service and then
 * read the profile's files back, so they check what is on disk as well as what was answered. The
 * helpers use the shared `home` and `dir`, which are set anew for each test, so call them only
 * from within one.
 */
import { execFileSync } from 'node:child_process'
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { findPackageJSON } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { boot, initProfile, PluginPackages, resolveRuntimePackages } from '@kestrove-ai/kvr-app-boot'
import type { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'

/**
 * The script is run with Node's own executable further down, so no pnpm on the search path is
 * needed.
 */
const pnpm = path.join(findPackageJSON('pnpm', import.meta.url)!, '../bin/pnpm.mjs')
let home: string
let dir: string
let root: Context

beforeEach(async () => {
  home = mkdtempSync(path.join(tmpdir(), 'plugins-'))
  dir = path.join(home, 'profiles/test')
  initProfile(dir, ['@kestrove-ai/kvr-base'])
  writeFileSync(path.join(dir, 'ravlin.yml'), '[]\n')
  // `good` leaves a service behind by which a test can tell whether it runs; `bad` throws as soon
  // as it is applied, with a text that the diagnostic must contain.
  for (const [name, text] of [
    ['good', 'ctx.provide("good", true)'],
    ['bad', 'throw new Error("no good")'],
  ])
    writeFileSync(path.join(dir, `${name}.mjs`), `export const apply = (ctx) => { ${text} }`)
  const resolution = await resolveRuntimePackages({
    installAnchor: import.meta.filename,
    home,
    profile: { name: 'test', dir, layers: [] },
  })
  const packageManager = { command: process.execPath, args: [pnpm], env: {} }
  root = await boot(
    'test',
    path.join(dir, 'ravlin.yml'),
    [
      {
        insert: [
          { id: 'subprocess', name: '@kestrove-ai/kvr-subprocess-local' },
          { id: 'plugin-manager', name: '@kestrove-ai/kvr-plugin-manager' },
          { id: 'good', name: './good.mjs' },
          { id: 'bad', name: './bad.mjs', disabled: true },
        ],
      },
    ],
    async (ctx) => {
      ctx.logger.exporter({ export() {} })
      // The plugin manager injects `profileContext` and reads these three fields of it. The cast
      // lets the others be left out.
      ctx.provide('profileContext', { dir, patchPath: path.join(dir, 'ravlin.patch.yml'), packageManager } as never)
      await ctx.plugin(PluginPackages, { resolution })
    },
    pathToFileURL(path.join(dir, 'package.json')).href,
  )
})
afterEach(async () => {
  // The host works in this directory, so it has to end before the files go.
  await root.fiber.dispose()
  rmSync(home, { recursive: true })
})

/**
 * Read from disk and not through the service, so that a wrong answer of the service can't hide a
 * wrong file.
 */
const bundles = () =>
  (JSON.parse(readFileSync(path.join(dir, 'package.json'), 'utf8')) as ProfileManifest).kvr?.profile?.bundles

/** A bundle in a directory of its own. */
function writeBundle(name: string): string {
  const source = path.join(home, name)
  mkdirSync(source)
  // `kvr.bundle` is what makes a package count as a bundle. Without it the package would be
  // installed, but never join the profile's list.
  const manifest = { name, version: '1.2.3', description: 'Something', kvr: { bundle: { patch: 'ravlin.patch.yml' } } }
  writeFileSync(path.join(source, 'package.json'), JSON.stringify(manifest))
  writeFileSync(path.join(source, 'README.md'), '# Something')
  writeFileSync(path.join(source, 'README.zh.md'), '# 某物')
  return source
}

test('a package is installed, switched off and on again, and removed', async () => {
  const { pluginManager } = root
  // Some people keep their files elsewhere.
  renameSync(path.join(dir, 'package.json'), path.join(home, 'mine.json'))
  // The manifest is now a link. The last check of this test makes sure that rewriting the bundle
  // list went through the link instead of replacing it with a plain file.
  symlinkSync(path.join(home, 'mine.json'), path.join(dir, 'package.json'))
  const target = `file:${writeBundle('some-bundle')}`
  expect(await pluginManager.install(target)).toEqual({
    changed: true,
    application: 'restart',
    stage: 'install',
    target,
  })
  expect(bundles()).toEqual(['@kestrove-ai/kvr-base', 'some-bundle'])
  const entry = { name: 'some-bundle', version: '1.2.3', description: 'Something', installed: true, removable: true }
  // The base bundle is listed without being a dependency of the profile, which is what makes it
  // official and not removable.
  expect(await pluginManager.listBundles()).toMatchObject([
    { name: '@kestrove-ai/kvr-base', official: true, installed: false, removable: false, enabled: true },
    { ...entry, official: false, enabled: true },
  ])
  expect(await pluginManager.readBundleDetail('some-bundle', 'zh')).toEqual({ status: 'ready', text: '# 某物' })
  // There is no README.fr.md, so the page without a language is used.
  expect(await pluginManager.readBundleDetail('some-bundle', 'fr')).toEqual({ status: 'ready', text: '# Something' })
  expect(await pluginManager.readBundleDetail('unknown', 'fr')).toEqual({ status: 'none' })

  expect(await pluginManager.setBundleEnabled('some-bundle', false)).toMatchObject({ changed: true })
  // The list no longer has the name, so nothing is written.
  expect(await pluginManager.setBundleEnabled('some-bundle', false)).toMatchObject({ changed: false })
  // Still a dependency, so it is shown after the listed ones.
  expect((await pluginManager.listBundles())[1]).toMatchObject({ ...entry, enabled: false })
  // The dependency was there before and after, so only the match between this target and its
  // recorded source puts the bundle back on the list.
  expect(await pluginManager.install(target)).toMatchObject({ changed: true })
  expect(bundles()).toEqual(['@kestrove-ai/kvr-base', 'some-bundle'])

  expect(await pluginManager.remove('some-bundle')).toMatchObject({ changed: true, stage: 'remove' })
  expect(bundles()).toEqual(['@kestrove-ai/kvr-base'])
  // With the package gone no manifest declares a bundle. The failure comes back as an answer, not
  // as a rejection.
  expect(await pluginManager.setBundleEnabled('some-bundle', true)).toMatchObject({ application: 'failed' })
  // Refused before the package manager runs, because the path doesn't exist.
  expect(await pluginManager.install(`file:${home}/nothing`)).toMatchObject({
    changed: false,
    application: 'failed',
    error: { code: 'install-failed', diagnostic: expect.stringContaining('nothing') },
  })
  expect(lstatSync(path.join(dir, 'package.json')).isSymbolicLink()).toBe(true)
})

posixTest(
  'a package that is installed again from the same archive is switched on again',
  async () => {
    writeBundle('package')
    const archive = path.join(home, 'some.tgz')
    execFileSync('tar', ['-czf', archive, '-C', home, 'package'])
    // With and without the protocol the target must lead to the same dependency. The second round
    // starts with the bundle switched off by the first, so it passes only if installing again
    // switches it on.
    for (const target of [archive, `file:${archive}`]) {
      expect(await root.pluginManager.install(target)).toMatchObject({ changed: true })
      expect(bundles()).toEqual(['@kestrove-ai/kvr-base', 'package'])
      await root.pluginManager.setBundleEnabled('package', false)
    }
  },
  60_000,
)

test('a plugin row is switched at once and stays so, unless it fails to start', async () => {
  const { pluginManager } = root
  const read = () => readFileSync(path.join(dir, 'ravlin.patch.yml'), 'utf8')
  // The first two rows belong to the host by their module names and so have no `patchId`.
  expect(await pluginManager.listPlugins()).toEqual([
    { id: 'subprocess', moduleName: '@kestrove-ai/kvr-subprocess-local', patchId: undefined, enabled: true },
    { id: 'plugin-manager', moduleName: '@kestrove-ai/kvr-plugin-manager', patchId: undefined, enabled: true },
    { id: 'good', moduleName: './good.mjs', patchId: 'good', enabled: true },
    { id: 'bad', moduleName: './bad.mjs', patchId: 'bad', enabled: false },
  ])
  expect(await pluginManager.setPluginEnabled('good', false)).toMatchObject({ changed: true, application: 'applied' })
  // The service went with its plugin, without a new start of the host.
  expect(root.get('good')).toBeUndefined()
  expect(read()).toContain('- id: good\n  disabled: true')
  expect(await pluginManager.setPluginEnabled('bad', true)).toMatchObject({
    changed: false,
    error: { diagnostic: expect.stringContaining('no good') },
  })
  // The start failed before anything was saved, so the next start won't try it either.
  expect(read()).not.toContain('bad')
  // No row offers this as its `patchId`, so the lookup finds nothing to switch.
  expect(await pluginManager.setPluginEnabled('subprocess', false)).toMatchObject({ application: 'failed' })
})
