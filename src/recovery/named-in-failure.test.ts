/*
 * Checks which failure texts count as naming a plugin, by its package name or by a path to its
 * files.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { isNamedIn } from './named-in-failure.ts'

posixTest('a failure speaks of a plugin by its name or by a file of its, wherever that lies', () => {
  const folder = testFolder({ 'mine/index.js': '' })
  const profile = path.join(folder, 'profile')
  mkdirSync(path.join(profile, 'node_modules'), { recursive: true })
  // The plugin is linked into the profile, so its files have two paths, and a failure may show
  // either of them.
  symlinkSync(path.join(folder, 'mine'), path.join(profile, 'node_modules/broken'))
  const named = [
    'plugins did not load: other: x; broken: y',
    'Renderer entries did not activate: other, broken. This does not identify the responsible plugin.',
    '原因可能是 other, broken。',
    'profile bundle "broken" declares no kvr.bundle',
    `at apply (file://${folder}/mine/index.js:1:2)`,
    `cannot read ${profile}/node_modules/broken/rows.yml`,
  ]
  // A space or hyphen after the name, or a hyphen before it, makes no match, and mine2 merely
  // begins like the real folder.
  const others = ['broken as ever', 'not-broken: x', 'broken-page: x', `at ${folder}/mine2/index.js`]
  expect(named.filter((text) => !isNamedIn(text, 'broken', profile))).toEqual([])
  expect(others.filter((text) => isNamedIn(text, 'broken', profile))).toEqual([])
})
