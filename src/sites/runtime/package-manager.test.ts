import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { detectLocalSitePackageManager, supportsAstroIgnoreLock } from './package-manager.ts'

const declared = (packageManager: unknown) => ({ 'package.json': { packageManager } })
const NPM = { 'package-lock.json': '{}' }
const PNPM = { 'pnpm-lock.yaml': '' }
const BY_NPM = { 'node_modules/.package-lock.json': '{}' }
const BY_PNPM = { 'node_modules/.modules.yaml': '' }

test.each([
  ['pnpm', { ...declared('pnpm@11.8.0'), ...NPM, 'yarn.lock': '' }],
  ['npm', { 'package.json': {}, 'npm-shrinkwrap.json': '{}' }],
  ['npm', { ...NPM, ...PNPM, ...BY_NPM }],
  ['pnpm', { ...NPM, ...PNPM, ...BY_NPM, ...BY_PNPM }],
  ['pnpm', { ...NPM, ...PNPM }],
  ['pnpm', {}],
  ['local site has conflicting package-manager lockfiles: npm, yarn', { ...NPM, 'yarn.lock': '' }],
  ['local site package manager bun is not supported by this Desktop release', { 'bun.lockb': '' }],
  ['local site package manager yarn is not supported by this Desktop release', declared('yarn@4.0.0')],
  ['local site packageManager "npm@1 2" is unsupported', declared('npm@1 2')],
  ['local site packageManager must be a supported string', declared(null)],
  ['local site package.json must contain an object', { 'package.json': '[]' }],
  ['local site package.json could not be read: ', { 'package.json': '{' }],
  ['local site package.json is not a readable project manifest', { 'package.json': ' '.repeat(2 ** 20 + 1) }],
  ['local site package.json is not a readable project manifest', { 'package.json/x': '' }],
])('%s', async (answer, files) => {
  const found = detectLocalSitePackageManager(testFolder(files))
  expect(await found.catch((error: Error) => error.message)).toSatisfy((text: string) => text.startsWith(answer))
})

test.each([
  [true, 'astro dev', '7.1.0'],
  [true, 'astro dev --forced --background-color', '7.5.3'],
  [false, 'astro dev --force', '7.5.3'],
  [false, 'sh -c "astro dev --background=true"', '7.5.3'],
  [false, 'astro dev', '7.0.9'],
  [false, 'astro dev', '7.1.0-beta.1'],
  [false, undefined, '7.5.3'],
])('the lock of another Astro is passed over: %s, for "%s" with %s', async (isSupported, dev, version) => {
  const files = { 'package.json': { scripts: { dev } }, 'node_modules/astro/package.json': { name: 'astro', version } }
  expect(await supportsAstroIgnoreLock(testFolder(files))).toBe(isSupported)
})
