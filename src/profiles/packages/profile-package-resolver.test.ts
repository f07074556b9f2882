/*
 * Checks which copy of a package import and require get once the profile's resolver is installed.
 * Each test builds a folder, puts its paths into a generated script as JSON and runs that script
 * in a new Node process. The script's standard output is parsed as one JSON value, so a stray
 * print would break the test.
 */
import { execFileSync } from 'node:child_process'
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { ARCHIVE_SEGMENT, UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { packageRoot } from '../../common/package-paths.ts'
import { testFolder } from '../../common/test-folder.ts'

/** Runs a script in a process of its own, as hooks hold for a whole process. */
function run(script: string): unknown {
  // Code passed with -e has no file of its own, so its imports start from the working directory,
  // which is the package root. The mark is a process-wide global that the resolver keeps while it
  // is installed.
  const prelude = `
    import { createRequire } from 'node:module'
    import { installProfilePackageResolver } from './src/profiles/packages/profile-package-resolver.ts'
    const mark = () => globalThis[Symbol.for('kvr-plugin-desktop.archive-module-resolver')]
  `
  // The input type lets the script use import and await at its top level.
  const args = ['--no-warnings', '--input-type=module', '-e', prelude + script]
  return JSON.parse(execFileSync(process.execPath, args, { cwd: packageRoot, encoding: 'utf8' }))
}

/**
 * The type makes Node read index.js as an ES module, so the small files can use import and export.
 */
const module = (name: string, version = '1.0.0') => ({ name, version, type: 'module', main: 'index.js' })

test('a booted host loads the selected copies, with all that they need', () => {
  // The answer travels through the plugins: the newer knowledge plugin imports "linked" and prints
  // what that found. The old browser plugin throws as soon as it is loaded, so choosing it would
  // spoil the run.
  const folder = testFolder({
    'profile/package.json': {},
    'profile/ravlin.yml': '[]',
    // The profile has a newer copy of one product package and an older copy of another.
    'profile/node_modules/kvr-plugin-knowledge/package.json': module('kvr-plugin-knowledge', '99.0.0'),
    'profile/node_modules/kvr-plugin-knowledge/index.js':
      'export const apply = () => console.log(JSON.stringify(found))\nimport { found } from "linked"',
    'profile/node_modules/kvr-plugin-browser/package.json': module('kvr-plugin-browser', '0.0.1'),
    'profile/node_modules/kvr-plugin-browser/index.js': 'throw new Error("stale copy")',
    'profile/node_modules/only-here/package.json': module('only-here'),
    'profile/node_modules/only-here/index.js': 'export default "from the profile"',
    // A package linked from elsewhere can reach neither the profile nor the installation by itself.
    'elsewhere/linked/package.json': module('linked'),
    'elsewhere/linked/index.js': 'export * from "./part.js"',
    'elsewhere/linked/part.js': `
      import { readFileSync } from 'fs'
      import { Context } from '@kestrove-ai/ravlin'
      import { boot } from '@kestrove-ai/kvr-app-boot'
      import onlyHere from 'only-here'
      export const found = { onlyHere, host: boot === globalThis.hostBoot, context: typeof Context, readFileSync: typeof readFileSync }
    `,
    'elsewhere/linked/node_modules/@kestrove-ai/kvr-app-boot/package.json': module('@kestrove-ai/kvr-app-boot'),
    'elsewhere/linked/node_modules/@kestrove-ai/kvr-app-boot/index.js': 'export const boot = "stale"',
  })
  // Node follows the link to the real folder. By its own search, "linked" would meet the stale
  // kvr-app-boot beside it and wouldn't find "only-here" at all.
  symlinkSync(path.join(folder, 'elsewhere', 'linked'), path.join(folder, 'profile', 'node_modules', 'linked'))
  const base = pathToFileURL(path.join(folder, 'profile', 'package.json')).href
  const root = path.join(folder, 'profile', 'ravlin.yml')
  // The host's boot function is stored first, so that "linked" can compare its own import with it
  // by identity. The host is disposed of at the end.
  const found = run(`
    import { boot } from '@kestrove-ai/kvr-app-boot'
    globalThis.hostBoot = boot
    installProfilePackageResolver(${JSON.stringify(base)})
    const rows = [{ id: 'browser', name: 'kvr-plugin-browser' }, { id: 'knowledge', name: 'kvr-plugin-knowledge' }]
    const host = await boot('test', ${JSON.stringify(root)}, [{ insert: rows }], async () => {}, ${JSON.stringify(base)})
    await host.fiber.dispose()
  `)
  // The stale copy exports a string, so "host: true" proves that one and the same module is
  // shared. The plain name "fs" has to reach the built-in module too.
  expect(found).toEqual({ onlyHere: 'from the profile', host: true, context: 'function', readFileSync: 'function' })
})

test('require asks the same, and everything ends with the release', () => {
  // The index files are empty because the test resolves their paths without loading them.
  const folder = testFolder({
    'profile/package.json': {},
    'profile/node_modules/semver/package.json': module('semver', '0.0.1'),
    'profile/node_modules/semver/index.js': '',
    'profile/node_modules/yaml/package.json': module('yaml', '99.0.0'),
    'profile/node_modules/yaml/index.js': '',
    'profile/node_modules/only-here/package.json': module('only-here'),
    'profile/node_modules/only-here/index.js': '',
  })
  const base = pathToFileURL(path.join(folder, 'profile', 'package.json')).href
  const packages = path.join(folder, 'profile', 'node_modules')
  // The resolver is installed twice for the same profile, and then both releases are called twice,
  // with the mark noted after each call.
  const [installed, own, manifest, onlyHere, marks, restored] = run(`
    const ask = createRequire(${JSON.stringify(base)}).resolve
    const releases = [1, 2].map(() => installProfilePackageResolver(${JSON.stringify(base)}))
    const answers = ['semver', 'yaml', 'semver/package.json', 'only-here'].map((name) => ask(name))
    const marks = [mark()]
    for (const release of [...releases, ...releases]) { release(); marks.push(mark() ?? null) }
    const restored = ask('semver')
    console.log(JSON.stringify([...answers, marks, restored]))
  `) as [string, string, string, string, unknown, string]
  // The profile's semver 0.0.1 is older, so the installed copy answers, and the path to its
  // package.json follows the same choice.
  expect(path.relative(packageRoot, installed)).toBe(path.join('node_modules', 'semver', 'index.js'))
  expect(path.relative(packageRoot, manifest)).toBe(path.join('node_modules', 'semver', 'package.json'))
  expect([own, onlyHere]).toEqual([path.join(packages, 'yaml/index.js'), path.join(packages, 'only-here/index.js')])
  // The mark counts the installs: 2 at first, 1 after one release and gone after the other. The
  // two repeated calls change nothing, so a release may safely be called again.
  expect(marks).toEqual([2, 1, null, null, null])
  // Without the hooks, Node's own search from the profile finds the old copy, so the first answer
  // did come from the resolver.
  expect(restored).toBe(path.join(packages, 'semver', 'index.js'))
})

posixTest('a program of the packed application is found on the disk', () => {
  const programs = [
    '@dataiku/uv-win32-x64',
    'ploverix-router-darwin-arm64',
    '@trycua/cua-driver-win32-arm64-msvc',
    '@kestrove-ai/libreoffice-kit-darwin-x64',
  ]
  // The first four names end in a platform and an architecture; "script" is the contrast, a
  // package that stays in the archive.
  const names = [...programs, 'script']
  // Manifests are written under the archive folder alone, so the unpacked paths expected below are
  // rewritten ones and not files that a search came upon.
  const manifests = names.map((name) => [`${ARCHIVE_SEGMENT}/node_modules/${name}/package.json`, { name }])
  const folder = testFolder({ 'profile/package.json': {}, ...Object.fromEntries(manifests) })
  // The require function starts from a file inside the archive folder, as code of the packed
  // application would.
  const found = run(`
    installProfilePackageResolver(${JSON.stringify(pathToFileURL(path.join(folder, 'profile', 'package.json')).href)})
    const { resolve } = createRequire(${JSON.stringify(path.join(folder, ARCHIVE_SEGMENT, 'main.js'))})
    console.log(JSON.stringify(${JSON.stringify(names)}.map((name) => resolve(name + '/package.json'))))
  `)
  const at = (segment: string, name: string) => path.join(folder, segment, 'node_modules', name, 'package.json')
  // The paths differ in one segment: the four programs move to the unpacked folder, and "script"
  // keeps the archive's.
  expect(found).toEqual([...programs.map((name) => at(UNPACKED_SEGMENT, name)), at(ARCHIVE_SEGMENT, 'script')])
})
