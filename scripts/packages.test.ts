import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { packageFile } from '../src/common/package-paths.ts'
import { testFolder } from '../src/common/test-folder.ts'
// @ts-expect-error: it runs before there is a compiler.
import { installPackages } from './packages.mjs'

test('what is installed stays until all that follows it is there', async () => {
  const versionOf = (name: string) =>
    JSON.parse(readFileSync(packageFile('node_modules', name, 'package.json'), 'utf8')).version
  const dependencies = { node: versionOf('node'), gone: '1.0.0' }
  const gone = { version: '1.0.0', resolved: 'http://127.0.0.1:1/gone/-/gone-1.0.0.tgz', integrity: 'sha512-AA==' }
  const node = { ...gone, version: dependencies.node }
  const root = testFolder({
    'package.json': { name: 'project', version: '1.0.0', dependencies, workspaces: ['parts/*'], allowScripts: {} },
    'package-lock.json': {
      name: 'project',
      version: '1.0.0',
      lockfileVersion: 3,
      packages: {
        '': { name: 'project', version: '1.0.0', dependencies, workspaces: ['parts/*'] },
        'node_modules/gone': gone,
        'node_modules/node': node,
        'node_modules/one': { resolved: 'parts/one', link: true },
        'parts/one': { version: '1.0.0' },
        'node_modules/npm': { version: versionOf('npm'), extraneous: true },
      },
    },
    'parts/one/package.json': { name: 'one', version: '1.0.0' },
    'node_modules/old/package.json': {},
    '.npmrc': 'registry=http://127.0.0.1:1/\ncache=cache',
  })
  for (const name of ['node', 'npm'])
    symlinkSync(packageFile('node_modules', name), path.join(root, 'node_modules', name))

  await expect(installPackages(root)).rejects.toThrow('their registry cannot be reached')
  expect(readdirSync(path.join(root, 'node_modules')).sort()).toEqual(['node', 'npm', 'old'])
  expect(readdirSync(path.join(root, '.cache'))).toEqual([])
})
