import { chmodSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { smokeRemoteControl } from './remote-control-smoke.ts'

const modules = `${UNPACKED_SEGMENT}/node_modules`
const plugin = `${modules}/kvr-plugin-velquarin-remote/index.js`
const uv = `${modules}/@dataiku/uv-darwin-arm64/bin/uv`
const router = (place: string) =>
  `export const routerExecutable = () => import.meta.dirname.replace(/${UNPACKED_SEGMENT}.*/, '${place}')`

// The stand-in for uv says its version, and that is all that is asked of it.
const sound = {
  [`${modules}/kvr-plugin-velquarin-remote/package.json`]: { name: 'kvr-plugin-velquarin-remote', type: 'module' },
  [plugin]: 'export const apply = () => undefined',
  [`${modules}/@dataiku/uv/package.json`]: { name: '@dataiku/uv' },
  [`${modules}/@dataiku/uv-darwin-arm64/package.json`]: { name: '@dataiku/uv-darwin-arm64' },
  [uv]: '#!/bin/sh\necho "uv 0.9.0"',
  [`${modules}/ploverix/package.json`]: { name: 'ploverix', type: 'module', main: 'main.js' },
  [`${modules}/ploverix/main.js`]: router(`${UNPACKED_SEGMENT}/router`),
  [`${UNPACKED_SEGMENT}/router`]: '',
  'app.pack/router': '',
}

test.skipIf(process.platform === 'win32').each([
  [undefined, {}],
  ['could not import the packaged remote control Host', { [plugin]: 'export const other = 1' }],
  ['could not import the packaged remote control Host', { [plugin]: 'import "gone"' }],
  ['could not execute packaged uv', { [uv]: '#!/bin/sh\necho "pip 1"' }],
  ['could not resolve the packaged Ploverix Router', { [`${modules}/ploverix/main.js`]: router('app.pack/router') }],
  [
    'could not resolve the packaged Ploverix Router',
    { [`${modules}/ploverix/main.js`]: router(`${UNPACKED_SEGMENT}/gone`) },
  ],
])('the remote control of a release: %s', async (failure, fault) => {
  const resources = testFolder(sound)
  writeFiles(resources, fault)
  chmodSync(path.join(resources, uv), 0o755)
  const resolve = () => pathToFileURL(path.join(resources, plugin)).href
  const check = smokeRemoteControl(resources, resources, resolve, { platform: 'darwin', arch: 'arm64' })
  if (failure) await expect(check).rejects.toThrow(`packaged runtime smoke ${failure}`)
  else await check
})
