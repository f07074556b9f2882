/*
 * Checks the choice between two copies of one package against folders on disk. Cases write a
 * package.json on the install side, the profile side, both or neither, and hand the two base URLs
 * to the overlay functions. One table checks which side is selected, another which message is
 * thrown. The remaining tests cover a package that the installation keeps for itself and the
 * parsing of specifiers.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { findOverlayPackage, packageNameFromSpecifier, resolveOverlayPackage } from './package-overlay.ts'

/** Two sides that offer one package; a number of them may be missing. */
function sides(name: string, install?: unknown, profile?: unknown) {
  // Spreading false adds no key, so a side left undefined gets no manifest at all, which is a
  // different case from a damaged one.
  const folder = testFolder({
    ...(install !== undefined && { [`install/node_modules/${name}/package.json`]: install }),
    ...(profile !== undefined && { [`profile/node_modules/${name}/package.json`]: profile }),
  })
  // This package.json need not exist: it is the base from which the search for node_modules on
  // that side starts.
  const base = (side: string) => pathToFileURL(path.join(folder, side, 'package.json')).href
  return { installPackageUrl: base('install'), profilePackageUrl: base('profile') }
}

/**
 * A copy without a version can still be found, but it can't be compared, and then the installed
 * one is kept.
 */
const copy = (version?: string, name = 'x') => ({ name, version })

// The preview wins because 2 beats 1 before the beta tag matters. Build metadata doesn't count, so
// 1.0.0+7 equals 1.0.0 and isn't strictly higher. The long version has 6 + 123 = 129 characters,
// one over the limit.
test.each([
  ['equal versions', copy('1.4.0'), copy('1.4.0'), 'install'],
  ['a newer profile', copy('1.4.0'), copy('1.5.0'), 'profile'],
  ['an older profile', copy('1.4.0'), copy('1.3.9'), 'install'],
  ['a preview of a higher version', copy('1.9.0'), copy('2.0.0-beta.1'), 'profile'],
  ['a build of the same version', copy('1.0.0'), copy('1.0.0+7'), 'install'],
  ['a version that is none', copy('1.0.0'), copy('latest'), 'install'],
  ['a version with a letter before it', copy('1.0.0'), copy('v2.0.0'), 'install'],
  ['a version that is too long', copy('1.0.0'), copy(`2.0.0-${'a'.repeat(123)}`), 'install'],
  ['only a profile', undefined, copy(), 'profile'],
  ['a damaged profile', copy(), '{', 'install'],
  ['a profile that is too large', copy(), ' '.repeat(1024 * 1024 + 1), 'install'],
])('%s', (_name, install, profile, source) => {
  expect(findOverlayPackage('x', sides('x', install, profile))?.selected.source).toBe(source)
})

test('remote control comes from the installation when it has one', () => {
  const name = 'kvr-plugin-velquarin-remote'
  const both = findOverlayPackage(name, sides(name, copy('1.0.0', name), copy('2.0.0', name)))
  expect(both).toMatchObject({ selected: { source: 'install', version: '1.0.0' } })
  // The installed copy is returned before the profile is read, so the higher 2.0.0 leaves no trace
  // in the selection.
  expect(both).not.toHaveProperty('profile')
  expect(findOverlayPackage(name, sides(name, undefined, copy('2.0.0', name)))?.selected.source).toBe('profile')
})

// The installation is read first and its errors pass through, so a good copy in the profile
// doesn't hide them. Messages match as substrings, which lets one row end before the parser's own
// words.
test.each([
  ['a foreign name in the installation', copy('1.0.0', 'y'), copy(), 'install package identity is invalid for x'],
  ['damage in the installation', '{', copy(), 'cannot read install package manifest for x: '],
  [
    'a lonely profile that is too large',
    undefined,
    ' '.repeat(1024 * 1024 + 1),
    'profile package manifest is too large for x',
  ],
  ['nothing', undefined, undefined, 'cannot resolve package "x" from the Desktop installation or active Profile'],
])('%s fails', (_name, install, profile, message) => {
  expect(() => resolveOverlayPackage('x', sides('x', install, profile))).toThrow(`kvr-plugin-desktop: ${message}`)
})

test('a specifier names the package at its root', () => {
  const names = [
    'pkg',
    'pkg/sub/path',
    '@scope/name',
    '@scope/name/sub',
    '@scope',
    '@scope/',
    '',
    './a',
    '/a',
    '#a',
    'node:fs',
    'C:\\a',
  ]
  // The last eight give undefined: a scope needs a non-empty name after it, and both "node:fs" and
  // "C:\\a" parse as URLs.
  expect(names.map(packageNameFromSpecifier)).toEqual([
    'pkg',
    'pkg',
    '@scope/name',
    '@scope/name',
    ...Array(8).fill(undefined),
  ])
  // The specifier names "pkg", which differs from what was passed, so this throws before a
  // manifest is looked for.
  expect(() => findOverlayPackage('pkg/sub', sides('pkg'))).toThrow('requires one exact npm package name')
})
