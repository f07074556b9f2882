/*
 * Checks the rewriting of archive paths as plain string work, and the lookup of dependency files
 * against a small package tree on disk. The platform is passed in, so both outcomes show on every
 * machine.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { ARCHIVE_SEGMENT, UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { packagedDependencyPath, packagedRuntimePath, unpackedArchivePath } from './archive-paths.ts'

test('only a whole first segment leads out of the archive', () => {
  const [packed, unpacked] = [ARCHIVE_SEGMENT, UNPACKED_SEGMENT]
  expect(unpackedArchivePath(`/a/${packed}/b/${packed}/c`)).toBe(`/a/${unpacked}/b/${packed}/c`)
  expect(unpackedArchivePath(`C:\\a\\${packed}\\b`)).toBe(`C:\\a\\${unpacked}\\b`)
  // Unchanged in turn: separators that differ on the two sides, no separator after the segment, a
  // segment that is only the end of a longer name, and a path that is unpacked already.
  for (const other of [`/a/${packed}\\b`, `/a/${packed}`, `/a/x${packed}/b`, `/a/${unpacked}/b`]) {
    expect(unpackedArchivePath(other)).toBe(other)
  }
  const file = `/a/${packed}/b`
  expect(packagedRuntimePath(file, 'linux')).toBe(`/a/${unpacked}/b`)
  expect(packagedRuntimePath(file, 'darwin')).toBe(file)
})

test('a file of a dependency is found, also past an export map', () => {
  const folder = testFolder({
    'package.json': {},
    'node_modules/open/package.json': { name: 'open' },
    'node_modules/@s/hidden/package.json': { name: '@s/hidden', exports: './lib/main.js' },
    'node_modules/@s/hidden/lib/package.json': { type: 'commonjs' },
    'node_modules/@s/hidden/lib/main.js': '',
  })
  const at = (entry: string) => packagedDependencyPath(pathToFileURL(path.join(folder, 'lib', 'main.js')), entry)
  expect(at('open/bin/run.mjs')).toBe(path.join(folder, 'node_modules/open/bin/run.mjs'))
  // The export map hides the manifest, so the search climbs from `lib/main.js`. It passes
  // `lib/package.json`, which has no name, and stops where the name matches.
  expect(at('@s/hidden/bin/run.mjs')).toBe(path.join(folder, 'node_modules/@s/hidden/bin/run.mjs'))
  expect(() => at('gone/x')).toThrow("Cannot find module 'gone/package.json'")
  // The last one fails because a scoped name needs two segments.
  for (const entry of ['', '/open', 'open\\x', 'open//x', './open', 'open/../x', '@s']) {
    expect(() => at(entry)).toThrow('packaged dependency entry must be a relative POSIX path')
  }
})
