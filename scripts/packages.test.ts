/*
 * Runs installPackages on small throwaway projects and looks at what is on the disk afterwards.
 * Each project borrows this repository's Node and npm, so no installer has to be fetched first and
 * npm ci is what decides the outcome. One case lets it fail at a dead registry, the other lets it
 * succeed against a contrary .npmrc.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { packageFile } from '../src/common/package-paths.ts'
import { testFolder } from '../src/common/test-folder.ts'
// @ts-expect-error: it runs before there is a compiler.
import { installPackages } from './packages.mjs'

const versionOf = (name: string): string =>
  JSON.parse(readFileSync(packageFile('node_modules', name, 'package.json'), 'utf8')).version

/**
 * findInstaller answers the project itself only when both installed versions equal the wanted
 * ones, so the lock files below carry an npm entry with this very version. The links need an
 * existing node_modules, which the old package provides.
 */
function lendInstaller(root: string): void {
  for (const name of ['node', 'npm'])
    symlinkSync(packageFile('node_modules', name), path.join(root, 'node_modules', name))
}

test('what is installed stays until all that follows it is there', async () => {
  const dependencies = { node: versionOf('node'), gone: '1.0.0' }
  // The test counts on nothing listening at port 1: the refused connection puts ECONNREFUSED into
  // npm's stderr, which OFFLINE turns into the message expected below.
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
  lendInstaller(root)

  await expect(installPackages(root)).rejects.toThrow('their registry cannot be reached')
  // A failed npm ci throws before replace is reached; had that run, old would be gone.
  expect(readdirSync(path.join(root, 'node_modules')).sort()).toEqual(['node', 'npm', 'old'])
  // The work folder named after the process id goes in the finally block, after a failure too,
  // while .cache itself stays.
  expect(readdirSync(path.join(root, '.cache'))).toEqual([])
})

test('tools and their install scripts come also where the user has told npm to leave them out', async () => {
  // npm runs this in the package's own folder, so the file ends up in node_modules/tool.
  const install = `node -e "fs.writeFileSync('made', '')"`
  const archives = testFolder({ 'package.json': { name: 'tool', version: '1.0.0', scripts: { install } } })
  execFileSync(process.execPath, [packageFile('node_modules/npm/bin/npm-cli.js'), 'pack'], {
    cwd: archives,
    stdio: 'ignore',
  })
  const tool = `file:${path.join(archives, 'tool-1.0.0.tgz')}`
  const wanted = { dependencies: { node: versionOf('node') }, devDependencies: { tool }, workspaces: ['parts/*'] }
  // The .npmrc is copied into the work folder with the manifests, but the COMPLETE flags on the
  // command line outrank its omit and ignore-scripts.
  const root = testFolder({
    'package.json': { name: 'project', version: '1.0.0', ...wanted, allowScripts: { tool: true } },
    'package-lock.json': {
      name: 'project',
      version: '1.0.0',
      lockfileVersion: 3,
      packages: {
        '': { name: 'project', version: '1.0.0', ...wanted },
        'node_modules/node': { resolved: 'parts/node', link: true },
        'parts/node': { version: versionOf('node') },
        'node_modules/tool': { version: '1.0.0', resolved: tool, dev: true, hasInstallScript: true },
        'node_modules/npm': { version: versionOf('npm'), extraneous: true },
      },
    },
    'parts/node/package.json': { name: 'node', version: versionOf('node') },
    'node_modules/old/package.json': {},
    '.npmrc': 'omit=dev\nignore-scripts=true\ncache=cache',
  })
  lendInstaller(root)
  await installPackages(root)
  // One file proves both: tool is a dev dependency, and only its install script writes made.
  expect(existsSync(path.join(root, 'node_modules/tool/made'))).toBe(true)
})
