/*
 * Checks the order of versions over all pairs of one sorted list, then which texts count as stable
 * or as versions at all.
 */
import { expect, test } from 'vitest'
import { compareSemVerVersions, isStableVersion, parseSemVer } from './versions.ts'

/**
 * The position is the expected order, so a new entry has to go exactly where it sorts, and no two
 * may be equal. Turned into Numbers, the last two would both be 1e19.
 */
const ASCENDING = [
  '0.9.10',
  '1.0.0-0',
  '1.0.0-2',
  '1.0.0-11',
  '1.0.0-alpha',
  '1.0.0-alpha.1',
  '1.0.0-alpha.beta',
  '1.0.0-beta',
  '1.0.0-beta.2',
  '1.0.0-beta.11',
  '1.0.0-rc.1',
  '1.0.0',
  '1.0.20260101120000',
  '1.2.0',
  '1.10.0',
  '9999999999999999999.0.0',
  '10000000000000000000.0.0',
]

test('versions come one after the other, however long their numbers are', () => {
  for (const [index, left] of ASCENDING.entries())
    for (const [other, right] of ASCENDING.entries())
      expect([left, right, Math.sign(compareSemVerVersions(left, right)!)]).toEqual([
        left,
        right,
        Math.sign(index - other),
      ])
  expect(compareSemVerVersions('v1.0.0+a', '1.0.0+b')).toBe(0)
  expect(compareSemVerVersions('1.0.0', 'latest')).toBeNull()
})

test('only a plain release is stable; what is no version is nothing', () => {
  // "v1.2.3" does parse, but its version lacks the "v" and so differs from the text.
  expect(['1.2.3', '1.2.3+build.05', 'v1.2.3', '1.2.3-0a'].map(isStableVersion)).toEqual([true, true, false, false])
  expect(parseSemVer('v1.2.3-0a.x+01')).toEqual({
    version: '1.2.3-0a.x+01',
    major: '1',
    minor: '2',
    patch: '3',
    prerelease: ['0a', 'x'],
    build: ['01'],
  })
  const wrong = ['V1.2.3', '01.2.3', '1.2', '1.2.3-01', '1.2.3-', '1.2.3-a..b', ' 1.2.3', '1.2.3\n', '']
  expect(wrong.filter((text) => parseSemVer(text))).toEqual([])
})
